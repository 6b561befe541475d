#include "engine/geometry/surface_pieces.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <map>
#include <tuple>
#include <utility>

#include "engine/geometry/face_pieces.h"
#include "engine/geometry/node_loops.h"
#include "engine/geometry/real3.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/planar_triangulation.h"
#include "engine/mesh/transforms.h"

namespace {

// ---- Outlines of what is left of a face. Their corners are nodes: points of the crossing, or ~ a
// place of the surface that is none.

using NodeTriangle = std::array<int, 3>;

void AddOutline(const NodeTriangle& triangle, bool reversed, std::vector<NodeEdge>& edges) {
    for (int i = 0; i < 3; i++) {
        const int a = triangle[i], b = triangle[(i + 1) % 3];
        edges.push_back(reversed ? NodeEdge{b, a} : NodeEdge{a, b});
    }
}

class FacePolygons {
public:
    FacePolygons(const Surface& surface, const SurfaceCrossing& crossing, bool behind)
        : surface(surface), crossing(crossing), behind(behind), isPoint(surface.positions.size()) {
        for (const CrossingSeam& seam : crossing.seams) {
            seamFaces.push_back(seam.face);
        }
        for (const auto& [place, point] : crossing.placePoints) {
            isPoint[place] = 1;
        }
    }

    int NodeOf(int place) const {
        if (!isPoint[place]) {
            return ~place;
        }
        const auto found = std::lower_bound(
            crossing.placePoints.begin(), crossing.placePoints.end(), place,
            [](const SurfaceCrossing::PlacePoint& p, int wanted) { return p.place < wanted; });
        return found->point;
    }
    // Whether corners of the face became one.
    bool HasCollapsed(int face) const {
        const auto [a, b, c] = surface.faces[face];
        return isPoint[a] + isPoint[b] + isPoint[c] > 1 &&
               (NodeOf(a) == NodeOf(b) || NodeOf(b) == NodeOf(c) || NodeOf(c) == NodeOf(a));
    }
    const Vec3& PositionOf(int node) const {
        return node >= 0 ? crossing.points[node] : surface.positions[~node];
    }

    // The triangles that fill what is left of a face, counter-clockwise as the face.
    void Triangulate(int face, std::vector<NodeTriangle>& triangles) const {
        std::vector<NodeEdge> edges = FindOutline(face);
        if (edges.size() == 3) {
            const NodeLoop loop = FollowLoops(edges)[0];
            triangles.push_back({loop[0], loop[1], loop[2]});
            return;
        }
        if (edges.empty()) {
            return;
        }
        const size_t first = triangles.size();
        FillPlane(face, FollowLoops(edges), triangles);

        // Rounding may have bent a border to a point beside it. Slivers fill what that leaves, so
        // that the neighbours still fit.
        for (size_t i = first; i < triangles.size(); i++) {
            AddOutline(triangles[i], true, edges);
        }
        CancelOpposites(edges);
        for (NodeLoop& loop : FollowLoops(edges)) {
            FillSliver(loop, triangles);
        }
    }

private:
    int TimesKept(int timesBehind) const { return behind ? timesBehind : 1 - timesBehind; }

    std::vector<NodeEdge> FindOutline(int face) const {
        std::vector<NodeEdge> edges;
        const auto add = [&](int from, int to, int times) {
            for (int i = 0; i < std::abs(times); i++) {
                edges.push_back(times > 0 ? NodeEdge{from, to} : NodeEdge{to, from});
            }
        };
        const FaceVertices& corners = surface.faces[face];
        for (int edge = 0; edge < 3; edge++) {
            const int start = corners[edge], end = corners[(edge + 1) % 3];
            std::span<const EdgePoint> points = PointsOnEdge(crossing.edgePoints, start, end);
            int node = NodeOf(start);
            int timesBehind = crossing.behind[start];
            for (size_t i = 0; i < points.size(); i++) {
                const EdgePoint& point = start < end ? points[i] : points[points.size() - 1 - i];
                add(node, point.point, TimesKept(timesBehind));
                timesBehind += start < end ? point.step : -point.step;
                node = point.point;
            }
            add(node, NodeOf(end), TimesKept(timesBehind));
        }
        const auto [first, last] = std::equal_range(seamFaces.begin(), seamFaces.end(), face);
        for (auto i = first - seamFaces.begin(); i < last - seamFaces.begin(); i++) {
            add(crossing.seams[i].from, crossing.seams[i].to, behind ? 1 : -1);
        }
        CancelOpposites(edges);
        return edges;
    }

    void FillPlane(int face, const std::vector<NodeLoop>& loops,
                   std::vector<NodeTriangle>& triangles) const {
        // Axes in the plane of the face.
        const auto [a, b, c] = surface.faces[face];
        const Real3 origin(surface.positions[a]);
        const Real3 across = Unit(Real3(surface.positions[b]) - origin);
        const Real3 up = Cross(Unit(Cross(across, Real3(surface.positions[c]) - origin)), across);

        std::vector<int> nodes;
        std::vector<PlanarPoint> points;
        std::vector<PlanarOutline> outlines;
        for (const NodeLoop& loop : loops) {
            PlanarOutline& outline = outlines.emplace_back();
            for (const int node : loop) {
                outline.push_back(static_cast<int>(points.size()));
                const Real3 offset = Real3(PositionOf(node)) - origin;
                points.push_back({Dot(offset, across), Dot(offset, up)});
                nodes.push_back(node);
            }
        }
        std::vector<std::array<int, 3>> filled;
        // What crosses itself is put right by the caller.
        static_cast<void>(TriangulatePlane(points, outlines, 0, filled));
        for (const auto& [p, q, r] : filled) {
            triangles.push_back({nodes[p], nodes[q], nodes[r]});
        }
    }

    // Cuts off corners where that takes the shortest cut.
    void FillSliver(NodeLoop& loop, std::vector<NodeTriangle>& triangles) const {
        while (loop.size() >= 3) {
            const size_t count = loop.size();
            size_t best = 0;
            float shortest = std::numeric_limits<float>::infinity();
            for (size_t i = 0; i < count; i++) {
                const float length = Vec3LengthSquared(PositionOf(loop[(i + 1) % count]) -
                                                       PositionOf(loop[(i + count - 1) % count]));
                if (length < shortest) {
                    shortest = length;
                    best = i;
                }
            }
            triangles.push_back(
                {loop[(best + count - 1) % count], loop[best], loop[(best + 1) % count]});
            loop.erase(loop.begin() + static_cast<std::ptrdiff_t>(best));
        }
    }

    const Surface& surface;
    const SurfaceCrossing& crossing;
    bool behind;
    std::vector<char> isPoint;  // of each place
    std::vector<int> seamFaces; // of each seam
};

// ---- The object

// Points of the world in the space of an object.
class ObjectSpace {
public:
    explicit ObjectSpace(const Object3D& object) : placement(ObjectPlacement(object)) {}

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
          space(object),
          behind(behind) {}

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
            const int timesBehind = crossing.behind[surface.faces[face][0]];
            return behind ? timesBehind : 1 - timesBehind;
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
                    if (IsFlatFace(surface.faces[i])) {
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
        // Weights and bones come from the farthest corner that has a part in the point, as they do
        // where faces are cut by planes.
        constexpr float leastShare = 1e-4f;
        int source = -1;
        for (int corner = 0; corner < 3; corner++) {
            if (shares[corner] < leastShare) {
                vertices[corner] = -1;
            } else if (source < 0 || shares[corner] < shares[source]) {
                source = corner;
            }
        }
        std::array<int, 3> key = vertices;
        std::sort(key.begin(), key.end());
        const auto [entry, isNew] = nodeVertices.try_emplace({node, key}, VertexCount(*result));
        if (!isNew) {
            return entry->second;
        }

        const auto blend = [&](auto valueOf) {
            using Value = decltype(valueOf(0));
            std::array<Value, 3> values;
            for (int corner = 0; corner < 3; corner++) {
                values[corner] = vertices[corner] < 0 ? Value() : valueOf(vertices[corner]);
            }
            return Blend(values, shares);
        };
        ObjectVertex vertex;
        vertex.weights = object.vertices[vertices[source]].weights;
        vertex.bones = object.vertices[vertices[source]].bones;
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
    bool behind;

    std::vector<int> wholeFaces;
    std::vector<CutTriangle> cutTriangles;
    std::unique_ptr<Object3D> result;
    std::vector<int> newNumbers; // of the object's vertices in the result
    std::map<std::pair<int, std::array<int, 3>>, int> nodeVertices;
};

} // namespace

std::unique_ptr<Object3D> BuildPiece(const Object3D& object, const Surface& surface,
                                     const SurfaceCrossing& crossing, bool behind) {
    return PieceBuilder(object, surface, crossing, behind).Build();
}
