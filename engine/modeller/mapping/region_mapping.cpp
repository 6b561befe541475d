#include "engine/modeller/mapping/region_mapping.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numeric>

#include "engine/mesh/contours.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/modeller/mapping/charts.h"
#include "engine/modeller/mapping/kept_normals.h"

namespace {

// ---- Regions of faces

bool HasNormal(const ObjectFace& face) {
    return Vec3Length(face.normal) > 0.5f;
}

void ClearFaceTags(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
}

// That of the last face that has one.
Vec3 LastNormal(const Object3D& object, std::span<const int> faces) {
    const auto last = std::find_if(faces.rbegin(), faces.rend(),
                                   [&](int face) { return HasNormal(object.faces[face]); });
    return last != faces.rend() ? object.faces[*last].normal : Vec3();
}

// ---- Smooth regions

// The mean of the faces' normals, which is the shorter the farther they reach round.
Vec3 MeanNormal(const Object3D& object, std::span<const int> faces) {
    Vec3 sum;
    float count = 0;
    for (const int face : faces) {
        if (HasNormal(object.faces[face])) {
            sum += object.faces[face].normal;
            count++;
        }
    }
    return sum * (count > 0 ? 1 / count : 0);
}

// The direction of the axis that is closest.
Vec3 NearestAxis(const Vec3& direction) {
    const Vec3 size = {std::fabs(direction.x), std::fabs(direction.y), std::fabs(direction.z)};
    if (size.x >= size.y && size.x >= size.z) {
        return {std::copysign(1.0f, direction.x), 0, 0};
    }
    return size.y >= size.z ? Vec3{0, std::copysign(1.0f, direction.y), 0}
                            : Vec3{0, 0, std::copysign(1.0f, direction.z)};
}

// The connected parts of these faces. All others must have tags other than 0.
std::vector<std::vector<int>> FindParts(Object3D& object, const std::vector<int>& faces) {
    for (const int face : faces) {
        object.faces[face].tag = 0;
    }
    std::vector<std::vector<int>> parts;
    for (const int face : faces) {
        if (object.faces[face].tag == 0) {
            parts.emplace_back();
            TagFacesRecursive(object, face, face, -static_cast<int>(parts.size()));
        }
    }
    for (const int face : faces) {
        parts[-1 - object.faces[face].tag].push_back(face);
    }
    return parts;
}

// Connected faces as seen along a direction, against their normals.
struct View {
    Vec3 direction;
    std::vector<int> shown, hidden; // faces
};

View LookAt(const Object3D& object, std::span<const int> faces, const Vec3& direction,
            float lowestDot) {
    View view = {direction, {}, {}};
    for (const int i : faces) {
        const ObjectFace& face = object.faces[i];
        const bool isShown = !HasNormal(face) || Vec3Dot(face.normal, direction) >= lowestDot;
        (isShown ? view.shown : view.hidden).push_back(i);
    }
    return view;
}

// A view that shows some of the faces well. Those that stand steeper are left to the next one.
View FindPartialView(const Object3D& object, std::span<const int> faces) {
    Vec3 direction = MeanNormal(object, faces);
    const bool turnsOneWay = Vec3Length(direction) > 0.5f;
    if (turnsOneWay) {
        Vec3Normalize(direction);
    } else {
        direction = NearestAxis(LastNormal(object, faces));
    }
    return LookAt(object, faces, direction, 0.45f);
}

// Returns the direction from which each region is seen, by its number.
std::vector<Vec3> NumberSmoothRegions(Object3D& object) {
    BuildFaceNeighbours(object);
    ClearFaceTags(object);
    const int end =
        TagGroups(object, [&](int face, int tag) { FloodTagSmooth(object, face, face, tag); });
    const GroupedNumbers smooth = FacesByTag(object, end);

    std::vector<Vec3> directions = {Vec3()};
    const auto accept = [&](std::span<const int> faces, const Vec3& direction) {
        for (const int face : faces) {
            object.faces[face].tag = static_cast<int>(directions.size());
        }
        directions.push_back(direction);
    };
    for (int region = 1; region < end; region++) {
        Vec3 direction = MeanNormal(object, smooth[region]);
        Vec3Normalize(direction);
        View view = LookAt(object, smooth[region], direction, 0.01f);
        if (view.hidden.empty()) {
            accept(smooth[region], direction);
            continue;
        }

        // Seen from one side, faces would lie on others: cut it.
        std::vector<std::vector<int>> open = {{smooth[region].begin(), smooth[region].end()}};
        while (!open.empty()) {
            view = FindPartialView(object, open.back());
            open.pop_back();
            for (const std::vector<int>& part : FindParts(object, view.shown)) {
                accept(part, view.direction);
            }
            for (std::vector<int>& part : FindParts(object, view.hidden)) {
                open.push_back(std::move(part));
            }
        }
    }
    return directions;
}

// ---- Outlines

struct OutlineEdge {
    int from, to; // as in its face
};

// The edges of the region's faces that border on no other face of it.
std::vector<OutlineEdge> FindOutline(const Object3D& object, const FoundNeighbours& neighbours,
                                     std::span<const int> faces) {
    std::vector<OutlineEdge> outline;
    for (const int i : faces) {
        const ObjectFace& face = object.faces[i];
        for (int edge = 0; edge < 3; edge++) {
            const int neighbour = neighbours[i][edge];
            if (neighbour < 0 || object.faces[neighbour].tag != face.tag) {
                outline.push_back({Corner(face, edge), Corner(face, (edge + 1) % 3)});
            }
        }
    }
    return outline;
}

std::vector<int> CollectVertices(const std::vector<OutlineEdge>& outline) {
    std::vector<int> vertices;
    for (const OutlineEdge& edge : outline) {
        vertices.insert(vertices.end(), {edge.from, edge.to});
    }
    return vertices;
}

// The points whose corners hold all others, as seen along the normal.
std::vector<int> ConvexHull(const Object3D& object, const std::vector<int>& vertices,
                            const Vec3& normal) {
    const std::vector<PlanarPoint> points = FlattenContour(vertices, object.vertices, normal);
    std::vector<int> order(points.size());
    std::iota(order.begin(), order.end(), 0);
    std::sort(order.begin(), order.end(), [&](int a, int b) {
        return points[a].x != points[b].x ? points[a].x < points[b].x : points[a].y < points[b].y;
    });

    // The lower half from left to right, then the upper one back.
    std::vector<int> hull;
    const auto add = [&](size_t start, int point) {
        while (hull.size() >= start + 2 &&
               SideOfLine(points[hull.end()[-2]], points[hull.back()], points[point]) <= 0) {
            hull.pop_back();
        }
        hull.push_back(point);
    };
    std::for_each(order.begin(), order.end(), [&](int point) { add(0, point); });
    const size_t turn = hull.size() - 1;
    std::for_each(order.rbegin() + 1, order.rend(), [&](int point) { add(turn, point); });
    for (int& point : hull) {
        point = vertices[point];
    }
    return hull;
}

// Tells how far edges reach together with the ones that follow them on the outline.
class EdgeReach {
public:
    EdgeReach(const Object3D& object, const std::vector<OutlineEdge>& outline)
        : object(object), byStart(outline) {
        std::stable_sort(
            byStart.begin(), byStart.end(),
            [](const OutlineEdge& a, const OutlineEdge& b) { return a.from < b.from; });
    }

    // The length of the edge, and the distance from its start to the end of the next one.
    float Of(const OutlineEdge& edge) const {
        const auto next = std::lower_bound(
            byStart.begin(), byStart.end(), edge.to,
            [](const OutlineEdge& candidate, int vertex) { return candidate.from < vertex; });
        const bool goesOn = next != byStart.end() && next->from == edge.to;
        return Distance(edge.from, edge.to) + (goesOn ? Distance(edge.from, next->to) : 0);
    }

private:
    float Distance(int a, int b) const {
        return Vec3Length(Position(object.vertices[a]) - Position(object.vertices[b]));
    }

    const Object3D& object;
    std::vector<OutlineEdge> byStart;
};

// The direction, back along its face, of an edge that has the whole outline on one side: of the
// first such edge or the one that reaches farthest. (0, 0, 0): there is none.
Vec3 DirectionOfOuterEdge(const Object3D& object, const std::vector<OutlineEdge>& outline,
                          const Vec3& normal, bool takesFirst) {
    std::vector<int> corners = CollectVertices(outline);
    constexpr size_t fewCorners = 16;
    if (corners.size() > fewCorners) {
        corners = ConvexHull(object, corners, normal);
    }
    const EdgeReach reach(object, outline);
    Vec3 farthest;
    float greatestReach = 0;
    for (const OutlineEdge& edge : outline) {
        const Vec3 start = Position(object.vertices[edge.from]);
        Vec3 direction = start - Position(object.vertices[edge.to]);
        Vec3 outward = Cross(direction, normal);
        const float tolerance = TINY_EPSILON * std::max(1.0f, Vec3Length(start));
        const auto liesOutside = [&](int corner) {
            return Vec3Dot(outward, Position(object.vertices[corner]) - start) > tolerance;
        };
        const float edgeReach = reach.Of(edge);
        if (edgeReach > greatestReach && Vec3Normalize(direction) > 0 &&
            Vec3Normalize(outward) > 0 &&
            std::none_of(corners.begin(), corners.end(), liesOutside)) {
            if (takesFirst) {
                return direction;
            }
            farthest = direction;
            greatestReach = edgeReach;
        }
    }
    return farthest;
}

// ---- Rectangles

struct Axes {
    Vec3 u, v; // of unit length
};

Axes AxesAlong(const Vec3& u, const Vec3& normal) {
    Vec3 v = Cross(normal, u);
    Vec3Normalize(v);
    return {u, v};
}

Axes UprightAxes(const Vec3& normal) {
    Vec3 u;
    Vec3PerpendicularBasis(u, normal, 0);
    return AxesAlong(u, normal);
}

Axes AxesAlongOutline(const Object3D& object, const std::vector<OutlineEdge>& outline,
                      const Vec3& normal, bool takesFirstEdge) {
    const Vec3 u = DirectionOfOuterEdge(object, outline, normal, takesFirstEdge);
    return Vec3LengthSquared(u) > 0 ? AxesAlong(u, normal) : UprightAxes(normal);
}

struct Rectangle {
    Vec3 origin;
    Axes axes;
    float uLength = 0, vLength = 0;
};

Rectangle FitRectangle(const Object3D& object, std::span<const int> vertices, const Axes& axes) {
    const Vec3 start = Position(object.vertices[vertices[0]]);
    Vec2 low, high;
    for (const int vertex : vertices) {
        const Vec3 offset = Position(object.vertices[vertex]) - start;
        const Vec2 place = {Vec3Dot(offset, axes.u), Vec3Dot(offset, axes.v)};
        low = {std::min(low.x, place.x), std::min(low.y, place.y)};
        high = {std::max(high.x, place.x), std::max(high.y, place.y)};
    }
    return {start + axes.u * low.x + axes.v * low.y, axes, high.x - low.x, high.y - low.y};
}

// From 0 to 1 along both sides; 0 along one without length.
Vec2 PlaceIn(const Rectangle& rectangle, const Vec3& position) {
    const Vec3 offset = position - rectangle.origin;
    const auto along = [&](const Vec3& axis, float length) {
        return length > 0 ? Vec3Dot(offset, axis) / length : 0;
    };
    return {along(rectangle.axes.u, rectangle.uLength), along(rectangle.axes.v, rectangle.vLength)};
}

// ---- The four ways to map

// Each vertex of the faces once.
std::vector<int> CollectVertices(const Object3D& object, std::span<const int> faces) {
    std::vector<int> vertices;
    for (const int i : faces) {
        const ObjectFace& face = object.faces[i];
        vertices.insert(vertices.end(), {face.n0, face.n1, face.n2});
    }
    std::sort(vertices.begin(), vertices.end());
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    return vertices;
}

// Axes along and across u, with v pointing away from the y axis as far as it can.
Axes AxesAwayFromCentre(const Object3D& object, const std::vector<int>& vertices, const Vec3& u) {
    Vec3 outward, normal;
    for (const int vertex : vertices) {
        outward += Position(object.vertices[vertex]);
        normal += object.vertices[vertex].normal;
    }
    outward.y = 0;
    Vec3Normalize(outward);
    Vec3Normalize(normal);

    // The mean normal needn't be square to u, so that a quarter turn doesn't just exchange the
    // axes.
    Axes axes = AxesAlong(u, normal);
    Mat4 quarterTurn;
    Mat4RotateAxisRadians(quarterTurn, normal, rightAngleRadians);
    const Axes turned = {Transformed(axes.u, quarterTurn), Transformed(axes.v, quarterTurn)};
    const float reach = std::fabs(Vec3Dot(axes.v, outward));
    if (std::fabs(Vec3Dot(axes.u, outward)) > reach &&
        std::fabs(Vec3Dot(turned.v, outward)) > reach) {
        axes = turned;
    }
    if (Vec3Dot(axes.v, outward) < 0) {
        axes.v = -axes.v;
    }
    return axes;
}

enum class Regions { Flat, Connected };

void MapRegions(Object3D& object, Regions kind, bool radial) {
    assert(IsSoundMesh(object));
    const KeptNormals kept(object);
    constexpr int leftOut = -666;
    const bool anyMarked = std::any_of(object.faces.begin(), object.faces.end(),
                                       [](const ObjectFace& face) { return face.mark != 0; });
    ComputeVertexNormals(object);
    if (kind == Regions::Connected) {
        BuildFaceNeighbours(object);
    }
    for (ObjectFace& face : object.faces) {
        face.tag = anyMarked && face.mark == 0 ? leftOut : 0;
    }

    const FoundNeighbours neighbours = FindNeighbourFaces(object);
    const int end = TagGroups(object, [&](int face, int tag) {
        if (kind == Regions::Flat) {
            FloodTagCoplanar(object, face, face, tag, &neighbours);
        } else {
            TagFacesRecursive(object, face, face, tag);
        }
    });
    const GroupedNumbers regions = FacesByTag(object, end);
    CornerMaps maps = MapsOfCorners(object);
    for (int region = 1; region < end; region++) {
        const std::vector<OutlineEdge> outline = FindOutline(object, neighbours, regions[region]);
        if (outline.size() < 3) {
            continue;
        }
        const std::vector<int> vertices = CollectVertices(object, regions[region]);
        Axes axes = AxesAlongOutline(object, outline, LastNormal(object, regions[region]), true);
        if (radial) {
            axes = AxesAwayFromCentre(object, vertices, axes.u);
        }
        // Around all of the region: the outline of a ball is only the seam of its map.
        const Rectangle rectangle = FitRectangle(object, vertices, axes);
        for (const int face : regions[region]) {
            const std::array<Vec3, 3> corners = FaceCorners(object, object.faces[face]);
            for (int corner = 0; corner < 3; corner++) {
                const Vec2 place = PlaceIn(rectangle, corners[corner]);
                maps[face][corner] = {place.x, radial ? place.y : 1 - place.y};
            }
        }
    }
    ShareVerticesByMaps(object, maps);

    for (ObjectFace& face : object.faces) {
        face.mark = anyMarked && face.tag != leftOut ? 1 : 0;
        face.tag = 0;
    }
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = 0;
        vertex.keyFlag = 0;
    }
}

// ---- Frames

// Copies the vertices that several regions share, so that each has its own.
void SeparateRegions(Object3D& object, const GroupedNumbers& regions) {
    std::vector<int> owner(object.vertices.size()); // region that keeps the vertex; 0: none yet
    std::vector<int> copyRegion(object.vertices.size()), copy(object.vertices.size());
    std::vector<int> sources; // of the copies
    for (int region = 1; region < regions.GroupCount(); region++) {
        for (const int face : regions[region]) {
            for (int corner = 0; corner < 3; corner++) {
                int& vertex = Corner(object.faces[face], corner);
                if (owner[vertex] == 0) {
                    owner[vertex] = region;
                }
                if (owner[vertex] == region) {
                    continue;
                }
                if (copyRegion[vertex] != region) {
                    copyRegion[vertex] = region;
                    copy[vertex] = VertexCount(object) + static_cast<int>(sources.size());
                    sources.push_back(vertex);
                }
                vertex = copy[vertex];
            }
        }
    }
    if (sources.empty()) {
        return;
    }
    const auto append = [&](auto& items) {
        items.reserve(items.size() + sources.size());
        for (const int source : sources) {
            items.push_back(items[source]);
        }
    };
    append(object.vertices);
    for (VertexKey& key : object.keys) {
        append(key.vertices);
    }
    object.sortWindow = -1;
    object.changed = true;
}

// The ways of the map on the first face that has an area on it and in space.
Axes AxesOfMap(const Object3D& object, std::span<const int> faces, const Vec3& normal,
               const Axes& otherwise) {
    const auto mapOf = [&](int vertex) {
        return Vec2{object.vertices[vertex].u, object.vertices[vertex].v};
    };
    for (const int i : faces) {
        const ObjectFace& face = object.faces[i];
        const auto [corner, b, c] = FaceCorners(object, face);
        const Vec2 mapB = mapOf(face.n1) - mapOf(face.n0), mapC = mapOf(face.n2) - mapOf(face.n0);
        const float area = mapB.x * mapC.y - mapC.x * mapB.y;
        const float side = area < 0 ? -1.0f : 1.0f;
        Vec3 u = ((b - corner) * mapC.y - (c - corner) * mapB.y) * side;
        const Vec3 v = ((c - corner) * mapB.x - (b - corner) * mapC.x) * side;
        if (HasNormal(face) && area != 0 && Vec3Normalize(u) > 0) {
            const Vec3 across = AxesAlong(u, normal).v;
            return {u, Vec3Dot(across, v) < 0 ? -across : across};
        }
    }
    return otherwise;
}

RegionFrame MakeFrame(const Object3D& object, std::span<const int> faces,
                      const Rectangle& rectangle, const Vec3& normal) {
    const Axes map = AxesOfMap(object, faces, normal, rectangle.axes);
    return {.origin = rectangle.origin,
            .uEnd = rectangle.origin + rectangle.axes.u * rectangle.uLength,
            .vEnd = rectangle.origin + rectangle.axes.v * rectangle.vLength,
            .normal = normal,
            .mapU = map.u,
            .mapV = map.v};
}

// Each region is seen along its normal, and lies along an edge of its outline or upright.
RegionFrames BuildFrames(Object3D& object, const GroupedNumbers& regions,
                         const std::vector<Vec3>& normals, const FoundNeighbours* neighbours) {
    assert(std::ssize(normals) == regions.GroupCount());
    SeparateRegions(object, regions);
    RegionFrames result;
    result.frames.resize(normals.size());
    result.coordinates.resize(object.vertices.size());
    for (int region = 1; region < regions.GroupCount(); region++) {
        const std::span<const int> faces = regions[region];
        const Vec3& normal = normals[region];
        const Axes axes =
            neighbours == nullptr
                ? UprightAxes(normal)
                : AxesAlongOutline(object, FindOutline(object, *neighbours, faces), normal, false);
        const std::vector<int> vertices = CollectVertices(object, faces);
        const Rectangle rectangle = FitRectangle(object, vertices, axes);
        for (const int vertex : vertices) {
            result.coordinates[vertex] = PlaceIn(rectangle, Position(object.vertices[vertex]));
        }
        result.frames[region] = MakeFrame(object, faces, rectangle, normal);
    }
    return result;
}

} // namespace

void MapPlanar(Object3D& object) {
    MapRegions(object, Regions::Flat, false);
}

void MapPlanarConnected(Object3D& object) {
    MapRegions(object, Regions::Connected, false);
}

void MapPlanarRadial(Object3D& object) {
    MapRegions(object, Regions::Flat, true);
}

void MapPlanarConnectedRadial(Object3D& object) {
    MapRegions(object, Regions::Connected, true);
}

RegionFrames BuildPlanarRegionFrames(Object3D& object) {
    const KeptNormals kept(object);
    ComputeVertexNormals(object);
    ClearFaceTags(object);
    const FoundNeighbours neighbours = FindNeighbourFaces(object);
    const int end = TagGroups(
        object, [&](int face, int tag) { FloodTagCoplanar(object, face, face, tag, &neighbours); });
    const GroupedNumbers regions = FacesByTag(object, end);
    std::vector<Vec3> normals(end);
    for (int region = 1; region < end; region++) {
        normals[region] = LastNormal(object, regions[region]);
    }
    return BuildFrames(object, regions, normals, &neighbours);
}

RegionFrames BuildSmoothRegionFrames(Object3D& object) {
    const KeptNormals kept(object);
    ComputeVertexNormals(object);
    const std::vector<Vec3> directions = NumberSmoothRegions(object);
    const GroupedNumbers regions = FacesByTag(object, static_cast<int>(directions.size()));
    return BuildFrames(object, regions, directions, nullptr);
}
