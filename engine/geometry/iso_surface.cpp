#include "engine/geometry/iso_surface.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <cstring>
#include <numeric>
#include <utility>
#include <vector>

#include "engine/geometry/cell_tetrahedra.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"
#include "platform/basics/convert.h"

namespace {

// ---- Slabs: layers of cells that one thread works on

struct Lattice {
    const IsoSurfacePolygonizer& source;
    int cells; // along each axis
    int nodes; // cells + 1

    float Along(int node) const { return static_cast<float>(node) * source.cellSize; }
    Vec3 At(int x, int y, int z) const { return {Along(x), Along(y), Along(z)}; }
};

// What the nodes of a layer hold, and the vertices on the edges that belong to them.
struct Layer {
    std::vector<float> values;
    std::vector<char> above;
    PackedArray<std::array<int, edgeKinds>> vertices; // set where an edge crosses the surface
};

// Of the nodes in four neighbouring rows: 1 if they lie above the level, else 0.
using Sides = std::array<const char*, 4>;
constexpr int sideRun = 8;

// Whether the next nodes, and the one after them, are all alike. Most of a field has no surface.
bool IsRunOnOneSide(const Sides& sides, int x) {
    constexpr uint64_t allAbove = 0x0101010101010101;
    uint64_t any = 0, all = allAbove;
    for (const char* row : sides) {
        for (const int offset : {0, 1}) {
            uint64_t run;
            std::memcpy(&run, row + x + offset, sideRun);
            any |= run;
            all &= run;
        }
    }
    return any == 0 || all == allAbove;
}

// Vertices on the first layer have the first numbers, in a fixed order. The slab before this one
// numbers those behind its own the same way: its numbers become final when the number of the slab's
// first vertex is added.
class Slab {
public:
    Slab(const Lattice& lattice, int firstLayer, int endLayer)
        : lattice(lattice), firstLayer(firstLayer), endLayer(endLayer) {}

    void Build(const CellTable& table, const JobControl* control) {
        Layer lower = MakeLayer(), upper = MakeLayer();
        LoadValues(lower, firstLayer);
        vertexCount = 0;
        AddEdges(lower, lower, firstLayer, 0, flatKinds, true);
        for (int z = firstLayer; z < endLayer; z++) {
            if (IsCancelled(control)) {
                return;
            }
            LoadValues(upper, z + 1);
            AddEdges(lower, upper, z, flatKinds, edgeKinds, true);
            const bool isOwn = z + 1 < endLayer || endLayer == lattice.cells;
            AddEdges(upper, upper, z + 1, 0, flatKinds, isOwn);
            AddPolygons(lower, upper, z, table);
            std::swap(lower, upper);
        }
    }

    std::vector<Vec3> positions;
    std::vector<FaceVertices> triangles;

private:
    Layer MakeLayer() const {
        const size_t count = static_cast<size_t>(lattice.nodes) * lattice.nodes;
        Layer layer;
        layer.values.resize(count);
        layer.above.resize(count + sideRun + 1); // runs may look past the end
        layer.vertices.resize(count);
        return layer;
    }

    void LoadValues(Layer& layer, int z) const {
        const IsoSurfacePolygonizer& source = lattice.source;
        const size_t n = source.n;
        const int nodes = lattice.nodes;
        for (int y = 0; y < nodes; y++) {
            float* values = &layer.values[static_cast<size_t>(nodes) * y];
            if (source.cellSize == 1) {
                std::copy_n(source.field.data() + n * (y + n * z), nodes, values);
                continue;
            }
            for (int x = 0; x < nodes; x++) {
                values[x] = SampleIsoField(source, lattice.At(x, y, z));
            }
        }
        std::transform(layer.values.begin(), layer.values.end(), layer.above.begin(),
                       [level = source.level](float value) { return value > level ? 1 : 0; });
    }

    // Numbers the vertices on edges of some kinds that start in a layer, and places them if they
    // are the slab's own.
    void AddEdges(Layer& layer, const Layer& next, int z, int firstKind, int endKind, bool isOwn) {
        const int nodes = lattice.nodes;
        for (int y = 0; y < nodes; y++) {
            const int row = nodes * y, nextRow = nodes * std::min(y + 1, nodes - 1);
            const Sides sides = {&layer.above[row], &layer.above[nextRow], &next.above[row],
                                 &next.above[nextRow]};
            for (int x = 0; x < nodes; x++) {
                if (IsRunOnOneSide(sides, x)) {
                    x += sideRun - 1;
                    continue;
                }
                const int node = row + x;
                for (int kind = firstKind; kind < endKind; kind++) {
                    const auto& [from, to] = edgesOfNode[(x + y + z) & 1][kind];
                    if (x + std::max(from[0], to[0]) >= nodes ||
                        y + std::max(from[1], to[1]) >= nodes) {
                        continue;
                    }
                    const int a = node + from[0] + nodes * from[1];
                    const int b = node + to[0] + nodes * to[1];
                    const Layer& layerOfB = to[2] != 0 ? next : layer;
                    if (layer.above[a] == layerOfB.above[b]) {
                        continue;
                    }
                    layer.vertices[node][kind] = vertexCount++;
                    if (isOwn) {
                        positions.push_back(FindCrossing(
                            lattice.At(x + from[0], y + from[1], z), layer.values[a],
                            lattice.At(x + to[0], y + to[1], z + to[2]), layerOfB.values[b]));
                    }
                }
            }
        }
    }

    // Where the field between two nodes equals the level.
    Vec3 FindCrossing(Vec3 low, float lowValue, Vec3 high, float highValue) const {
        const IsoSurfacePolygonizer& source = lattice.source;
        const float level = source.level;
        if (lowValue > highValue) {
            std::swap(low, high);
            std::swap(lowValue, highValue);
        }
        const Vec3 lowEnd = low, highEnd = high;
        const auto interpolate = [&] {
            const float range = highValue - lowValue;
            return range > 0 ? high + (low - high) * ((highValue - level) / range) : high;
        };
        Vec3 point = interpolate();
        constexpr float closeEnough = 1e-5f;
        float value = SampleIsoField(source, point);
        for (int step = 0; step <= source.refineSteps && std::fabs(value - level) > closeEnough;
             step++) {
            if (value >= level) {
                high = point;
                highValue = value;
            } else {
                low = point;
                lowValue = value;
            }
            point = interpolate();
            value = step < source.refineSteps ? SampleIsoField(source, point) : value;
        }
        // Where a node lies on the level, its edges would all have their vertices in one place.
        constexpr float margin = 1e-3f;
        const Vec3 edge = highEnd - lowEnd;
        const float along = Vec3Dot(point - lowEnd, edge) / Vec3LengthSquared(edge);
        return along >= margin && along <= 1 - margin
                   ? point
                   : lowEnd + edge * std::clamp(along, margin, 1 - margin);
    }

    void AddPolygons(const Layer& lower, const Layer& upper, int z, const CellTable& table) {
        const int nodes = lattice.nodes;
        for (int y = 0; y < lattice.cells; y++) {
            const int row = nodes * y;
            const Sides sides = {&lower.above[row], &lower.above[row + nodes], &upper.above[row],
                                 &upper.above[row + nodes]};
            for (int x = 0; x < lattice.cells; x++) {
                if (IsRunOnOneSide(sides, x)) {
                    x += sideRun - 1;
                    continue;
                }
                const int node = row + x;
                int above = 0;
                for (int i = 0; i < 4; i++) {
                    above |= (sides[i][x] | sides[i][x + 1] << 1) << 2 * i;
                }
                for (const CellPolygon& polygon : table[(x + y + z) & 1][above]) {
                    if (polygon.corners == 0) {
                        break;
                    }
                    std::array<int, 4> corners = {};
                    for (int i = 0; i < polygon.corners; i++) {
                        const CellEdge& edge = polygon.edges[i];
                        const Layer& layer = edge.z != 0 ? upper : lower;
                        corners[i] = layer.vertices[node + edge.x + nodes * edge.y][edge.kind];
                    }
                    triangles.push_back({corners[0], corners[1], corners[2]});
                    if (polygon.corners == 4) {
                        triangles.push_back({corners[0], corners[2], corners[3]});
                    }
                }
            }
        }
    }

    const Lattice& lattice;
    int firstLayer, endLayer; // of cells
    int vertexCount = 0;
};

// Whether the triangle's normal goes along with a guide at a corner of its cell. The cell is the
// one around its middle.
bool FollowsGuides(const Lattice& lattice, const std::array<Vec3, 3>& corners) {
    const IsoSurfacePolygonizer& source = lattice.source;
    const Vec3 normal = Cross(corners[2] - corners[0], corners[1] - corners[0]);
    const Vec3 middle = (corners[0] + corners[1] + corners[2]) * (1 / (3 * source.cellSize));
    const auto [x, y, z] = std::array{static_cast<int>(middle.x), static_cast<int>(middle.y),
                                      static_cast<int>(middle.z)};
    for (int corner = 0; corner < 8; corner++) {
        const auto [dx, dy, dz] = CornerOffset(corner);
        const Vec3 node = lattice.At(x + dx, y + dy, z + dz);
        const size_t voxel =
            static_cast<size_t>(node.x) +
            source.n * (static_cast<size_t>(node.y) + source.n * static_cast<size_t>(node.z));
        if (Vec3Dot(normal, source.guides[voxel]) > 0) {
            return true;
        }
    }
    return false;
}

// Puts the slabs' vertices and faces behind one another.
std::unique_ptr<Object3D> JoinSlabs(const std::vector<Slab>& slabs) {
    std::vector<size_t> firstVertex = {0}, firstFace = {0};
    for (const Slab& slab : slabs) {
        firstVertex.push_back(firstVertex.back() + slab.positions.size());
        firstFace.push_back(firstFace.back() + slab.triangles.size());
    }
    auto object = std::make_unique<Object3D>();
    object->name = "Volum";
    ParallelFor(2, 1, [&](int i, int) {
        i == 0 ? ResizeLarge(object->faces, firstFace.back())
               : ResizeLarge(object->vertices, firstVertex.back());
    });
    ParallelFor(static_cast<int>(slabs.size()), 1, [&](int i, int) {
        size_t vertex = firstVertex[i], face = firstFace[i];
        for (const Vec3& position : slabs[i].positions) {
            SetPosition(object->vertices[vertex++], position);
        }
        const int first = static_cast<int>(firstVertex[i]);
        for (const auto& [a, b, c] : slabs[i].triangles) {
            SetFaceIndices(object->faces[face++], first + a, first + b, first + c);
        }
    });
    assert(AllCornersExist(*object)); // slabs share the vertices of the next one's first layer
    return object;
}

} // namespace

float SampleIsoField(const IsoSurfacePolygonizer& polygonizer, const Vec3& point) {
    const size_t n = polygonizer.n;
    const size_t last = n - 1;
    const auto x = static_cast<size_t>(point.x), y = static_cast<size_t>(point.y),
               z = static_cast<size_t>(point.z);
    assert(std::max({x, y, z}) <= last);
    const float fx = point.x - static_cast<float>(x), fy = point.y - static_cast<float>(y),
                fz = point.z - static_cast<float>(z);
    const uint8_t* voxel = polygonizer.field.data() + x + n * (y + n * z);
    const size_t nextX = x < last ? 1 : 0, nextY = y < last ? n : 0, nextZ = z < last ? n * n : 0;
    const auto mix = [](float a, float b, float share) { return a + (b - a) * share; };
    const auto row = [&](size_t offset) { return mix(voxel[offset], voxel[offset + nextX], fx); };
    return mix(mix(row(0), row(nextY), fy), mix(row(nextZ), row(nextZ + nextY), fy), fz);
}

std::unique_ptr<Object3D> PolygonizeIsoSurface(const IsoSurfacePolygonizer& polygonizer,
                                               JobControl* control) {
    const size_t n = std::max(polygonizer.n, 0);
    const size_t voxels = n * n * n;
    const int cells =
        std::max(TruncateToInt(static_cast<float>(polygonizer.n - 2) / polygonizer.cellSize), 0);
    if (polygonizer.field.size() < voxels || !(polygonizer.cellSize > 0) ||
        cells > maximumIsoCells ||
        (!polygonizer.guides.empty() && polygonizer.guides.size() < voxels)) {
        return nullptr;
    }
    const Lattice lattice = {polygonizer, cells, cells + 1};
    constexpr int slabLayers = 8;
    std::vector<Slab> slabs;
    for (int layer = 0; layer < cells; layer += slabLayers) {
        slabs.emplace_back(lattice, layer, std::min(layer + slabLayers, cells));
    }
    static const CellTable table = MakeCellTable();
    ParallelFor(static_cast<int>(slabs.size()), 1,
                [&](int i, int) { slabs[i].Build(table, control); });
    if (IsCancelled(control)) {
        return nullptr;
    }

    std::unique_ptr<Object3D> object = JoinSlabs(slabs);
    if (!polygonizer.guides.empty()) {
        std::erase_if(object->faces, [&](const ObjectFace& face) {
            return !FollowsGuides(lattice, FaceCorners(*object, face));
        });
        CompactObjectVertices(*object);
    }
    ComputeVertexNormals(*object);
    return object;
}
