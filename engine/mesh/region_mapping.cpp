#include "engine/mesh/region_mapping.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/mesh/contours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/normals.h"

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

// Numbers regions of the faces with the tag 0, in their tags. grow(seed, number) tags the faces
// that belong to the seed. Returns the next free number.
template <typename Grow>
int NumberRegions(Object3D& object, int firstNumber, Grow grow) {
    int number = firstNumber;
    for (int seed = 0; seed < FaceCount(object); seed++) {
        if (object.faces[seed].tag == 0) {
            grow(seed, number);
            object.faces[seed].tag = number++; // also when it has no normal to compare
        }
    }
    return number;
}

GroupedNumbers GroupFacesByTag(const Object3D& object, int groupCount) {
    std::vector<int> tags(object.faces.size());
    for (size_t i = 0; i < tags.size(); i++) {
        tags[i] = object.faces[i].tag;
    }
    return GroupNumbers(tags, groupCount);
}

// That of the last face that has one.
Vec3 LastNormal(const Object3D& object, std::span<const int> faces) {
    const auto last = std::find_if(faces.rbegin(), faces.rend(),
                                   [&](int face) { return HasNormal(object.faces[face]); });
    return last != faces.rend() ? object.faces[*last].normal : Vec3();
}

Vec3 MeanNormal(const Object3D& object, std::span<const int> faces) {
    Vec3 sum;
    for (const int face : faces) {
        if (HasNormal(object.faces[face])) {
            sum += object.faces[face].normal;
        }
    }
    Vec3Normalize(sum);
    return sum;
}

// ---- Smooth regions

constexpr std::array<Vec3, 6> sides = {Vec3{1, 0, 0}, {-1, 0, 0}, {0, 1, 0},
                                       {0, -1, 0},    {0, 0, 1},  {0, 0, -1}};

// Whether faces would hide others, or be seen from the edge, along this direction.
bool HidesFaces(const Object3D& object, std::span<const int> faces, const Vec3& direction) {
    return std::any_of(faces.begin(), faces.end(), [&](int i) {
        const ObjectFace& face = object.faces[i];
        return HasNormal(face) && Vec3Dot(face.normal, direction) < 0.01f;
    });
}

// The first side that the face turns to. Walls at 45 degrees, and other common angles, must not
// waver between two sides, so it need not be the closest one.
int SideOf(const Object3D& object, const ObjectFace& face) {
    Vec3 normal = face.normal;
    for (const int neighbour : face.neighbour) {
        if (Vec3LengthSquared(normal) == 0 && neighbour >= 0) {
            normal = object.faces[neighbour].normal;
        }
    }
    for (int side = 0; side < 5; side++) {
        if (Vec3Dot(normal, sides[side]) > 0.45f) {
            return side;
        }
    }
    return 5;
}

// Returns the direction from which each region is seen, by its number.
std::vector<Vec3> NumberSmoothRegions(Object3D& object) {
    BuildFaceNeighbours(object);
    ClearFaceTags(object);
    const int smoothEnd = NumberRegions(
        object, 1, [&](int seed, int number) { FloodTagSmooth(object, seed, seed, number); });

    // Regions that can be seen whole stay. The faces of others get the tag of their side, below 0.
    const GroupedNumbers smooth = GroupFacesByTag(object, smoothEnd);
    std::vector<Vec3> directions = {Vec3()};
    bool anyCut = false;
    for (int region = 1; region < smoothEnd; region++) {
        const Vec3 direction = MeanNormal(object, smooth[region]);
        const bool isCut = HidesFaces(object, smooth[region], direction);
        const int number = static_cast<int>(directions.size());
        for (const int face : smooth[region]) {
            object.faces[face].tag = isCut ? -1 - SideOf(object, object.faces[face]) : number;
        }
        if (!isCut) {
            directions.push_back(direction);
        }
        anyCut |= isCut;
    }

    for (int side = 0; side < 6 && anyCut; side++) {
        for (ObjectFace& face : object.faces) {
            face.tag = face.tag == -1 - side ? 0 : face.tag;
        }
        const int end = NumberRegions(
            object, static_cast<int>(directions.size()),
            [&](int seed, int number) { TagFacesRecursive(object, seed, seed, number); });
        directions.resize(end, sides[side]);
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

// The direction, back along its face, of an edge that has the whole outline on one side: of the
// first such edge or the longest one. (0, 0, 0): there is none.
Vec3 DirectionOfOuterEdge(const Object3D& object, const std::vector<OutlineEdge>& outline,
                          const Vec3& normal, bool takesFirst) {
    std::vector<int> corners = CollectVertices(outline);
    constexpr size_t fewCorners = 16;
    if (corners.size() > fewCorners) {
        corners = ConvexHull(object, corners, normal);
    }
    Vec3 longest;
    float greatestLength = 0;
    for (const OutlineEdge& edge : outline) {
        const Vec3 start = Position(object.vertices[edge.from]);
        Vec3 direction = start - Position(object.vertices[edge.to]);
        Vec3 outward = Cross(direction, normal);
        const float length = Vec3NormalizeReturnLength(direction);
        const auto liesOutside = [&](int corner) {
            return Vec3Dot(outward, Position(object.vertices[corner]) - start) > TINY_EPSILON;
        };
        if (length > greatestLength && Vec3Normalize(outward) > 0 &&
            std::none_of(corners.begin(), corners.end(), liesOutside)) {
            if (takesFirst) {
                return direction;
            }
            longest = direction;
            greatestLength = length;
        }
    }
    return longest;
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

    Axes axes = AxesAlong(u, normal);
    if (std::fabs(Vec3Dot(axes.u, outward)) > std::fabs(Vec3Dot(axes.v, outward))) {
        axes = {axes.v, -axes.u};
    }
    if (Vec3Dot(axes.v, outward) < 0) {
        axes.v = -axes.v;
    }
    return axes;
}

enum class Regions { Flat, Connected };

void MapRegions(Object3D& object, Regions kind, bool radial) {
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
    const int end = NumberRegions(object, 1, [&](int seed, int number) {
        if (kind == Regions::Flat) {
            FloodTagCoplanar(object, seed, seed, number, &neighbours);
        } else {
            TagFacesRecursive(object, seed, seed, number);
        }
    });
    const GroupedNumbers regions = GroupFacesByTag(object, end);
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
        const Rectangle rectangle = FitRectangle(object, CollectVertices(outline), axes);
        for (const int i : vertices) {
            ObjectVertex& vertex = object.vertices[i];
            const Vec2 place = PlaceIn(rectangle, Position(vertex));
            vertex.u = place.x;
            vertex.v = radial ? place.y : 1 - place.y;
        }
    }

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

RegionFrame MakeFrame(const Object3D& object, std::span<const int> faces,
                      const Rectangle& rectangle, const Vec3& normal) {
    RegionFrame frame;
    frame.origin = rectangle.origin;
    frame.uEnd = rectangle.origin + rectangle.axes.u * rectangle.uLength;
    frame.vEnd = rectangle.origin + rectangle.axes.v * rectangle.vLength;
    frame.normal = normal;
    for (const int i : faces) {
        const ObjectFace& face = object.faces[i];
        if (HasNormal(face)) {
            const auto mapOf = [&](int vertex) {
                return Vec2{object.vertices[vertex].u, object.vertices[vertex].v};
            };
            frame.mapDeltaC = mapOf(face.n0) - mapOf(face.n1);
            frame.mapDeltaE = mapOf(face.n2) - mapOf(face.n1);
            break;
        }
    }
    return frame;
}

// Each region is seen along its normal, and lies along an edge of its outline or upright.
RegionFrames BuildFrames(Object3D& object, const GroupedNumbers& regions,
                         const std::vector<Vec3>& normals, const FoundNeighbours* neighbours) {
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
    ComputeVertexNormals(object);
    ClearFaceTags(object);
    const FoundNeighbours neighbours = FindNeighbourFaces(object);
    const int end = NumberRegions(object, 1, [&](int seed, int number) {
        FloodTagCoplanar(object, seed, seed, number, &neighbours);
    });
    const GroupedNumbers regions = GroupFacesByTag(object, end);
    std::vector<Vec3> normals(end);
    for (int region = 1; region < end; region++) {
        normals[region] = LastNormal(object, regions[region]);
    }
    return BuildFrames(object, regions, normals, &neighbours);
}

RegionFrames BuildSmoothRegionFrames(Object3D& object) {
    ComputeVertexNormals(object);
    const std::vector<Vec3> directions = NumberSmoothRegions(object);
    const GroupedNumbers regions = GroupFacesByTag(object, static_cast<int>(directions.size()));
    return BuildFrames(object, regions, directions, nullptr);
}
