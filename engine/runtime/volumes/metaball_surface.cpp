// The surface of a metaball field. Only the nodes inside it and next to it are sampled: they are
// found by spreading from the sources, so the work doesn't depend on how far these lie apart.

#include <algorithm>
#include <climits>
#include <cmath>
#include <unordered_map>
#include <utility>

#include "engine/geometry/cell_tetrahedra.h"
#include "engine/mesh/transforms.h"
#include "engine/render/object_buffers.h"
#include "engine/runtime/volumes/metaball_field.h"
#include "platform/jobs/jobs.h"

namespace {

// ---- Nodes of the grid

// 21 bits for each of x, y and z, which begin at -farthestNode. Sums of nodes and steps are nodes.
using Node = uint64_t;
constexpr int nodeBits = 21;
constexpr int farthestNode = 1 << (nodeBits - 1);

// A field of few sources ends at the first, one of many at the second.
constexpr size_t mostSamples = 2'000'000;
constexpr size_t mostSamplesTimesSources = 2'000'000'000;
constexpr int grain = 128;

constexpr Node Step(int64_t x, int64_t y, int64_t z) {
    return static_cast<Node>(x * (1ll << 2 * nodeBits) + y * (1ll << nodeBits) + z);
}

Node CornerOf(Node cell, int corner) {
    return cell + Step(corner & 1, corner >> 1 & 1, corner >> 2);
}

std::array<int, 3> Coordinates(Node node) {
    const auto part = [node](int place) {
        return static_cast<int>(node >> place * nodeBits & ((1 << nodeBits) - 1)) - farthestNode;
    };
    return {part(2), part(1), part(0)};
}

struct Samples {
    const MetaballField& field;
    std::unordered_map<Node, float> values = {};
    std::vector<Node> waiting = {}; // they have no value yet
    std::vector<Node> inside = {};

    Vec3 PlaceOf(Node node) const {
        const auto [x, y, z] = Coordinates(node);
        return Vec3{static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)} *
               field.cellSize;
    }
    // What was never sampled lies outside.
    float ValueOf(Node node) const {
        const auto found = values.find(node);
        return found != values.end() ? found->second : -1;
    }
    bool IsFull() const {
        const size_t sources = field.balls.size() + field.tubes.size();
        return values.size() >= std::min(mostSamples, mostSamplesTimesSources / sources);
    }
    // The node and all that touch it.
    void AskAround(Node node) {
        for (int i = 0; i < 27 && !IsFull(); i++) {
            const Node next = node + Step(i / 9 - 1, i / 3 % 3 - 1, i % 3 - 1);
            if (values.try_emplace(next, -1.0f).second) {
                waiting.push_back(next);
            }
        }
    }
};

// ---- Sampling

void AskAtPoint(Samples& samples, const Vec3& point) {
    // No surface within the limits reaches from here to the end of the numbers.
    constexpr float farthestSource = farthestNode / 2.0f;
    const Vec3 cells = point * (1 / samples.field.cellSize);
    if (Vec3Length(cells) < farthestSource) {
        samples.AskAround(Step(std::lround(cells.x) + farthestNode,
                               std::lround(cells.y) + farthestNode,
                               std::lround(cells.z) + farthestNode));
    }
}

void AskAtSources(Samples& samples) {
    constexpr float longestTube = 65536; // in cells
    const MetaballField& field = samples.field;
    for (const Metaball& ball : field.balls) {
        AskAtPoint(samples, ball.centre);
    }
    for (const MetaballTube& tube : field.tubes) {
        const float cells = Vec3Length(tube.b - tube.a) / field.cellSize;
        const int steps = cells < longestTube ? static_cast<int>(cells) + 1 : 1;
        for (int i = 0; i <= steps && !samples.IsFull(); i++) {
            const float t = static_cast<float>(i) / static_cast<float>(steps);
            AskAtPoint(samples, tube.a + (tube.b - tube.a) * t);
        }
    }
}

void SpreadFromSources(Samples& samples, const std::function<bool()>& goesOn) {
    AskAtSources(samples);
    while (!samples.waiting.empty() && goesOn()) {
        const std::vector<Node> wave = std::exchange(samples.waiting, {});
        std::vector<float> values(wave.size());
        ParallelFor(static_cast<int>(wave.size()), grain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                values[i] = EvaluateMetaballField(samples.field, samples.PlaceOf(wave[i]));
            }
        });
        for (size_t i = 0; i < wave.size(); i++) {
            samples.values[wave[i]] = values[i];
            if (values[i] > samples.field.potential) {
                samples.inside.push_back(wave[i]);
                samples.AskAround(wave[i]);
            }
        }
    }
}

// ---- Faces

// An edge of the grid that the surface crosses; it gets one vertex.
struct Crossing {
    Node inner, outer;
};

struct Surface {
    std::vector<Crossing> crossings;
    std::vector<std::array<int, 3>> triangles;
};

// By their first nodes, in order, each with a bit for every corner that lies inside.
std::vector<std::pair<Node, int>> CellsAtSurface(const Samples& samples,
                                                 const std::function<bool()>& goesOn) {
    constexpr int allCorners = 255;
    std::unordered_map<Node, int> cornersInside;
    for (const Node node : samples.inside) {
        if (!goesOn()) {
            return {};
        }
        for (int corner = 0; corner < 8; corner++) {
            cornersInside[node - CornerOf(0, corner)] |= 1 << corner;
        }
    }
    std::erase_if(cornersInside, [](const auto& cell) { return cell.second == allCorners; });
    std::vector<std::pair<Node, int>> cells(cornersInside.begin(), cornersInside.end());
    std::ranges::sort(cells);
    return cells;
}

Surface CutCells(const Samples& samples, const std::function<bool()>& goesOn) {
    static const CellTable table = MakeCellTable();
    Surface surface;
    std::array<std::unordered_map<Node, int>, edgeKinds> vertexOfEdge;
    for (const auto& [cell, cornersInside] : CellsAtSurface(samples, goesOn)) {
        if (!goesOn()) {
            break;
        }
        const auto [x, y, z] = Coordinates(cell);
        for (const CellPolygon& polygon : table[(x + y + z) & 1][cornersInside]) {
            std::array<int, 4> vertices = {};
            for (int i = 0; i < polygon.corners; i++) {
                const CellEdge& edge = polygon.edges[i];
                const auto [found, isNew] = vertexOfEdge[edge.kind].try_emplace(
                    cell + Step(edge.x, edge.y, edge.z), surface.crossings.size());
                if (isNew) {
                    surface.crossings.push_back(
                        {CornerOf(cell, edge.above), CornerOf(cell, edge.below)});
                }
                vertices[i] = found->second;
            }
            for (int i = 2; i < polygon.corners; i++) {
                surface.triangles.push_back({vertices[0], vertices[i - 1], vertices[i]});
            }
        }
    }
    return surface;
}

// ---- Vertices

// By regula falsi.
Vec3 MetaballInterpolateEdge(const Samples& samples, const Crossing& crossing, int refineSteps) {
    constexpr float nearEnough = 0.001f;
    struct End {
        Vec3 place;
        float value;
    };
    const float potential = samples.field.potential;
    End inner = {samples.PlaceOf(crossing.inner), samples.ValueOf(crossing.inner)};
    End outer = {samples.PlaceOf(crossing.outer), samples.ValueOf(crossing.outer)};
    const auto between = [&] {
        const float t = (potential - inner.value) / (outer.value - inner.value);
        return inner.place + (outer.place - inner.place) * (t >= 0 && t <= 1 ? t : 0.5f);
    };
    for (int step = 0; step <= refineSteps; step++) {
        const Vec3 place = between();
        const float value = EvaluateMetaballField(samples.field, place);
        (value >= potential ? inner : outer) = {place, value};
        if (std::abs(value - potential) <= nearEnough) {
            break;
        }
    }
    return between();
}

void PlaceVertices(MetaballField& field, const Samples& samples, const Surface& surface) {
    const int refineSteps = field.device != nullptr ? 1 : field.refineSteps;
    ParallelFor(VertexCount(field.object), grain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const Vec3 place = MetaballInterpolateEdge(samples, surface.crossings[i], refineSteps);
            const Vec3 normal = MetaballSurfaceNormal(field, place);
            ObjectVertex& vertex = field.object.vertices[i];
            SetPosition(vertex, place);
            vertex.normal = normal;
            vertex.u = field.envmap ? (normal.x + 1) / 2 : (normal.x + normal.z) / 4 + 0.5f;
            vertex.v = field.envmap ? normal.y / 2 : (normal.y + 1) / 2;
            SetVertexColour(vertex, {1, 1, 1, 1});
        }
    });
}

// False: it shall not go on.
bool MakeObject(MetaballField& field, const std::function<bool()>& goesOn) {
    Samples samples = {field};
    SpreadFromSources(samples, goesOn);
    const Surface surface = CutCells(samples, goesOn);
    if (!goesOn()) {
        return false;
    }
    Object3D& object = field.object;
    AllocateVerticesAndFaces(object, static_cast<int>(surface.crossings.size()),
                             static_cast<int>(surface.triangles.size()));
    for (int i = 0; i < FaceCount(object); i++) {
        const auto [a, b, c] = surface.triangles[i];
        SetFaceIndices(object.faces[i], a, b, c);
    }
    PlaceVertices(field, samples, surface);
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
