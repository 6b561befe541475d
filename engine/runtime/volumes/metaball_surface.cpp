// The surface of a metaball field. The field is sampled in blocks of the lattice, which are found
// by spreading from the sources, so the work doesn't depend on how far these lie apart.

#include <algorithm>
#include <climits>
#include <cmath>
#include <memory>
#include <unordered_map>

#include "engine/geometry/cell_tetrahedra.h"
#include "engine/mesh/transforms.h"
#include "engine/render/object_buffers.h"
#include "engine/runtime/volumes/metaball_field.h"
#include "engine/runtime/volumes/metaball_lanes.h"
#include "platform/jobs/jobs.h"

namespace {

// ---- Blocks of nodes

using Place = std::array<int, 3>;
using BlockKey = uint64_t; // 21 bits for each of x, y and z, which begin at -farthestBlock

constexpr int farthestBlock = 1 << 20;
constexpr int side = 8; // nodes along an edge of a block; even, as neighbouring cells are mirrored
constexpr int blockNodes = side * side * side;
static_assert(side == metaballLanes); // a row is sampled at once

// A block of the cells that begin in it also needs the next nodes on three sides.
constexpr int paddedSide = side + 1;
constexpr int PaddedIndex(int x, int y, int z) {
    return (x * paddedSide + y) * paddedSide + z;
}
using PaddedValues = std::array<float, paddedSide * paddedSide * paddedSide>;

struct Block {
    Place place; // of its first node
    std::array<float, blockNodes> values;
    uint32_t touched = 0; // neighbours beside which a node lies inside: a bit for each of 27

    // Of the edges that its nodes own; empty: no surface passes it.
    std::vector<std::array<int16_t, edgeKinds>> vertexOfEdge = {};
    std::vector<Vec3> positions = {}, normals = {};
    std::vector<std::array<int, 3>> triangles = {};
    int firstVertex = 0, firstFace = 0;
};

constexpr int NodeIndex(int x, int y, int z) {
    return (x * side + y) * side + z;
}

constexpr BlockKey KeyOf(const Place& place) {
    const auto part = [&](int axis) {
        return static_cast<BlockKey>(place[axis] / side + farthestBlock);
    };
    return part(0) << 42 | part(1) << 21 | part(2);
}

struct Blocks {
    const MetaballField& field;
    const std::function<bool()>& goesOn;
    std::vector<std::unique_ptr<Block>> all = {}; // in the order in which they were found
    std::unordered_map<BlockKey, Block*> byKey = {};

    Block* Find(const Place& place) const {
        const auto found = byKey.find(KeyOf(place));
        return found != byKey.end() ? found->second : nullptr;
    }
    void Add(const Place& place) {
        const auto [found, isNew] = byKey.try_emplace(KeyOf(place), nullptr);
        if (isNew) {
            found->second = all.emplace_back(std::make_unique<Block>()).get();
            found->second->place = place;
        }
    }
    // All blocks from the first on. False: it shall not go on.
    bool ForEachFrom(size_t first, const std::function<void(Block&)>& work) const {
        constexpr size_t portion = 256; // between two questions whether to go on
        for (; first < all.size(); first += portion) {
            if (!goesOn()) {
                return false;
            }
            ParallelFor(static_cast<int>(std::min(portion, all.size() - first)), 1,
                        [&](int i, int) { work(*all[first + i]); });
        }
        return goesOn();
    }
};

// ---- Sampling

// A field of few sources ends at the first, one of many at the second.
constexpr size_t mostSamples = 8'000'000;
constexpr size_t mostSamplesTimesSources = 8'000'000'000;

void AskAround(Blocks& blocks, const Vec3& point) {
    // No surface within the limits reaches from here to the end of the numbers.
    constexpr float farthestSource = static_cast<float>(farthestBlock) * side / 2;
    const Vec3 nodes = point * (1 / blocks.field.cellSize);
    if (!(Vec3Length(nodes) < farthestSource)) {
        return;
    }
    const auto blockOf = [](float along, int step) {
        const int node = static_cast<int>(std::lround(along)) + step;
        return node - (node & (side - 1));
    };
    for (int i = 0; i < 8; i++) {
        const auto [x, y, z] = CornerOffset(i);
        blocks.Add({blockOf(nodes.x, 2 * x - 1), blockOf(nodes.y, 2 * y - 1),
                    blockOf(nodes.z, 2 * z - 1)});
    }
}

void AskAtSources(Blocks& blocks, size_t mostBlocks) {
    constexpr float longestTube = 65536; // in cells
    const MetaballField& field = blocks.field;
    for (const Metaball& ball : field.balls) {
        AskAround(blocks, ball.centre);
    }
    for (const MetaballTube& tube : field.tubes) {
        const float cells = Vec3Length(tube.b - tube.a) / field.cellSize;
        const int steps = cells < longestTube ? static_cast<int>(cells / side) + 1 : 1;
        for (int i = 0; i <= steps && blocks.all.size() < mostBlocks; i++) {
            const float t = static_cast<float>(i) / static_cast<float>(steps);
            AskAround(blocks, tube.a + (tube.b - tube.a) * t);
        }
    }
}

constexpr int NeighbourBit(int x, int y, int z) {
    return ((x + 1) * 3 + y + 1) * 3 + z + 1;
}

// The neighbours that a node at the border of its block touches.
uint32_t TouchedFrom(int x, int y, int z) {
    const auto beside = [](int along) { return along == 0 ? -1 : along == side - 1 ? 1 : 0; };
    const int toX = beside(x), toY = beside(y), toZ = beside(z);
    uint32_t touched = 0;
    for (int i = 1; i < 8; i++) {
        const auto [alongX, alongY, alongZ] = CornerOffset(i);
        touched |= 1u << NeighbourBit(alongX * toX, alongY * toY, alongZ * toZ);
    }
    return touched;
}

void SampleBlock(const MetaballField& field, Block& block) {
    const auto along = [&](int axis, int step) {
        return static_cast<float>(block.place[axis] + step) * field.cellSize;
    };
    for (int x = 0; x < side; x++) {
        for (int y = 0; y < side; y++) {
            MetaballPoints row;
            for (int z = 0; z < side; z++) {
                row.Put(z, {along(0, x), along(1, y), along(2, z)});
            }
            std::ranges::copy(EvaluateMetaballLanes(field, row), &block.values[NodeIndex(x, y, 0)]);
            for (int z = 0; z < side; z++) {
                if (block.values[NodeIndex(x, y, z)] > field.potential) {
                    block.touched |= TouchedFrom(x, y, z);
                }
            }
        }
    }
}

// What lies beyond the limit of samples counts as outside, so the surface is always closed.
bool SpreadFromSources(Blocks& blocks) {
    const size_t sources = blocks.field.balls.size() + blocks.field.tubes.size();
    const size_t mostBlocks = std::min(mostSamples, mostSamplesTimesSources / sources) / blockNodes;
    AskAtSources(blocks, 2 * mostBlocks); // each asks for some that turn out to be empty
    for (size_t first = 0; first < blocks.all.size();) {
        const size_t end = blocks.all.size();
        const bool isFull = first >= mostBlocks;
        if (!blocks.ForEachFrom(first, [&](Block& block) {
                isFull ? block.values.fill(-1) : SampleBlock(blocks.field, block);
            })) {
            return false;
        }
        for (; first < end; first++) {
            const Block& block = *blocks.all[first];
            const auto [x, y, z] = block.place;
            for (int i = 0; i < 27; i++) {
                if ((block.touched >> i & 1) != 0) {
                    blocks.Add({x + (i / 9 - 1) * side, y + (i / 3 % 3 - 1) * side,
                                z + (i % 3 - 1) * side});
                }
            }
        }
    }
    return true;
}

// ---- Vertices

struct End {
    Vec3 place;
    float value;
};
// An edge of the lattice that the surface crosses; it gets one vertex.
struct Crossing {
    End inner, outer;
};

// By regula falsi, for as many edges as the processor takes at once.
void PlaceVertices(const MetaballField& field, std::span<Crossing> crossings, Block& block) {
    constexpr float nearEnough = 0.001f;
    const int refineSteps = field.device != nullptr ? 1 : field.refineSteps;
    const auto between = [&](const Crossing& crossing) {
        const auto& [inner, outer] = crossing;
        const float t = (field.potential - inner.value) / (outer.value - inner.value);
        return inner.place + (outer.place - inner.place) * (t >= 0 && t <= 1 ? t : 0.5f);
    };
    const int count = static_cast<int>(crossings.size());
    std::array<bool, metaballLanes> isPlaced = {};
    MetaballPoints points;
    for (int step = 0; step <= refineSteps; step++) {
        for (int i = 0; i < count; i++) {
            points.Put(i, between(crossings[i]));
        }
        const MetaballValues values = EvaluateMetaballLanes(field, points);
        for (int i = 0; i < count; i++) {
            if (!isPlaced[i]) {
                auto& [inner, outer] = crossings[i];
                (values[i] >= field.potential ? inner : outer) = {points.At(i), values[i]};
                isPlaced[i] = std::abs(values[i] - field.potential) <= nearEnough;
            }
        }
        if (std::all_of(isPlaced.begin(), isPlaced.begin() + count, [](bool is) { return is; })) {
            break;
        }
    }
    for (int i = 0; i < count; i++) {
        points.Put(i, between(crossings[i]));
    }
    const MetaballPoints normals = MetaballNormalLanes(field, points);
    for (int i = 0; i < count; i++) {
        block.positions.push_back(points.At(i));
        block.normals.push_back(normals.At(i));
    }
}

// What was never sampled lies outside.
PaddedValues ValuesAround(const Blocks& blocks, const Block& block) {
    PaddedValues values;
    for (int i = 0; i < 8; i++) {
        const auto [nextX, nextY, nextZ] = CornerOffset(i);
        const Place place = {block.place[0] + nextX * side, block.place[1] + nextY * side,
                             block.place[2] + nextZ * side};
        const Block* owner = i == 0 ? &block : blocks.Find(place);
        const auto end = [](int isNext) { return isNext != 0 ? 1 : side; };
        for (int x = 0; x < end(nextX); x++) {
            for (int y = 0; y < end(nextY); y++) {
                for (int z = 0; z < end(nextZ); z++) {
                    values[PaddedIndex(x + nextX * side, y + nextY * side, z + nextZ * side)] =
                        owner != nullptr ? owner->values[NodeIndex(x, y, z)] : -1;
                }
            }
        }
    }
    return values;
}

// Calls work(x, y, z) for each node of a block.
template <typename Work>
void ForEachNode(const Work& work) {
    for (int x = 0; x < side; x++) {
        for (int y = 0; y < side; y++) {
            for (int z = 0; z < side; z++) {
                work(x, y, z);
            }
        }
    }
}

void MakeVertices(const Blocks& blocks, Block& block) {
    const MetaballField& field = blocks.field;
    const PaddedValues values = ValuesAround(blocks, block);
    const auto isInside = [&](float value) { return value > field.potential; };
    const auto inside = std::ranges::count_if(values, isInside);
    if (inside == 0 || inside == std::ssize(values)) {
        return;
    }
    block.vertexOfEdge.resize(blockNodes);
    std::vector<Crossing> crossings;
    ForEachNode([&](int x, int y, int z) {
        const auto endAt = [&](const std::array<int8_t, 3>& step) {
            const auto along = [&](int axis, int node) {
                return static_cast<float>(block.place[axis] + node + step[axis]) * field.cellSize;
            };
            return End{{along(0, x), along(1, y), along(2, z)},
                       values[PaddedIndex(x + step[0], y + step[1], z + step[2])]};
        };
        for (int kind = 0; kind < edgeKinds; kind++) {
            const auto& [from, to] = edgesOfNode[(x + y + z) & 1][kind];
            const End a = endAt(from), b = endAt(to);
            if (isInside(a.value) != isInside(b.value)) {
                block.vertexOfEdge[NodeIndex(x, y, z)][kind] =
                    static_cast<int16_t>(crossings.size());
                crossings.push_back(isInside(a.value) ? Crossing{a, b} : Crossing{b, a});
            }
        }
    });
    for (size_t i = 0; i < crossings.size(); i += metaballLanes) {
        const size_t count = std::min<size_t>(metaballLanes, crossings.size() - i);
        PlaceVertices(field, std::span(crossings).subspan(i, count), block);
    }
}

// ---- Faces

void MakeTriangles(const Blocks& blocks, Block& block) {
    static const CellTable table = MakeCellTable();
    if (block.vertexOfEdge.empty()) {
        return;
    }
    std::array<const Block*, 8> owners = {&block};
    for (int i = 1; i < 8; i++) {
        const auto [x, y, z] = CornerOffset(i);
        owners[i] = blocks.Find(
            {block.place[0] + x * side, block.place[1] + y * side, block.place[2] + z * side});
    }
    const PaddedValues values = ValuesAround(blocks, block);
    const auto vertexOf = [&](int x, int y, int z, int kind) {
        const Block& owner = *owners[x / side | y / side << 1 | z / side << 2];
        return owner.firstVertex +
               owner.vertexOfEdge[NodeIndex(x % side, y % side, z % side)][kind];
    };
    ForEachNode([&](int x, int y, int z) {
        int inside = 0;
        for (int corner = 0; corner < 8; corner++) {
            const auto [toX, toY, toZ] = CornerOffset(corner);
            const float value = values[PaddedIndex(x + toX, y + toY, z + toZ)];
            inside |= (value > blocks.field.potential ? 1 : 0) << corner;
        }
        for (const CellPolygon& polygon : table[(x + y + z) & 1][inside]) {
            std::array<int, 4> vertices = {};
            for (int i = 0; i < polygon.corners; i++) {
                const CellEdge& edge = polygon.edges[i];
                vertices[i] = vertexOf(x + edge.x, y + edge.y, z + edge.z, edge.kind);
            }
            for (int i = 2; i < polygon.corners; i++) {
                block.triangles.push_back({vertices[0], vertices[i - 1], vertices[i]});
            }
        }
    });
}

// Gives each block its share of a row of items, and returns their number.
int NumberItems(const Blocks& blocks, int Block::*first, const auto Block::*items) {
    int count = 0;
    for (const std::unique_ptr<Block>& block : blocks.all) {
        (*block).*first = count;
        count += static_cast<int>(((*block).*items).size());
    }
    return count;
}

void CopyToObject(MetaballField& field, const Block& block) {
    Object3D& object = field.object;
    for (size_t i = 0; i < block.positions.size(); i++) {
        ObjectVertex& vertex = object.vertices[block.firstVertex + i];
        const Vec3& normal = block.normals[i];
        SetPosition(vertex, block.positions[i]);
        vertex.normal = normal;
        vertex.u = field.envmap ? (normal.x + 1) / 2 : (normal.x + normal.z) / 4 + 0.5f;
        vertex.v = field.envmap ? normal.y / 2 : (normal.y + 1) / 2;
        SetVertexColour(vertex, {1, 1, 1, 1});
    }
    for (size_t i = 0; i < block.triangles.size(); i++) {
        const auto [a, b, c] = block.triangles[i];
        SetFaceIndices(object.faces[block.firstFace + i], a, b, c);
    }
}

// False: it shall not go on.
bool MakeObject(MetaballField& field, const std::function<bool()>& goesOn) {
    Blocks blocks = {field, goesOn};
    if (!SpreadFromSources(blocks) ||
        !blocks.ForEachFrom(0, [&](Block& block) { MakeVertices(blocks, block); })) {
        return false;
    }
    const int vertexCount = NumberItems(blocks, &Block::firstVertex, &Block::positions);
    if (!blocks.ForEachFrom(0, [&](Block& block) { MakeTriangles(blocks, block); })) {
        return false;
    }
    Object3D& object = field.object;
    AllocateVerticesAndFaces(object, vertexCount,
                             NumberItems(blocks, &Block::firstFace, &Block::triangles));
    if (!blocks.ForEachFrom(0, [&](Block& block) { CopyToObject(field, block); })) {
        return false;
    }
    if (field.centreOnMean && !object.vertices.empty()) {
        Vec3 centre;
        CenterObjectOnCentroid(object, centre);
        object.x = centre.x;
        object.y = centre.y;
        object.z = centre.z;
    }
    return true;
}

int CountCells(const MetaballBounds& bounds) {
    constexpr int margin = 3;
    double count = 1;
    for (int axis = 0; axis < 3; axis++) {
        count *= std::max(0.0 + bounds.maxCell[axis] - bounds.minCell[axis] + 2 * margin, 0.0);
    }
    return static_cast<int>(std::min<double>(count, INT_MAX));
}

} // namespace

int CalculateMetaballs(MetaballField& field, const std::function<bool()>& goesOn) {
    FreeMetaballObject(field);
    field.object.name = "Metaballs";
    if (field.balls.empty() && field.tubes.empty()) {
        return -1;
    }
    if (!(field.potential > 0) || !(field.cellSize > 0) || !std::isfinite(field.cellSize)) {
        return 0;
    }
    if (!MakeObject(field, goesOn)) {
        FreeMetaballObject(field);
        return 0;
    }
    if (field.device != nullptr && !field.object.faces.empty()) {
        const int look = field.envmap ? bufferNormal | bufferEnvironmentMap : bufferColor;
        field.buffer = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*field.buffer, *field.device);
        if (!FillVertexBuffer(*field.buffer, field.object,
                              bufferPosition | bufferMap | bufferVertexMaps | look)) {
            field.buffer.reset();
        }
    }
    return CountCells(ComputeMetaballBounds(field));
}
