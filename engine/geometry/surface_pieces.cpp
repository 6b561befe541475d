#include "engine/geometry/surface_pieces.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cassert>
#include <map>
#include <utility>

#include "engine/geometry/face_pieces.h"
#include "engine/geometry/face_polygons.h"
#include "engine/geometry/real3.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"

namespace {

// Points of the world in the space of an object.
class ObjectSpace {
public:
    explicit ObjectSpace(const Object3D& object) : placement(StandingPlacement(object)) {}

    Vec3 FromWorld(const Vec3& p) const {
        const Real3 q = Real3(p) - Real3(placement[12], placement[13], placement[14]);
        const auto along = [&](int row) {
            return Dot(q, {placement[row], placement[row + 1], placement[row + 2]});
        };
        return Narrow({along(0), along(4), along(8)});
    }

private:
    Mat4 placement;
};

class PieceBuilder {
public:
    PieceBuilder(const Object3D& object, const Surface& surface, const SurfaceCrossing& crossing,
                 bool behind)
        : object(object),
          surface(surface),
          crossing(crossing),
          polygons(surface, crossing, behind),
          space(object) {}

    std::unique_ptr<Object3D> Build() {
        FindFaces();
        if (wholeFaces.empty() && cutTriangles.empty()) {
            return nullptr;
        }
        result = std::make_unique<Object3D>();
        CopyObjectHeader(*result, object);
        result->booleanValue = object.booleanValue;
        TakeVertices();
        result->faces.resize(cutTriangles.size() + wholeFaces.size());
        for (size_t i = 0; i < cutTriangles.size(); i++) {
            result->faces[i] = MakeCutFace(cutTriangles[i]);
        }
        ParallelFor(static_cast<int>(wholeFaces.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                const ObjectFace& source = object.faces[wholeFaces[i]];
                ObjectFace& face = result->faces[cutTriangles.size() + i];
                face = MakeFaceLike(source);
                SetFaceIndices(face, newNumbers[source.n0], newNumbers[source.n1],
                               newNumbers[source.n2]);
            }
        });
        ComputeVertexNormals(*result);
        return std::move(result);
    }

private:
    struct CutTriangle {
        int face;
        NodeTriangle nodes;
    };

    void FindFaces() {
        const int faceCount = FaceCount(object);
        std::vector<char> hasSeam(surface.faces.size()), hasEdgePoints(surface.positions.size());
        for (const CrossingSeam& seam : crossing.seams) {
            hasSeam[seam.face] = 1;
        }
        for (const EdgePoint& point : crossing.edgePoints) {
            hasEdgePoints[point.a] = hasEdgePoints[point.b] = 1;
        }
        const auto timesKept = [&](int face) {
            return polygons.TimesKept(crossing.behind[surface.faces[face][0]]);
        };
        const auto isCut = [&](int face) {
            const auto [a, b, c] = surface.faces[face];
            const auto hasPoints = [&](int from, int to) {
                return hasEdgePoints[from] && hasEdgePoints[to] &&
                       !PointsOnEdge(crossing.edgePoints, from, to).empty();
            };
            return hasSeam[face] || hasPoints(a, b) || hasPoints(b, c) || hasPoints(c, a) ||
                   timesKept(face) < 0 || timesKept(face) > 1 || polygons.HasCollapsed(face);
        };
        // Cut ones as ~ their number, so that one look at each face is enough.
        const std::vector<int> faces = CollectInOrder<int>(
            faceCount, parallelGrain, [&](int begin, int end, std::vector<int>& found) {
                for (int i = begin; i < end; i++) {
                    if (IsCollapsed(surface.faces[i])) {
                        continue;
                    }
                    if (isCut(i)) {
                        found.push_back(~i);
                    } else if (timesKept(i) == 1) {
                        found.push_back(i);
                    }
                }
            });
        std::vector<int> cutFaces;
        for (const int face : faces) {
            if (face < 0) {
                cutFaces.push_back(~face);
            } else {
                wholeFaces.push_back(face);
            }
        }
        cutTriangles =
            CollectInOrder<CutTriangle>(static_cast<int>(cutFaces.size()), 64,
                                        [&](int begin, int end, std::vector<CutTriangle>& found) {
                                            std::vector<NodeTriangle> triangles;
                                            for (int i = begin; i < end; i++) {
                                                triangles.clear();
                                                polygons.Triangulate(cutFaces[i], triangles);
                                                for (const NodeTriangle& triangle : triangles) {
                                                    found.push_back({cutFaces[i], triangle});
                                                }
                                            }
                                        });
    }

    // Vertices of the object at the corners of a face, as the surface names them.
    std::array<int, 3> VerticesOf(int face) const {
        const ObjectFace& source = object.faces[face];
        return {source.n0, source.n2, source.n1};
    }

    // The corner of the triangle's face where the node lies; -1: elsewhere.
    int CornerAt(int face, int node) const {
        for (int corner = 0; corner < 3; corner++) {
            if (polygons.NodeOf(surface.faces[face][corner]) == node) {
                return corner;
            }
        }
        return -1;
    }

    void TakeVertices() {
        std::vector<char> isUsed(object.vertices.size());
        ParallelFor(static_cast<int>(wholeFaces.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                for (const int vertex : VerticesOf(wholeFaces[i])) {
                    std::atomic_ref<char>(isUsed[vertex]).store(1, std::memory_order_relaxed);
                }
            }
        });
        for (const CutTriangle& triangle : cutTriangles) {
            for (const int node : triangle.nodes) {
                if (const int corner = CornerAt(triangle.face, node); corner >= 0) {
                    isUsed[VerticesOf(triangle.face)[corner]] = 1;
                }
            }
        }
        const std::vector<int> used =
            SelectNumbers(VertexCount(object), [&](int i) { return isUsed[i] != 0; });

        const size_t room = used.size() + 3 * cutTriangles.size();
        result->vertices.reserve(room);
        CopyVertices(*result, object, used);
        newNumbers.resize(object.vertices.size());
        ParallelFor(static_cast<int>(used.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                newNumbers[used[i]] = i;
                ObjectVertex& vertex = result->vertices[i];
                vertex.tag = 0;
                vertex.keyFlag = 0;
                vertex.group = 0;
                vertex.calcPosition = surface.positions[used[i]];
                // A corner may have become one with a point beside it, or with another corner.
                const Vec3& position =
                    polygons.PositionOf(polygons.NodeOf(surface.places[used[i]]));
                if (position != vertex.calcPosition) {
                    MoveVertex(vertex, position);
                }
            }
        });
    }

    void MoveVertex(ObjectVertex& vertex, const Vec3& position) const {
        vertex.calcPosition = position;
        SetPosition(vertex, space.FromWorld(position));
    }

    ObjectFace MakeCutFace(const CutTriangle& triangle) {
        const ObjectFace& source = object.faces[triangle.face];
        ObjectFace face = MakeFaceLike(source);
        const std::array<int, 3> sourceVertices = VerticesOf(triangle.face);
        const std::array<Vec2, 3> maps = {source.map[0], source.map[2], source.map[1]};
        for (int i = 0; i < 3; i++) {
            const int node = triangle.nodes[i];
            // Back to the order of an object's faces.
            int& vertex = Corner(face, (3 - i) % 3);
            Vec2& map = face.map[(3 - i) % 3];
            if (const int corner = CornerAt(triangle.face, node); corner >= 0) {
                vertex = newNumbers[sourceVertices[corner]];
                map = maps[corner];
            } else {
                const std::array<float, 3> shares = SharesOf(triangle.face, node);
                vertex = VertexAt(node, sourceVertices, shares);
                map = Blend(maps, shares);
            }
        }
        return face;
    }

    std::array<float, 3> SharesOf(int face, int node) const {
        const auto [a, b, c] = surface.faces[face];
        return FindShares({surface.positions[a], surface.positions[b], surface.positions[c]},
                          polygons.PositionOf(node));
    }

    // The vertex at a node that is no corner. Faces that share the edge where it lies share it too.
    int VertexAt(int node, std::array<int, 3> vertices, std::array<float, 3> shares) {
        constexpr float leastShare = 1e-4f; // below it, a corner has no part in the point
        float whole = 0;
        for (int corner = 0; corner < 3; corner++) {
            if (shares[corner] < leastShare) {
                vertices[corner] = -1;
                shares[corner] = 0;
            }
            whole += shares[corner];
        }
        std::ranges::for_each(shares, [&](float& share) { share /= whole; });
        std::array<int, 3> key = vertices;
        std::sort(key.begin(), key.end());
        const auto [entry, isNew] = nodeVertices.try_emplace({node, key}, VertexCount(*result));
        if (!isNew) {
            return entry->second;
        }

        // Any corner that has a part will do for those whose share is 0.
        std::ranges::replace(vertices, -1, key.back());
        const auto blend = [&](auto valueOf) {
            return Blend(
                std::array{valueOf(vertices[0]), valueOf(vertices[1]), valueOf(vertices[2])},
                shares);
        };
        ObjectVertex vertex;
        BindToMean(vertex,
                   std::array{&object.vertices[vertices[0]], &object.vertices[vertices[1]],
                              &object.vertices[vertices[2]]},
                   shares);
        const Vec2 map = blend([&](int i) {
            return Vec2{object.vertices[i].u, object.vertices[i].v};
        });
        vertex.u = map.x;
        vertex.v = map.y;
        MoveVertex(vertex, polygons.PositionOf(node));
        result->vertices.push_back(vertex);
        for (size_t k = 0; k < object.keys.size(); k++) {
            const std::vector<KeyVertex>& key = object.keys[k].vertices;
            result->keys[k].vertices.push_back({blend([&](int i) { return key[i].position; }), {}});
        }
        return entry->second;
    }

    const Object3D& object;
    const Surface& surface;
    const SurfaceCrossing& crossing;
    FacePolygons polygons;
    ObjectSpace space;

    std::vector<int> wholeFaces;
    std::vector<CutTriangle> cutTriangles;
    std::unique_ptr<Object3D> result;
    std::vector<int> newNumbers; // of the object's vertices in the result
    std::map<std::pair<int, std::array<int, 3>>, int> nodeVertices;
};

} // namespace

std::unique_ptr<Object3D> BuildPiece(const Object3D& object, const Surface& surface,
                                     const SurfaceCrossing& crossing, bool behind) {
    assert(IsSoundMesh(object) && surface.positions.size() == object.vertices.size());
    assert(crossing.behind.size() == surface.positions.size());
    return PieceBuilder(object, surface, crossing, behind).Build();
}
