#include "engine/modeller/modelling/thickness.h"

#include <algorithm>
#include <cassert>
#include <functional>
#include <limits>
#include <span>

#include "engine/math/axes.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/modelling/quick_nurbs.h"
#include "engine/modeller/modelling/raised_vertices.h"
#include "engine/modeller/modelling/reducing.h"

namespace {

// Edges much shorter than the longest are left out.
float ShortestUsefulEdge(const Object3D& object) {
    constexpr float leastPart = 0.01f;
    const float least = std::min(COARSE_EPSILON, LongestEdgeLength(object) * leastPart);
    float shortest = std::numeric_limits<float>::max();
    for (const ObjectFace& face : object.faces) {
        const auto [p0, p1, p2] = FaceCorners(object, face);
        for (const Vec3& edge : {p1 - p0, p2 - p1, p0 - p2}) {
            const float length = Vec3Length(edge);
            shortest = length > least ? std::min(shortest, length) : shortest;
        }
    }
    return shortest;
}

// How far it is across the body where it is thin, but not at its few thinnest places. A sheet has
// no other side.
float WidthAcross(const Object3D& object) {
    constexpr int mostProbes = 1000, thinPart = 4;
    constexpr float leastPart = 1e-4f; // nearer faces lie on this one
    const ObjectBounds bounds = VertexBounds(object);
    const float reach = Vec3Length(bounds.max - bounds.min);
    std::vector<float> widths;
    for (int i = 0; i < FaceCount(object); i += FaceCount(object) / mostProbes + 1) {
        const auto [p0, p1, p2] = FaceCorners(object, object.faces[i]);
        const Vec3 middle = (p0 + p1 + p2) * (1 / 3.0f);
        Vec3 normal = Cross(p2 - p0, p1 - p0);
        Vec3Normalize(normal);
        float& width = widths.emplace_back(std::numeric_limits<float>::max());
        for (const float side : {reach, -reach}) {
            for (const FaceMeeting& met :
                 FindFacesOnSegment(object, middle, middle + normal * side)) {
                width = met.distance > leastPart * reach ? std::min(width, met.distance) : width;
            }
        }
    }
    const auto thin = widths.begin() + static_cast<std::ptrdiff_t>(widths.size()) / thinPart;
    std::ranges::nth_element(widths, thin);
    return *thin;
}

// Moves the second and the fourth part of the vertices, which are copies of the sheet's, so that
// the faces around them all go as far.
void MoveCopiesOut(Object3D& result, const Object3D& sheet, std::span<const int> places,
                   float distance) {
    std::vector<int> placeOfCorner;
    for (const ObjectFace& face : sheet.faces) {
        placeOfCorner.insert(placeOfCorner.end(),
                             {places[face.n0], places[face.n1], places[face.n2]});
    }
    const int count = VertexCount(sheet);
    const GroupedNumbers corners = GroupNumbers(placeOfCorner, count);
    std::vector<Vec3> normals, ways(count);
    const auto move = [&](auto placeOf, auto setPlace) {
        for (int place = 0; place < count; place++) {
            normals.clear();
            for (const int corner : corners[place]) {
                const ObjectFace& face = sheet.faces[corner / 3];
                const Vec3 from = placeOf(face.n0);
                Vec3& normal =
                    normals.emplace_back(Cross(placeOf(face.n2) - from, placeOf(face.n1) - from));
                Vec3Normalize(normal);
            }
            ways[place] = RiseAlongAll(normals).value_or(Vec3()) * distance;
        }
        for (int i = 0; i < count; i++) {
            const Vec3 moved = placeOf(i) + ways[places[i]];
            setPlace(count + i, moved);
            setPlace(3 * count + i, moved);
        }
    };
    move([&](int i) { return Position(sheet.vertices[i]); },
         [&](int i, const Vec3& place) { SetPosition(result.vertices[i], place); });
    for (int key = 0; key < KeyCount(sheet); key++) {
        move([&](int i) { return sheet.keys[key].vertices[i].position; },
             [&](int i, const Vec3& place) { result.keys[key].vertices[i].position = place; });
    }
}

} // namespace

std::unique_ptr<Object3D> AddThickness(const Object3D& source, float factor) {
    assert(IsSoundMesh(source));
    constexpr float mostAcross = 0.2f; // so that twice as thick walls still leave room
    const std::unique_ptr<Object3D> sheet = DuplicateObject3D(source);
    const std::vector<int> places = FindVertexPlaces(*sheet);
    std::erase_if(sheet->faces, [&](const ObjectFace& face) {
        const int a = places[face.n0], b = places[face.n1], c = places[face.n2];
        return a == b || b == c || c == a;
    });
    if (sheet->faces.empty()) {
        return nullptr;
    }
    for (ObjectFace& face : sheet->faces) {
        face.mark = 0;
    }
    CopyVertexMapsToFaces(*sheet);
    BuildFaceNeighboursWelded(*sheet);
    const float distance =
        std::min(ShortestUsefulEdge(*sheet), mostAcross * WidthAcross(*sheet)) * factor;

    // The vertices of the sheet, of its copy, and both again for the rim, which has its own
    // normals.
    const int count = VertexCount(*sheet);
    std::vector<int> vertices(static_cast<size_t>(count) * 4);
    for (size_t i = 0; i < vertices.size(); i++) {
        vertices[i] = static_cast<int>(i) % count;
    }
    auto result = std::make_unique<Object3D>();
    CopyObjectHeader(*result, source);
    CopyVertices(*result, *sheet, vertices);
    MoveCopiesOut(*result, *sheet, places, distance);

    result->faces = sheet->faces;
    for (ObjectFace face : sheet->faces) {
        SetFaceIndices(face, face.n0 + count, face.n2 + count, face.n1 + count);
        std::swap(face.map[1], face.map[2]);
        face.mark = 1;
        result->faces.push_back(face);
    }
    for (const ObjectFace& face : sheet->faces) {
        for (int edge = 0; edge < 3; edge++) {
            if (face.neighbour[edge] >= 0) {
                continue;
            }
            const int next = (edge + 1) % 3;
            const int a = Corner(face, edge) + 2 * count, b = Corner(face, next) + 2 * count;
            ObjectFace rim = face;
            SetFaceIndices(rim, b, a, a + count);
            rim.map = {face.map[next], face.map[edge], face.map[edge]};
            result->faces.push_back(rim);
            SetFaceIndices(rim, b, a + count, b + count);
            rim.map = {face.map[next], face.map[edge], face.map[next]};
            result->faces.push_back(rim);
        }
    }
    for (ObjectFace& face : result->faces) {
        face.neighbour = {-1, -1, -1};
        face.tag = 0;
    }
    for (ObjectVertex& vertex : result->vertices) {
        vertex.keyFlag = 0;
    }
    // The shells stay as smooth as the sheet was; the rim makes edges with them.
    for (int i = 0; i < count; i++) {
        result->vertices[count + i].normal = -sheet->vertices[i].normal;
        result->vertices[2 * count + i].normal = result->vertices[3 * count + i].normal = {};
    }
    ComputeNormalsKeepingSeams(*result);
    CompactObjectVertices(*result);
    return result;
}

namespace {

// Vertices at one place, as one.
struct Places {
    std::vector<int> of;     // for each vertex the first one at its place
    GroupedNumbers vertices; // by the first
    GroupedNumbers corners;  // 3 * face + corner, by the first
};

Places FindPlaces(const Object3D& object) {
    Places places = {.of = FindVertexPlaces(object)};
    std::vector<int> placeOfCorner;
    for (const ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3; corner++) {
            placeOfCorner.push_back(places.of[Corner(face, corner)]);
        }
    }
    places.vertices = GroupNumbers(places.of, VertexCount(object));
    places.corners = GroupNumbers(placeOfCorner, VertexCount(object));
    return places;
}

// The places at open edges, in the order of their numbers.
std::vector<int> FindBorder(const Object3D& object, const Places& places) {
    std::vector<int> border;
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            if (face.neighbour[edge] < 0) {
                border.push_back(places.of[Corner(face, edge)]);
                border.push_back(places.of[Corner(face, (edge + 1) % 3)]);
            }
        }
    }
    std::ranges::sort(border);
    border.erase(std::ranges::unique(border).begin(), border.end());
    return border;
}

void MoveAlongAxis(Object3D& object, int vertex, int axis, float distance) {
    Vec3 position = Position(object.vertices[vertex]);
    AxisValue(position, axis) += distance;
    SetPosition(object.vertices[vertex], position);
    for (VertexKey& key : object.keys) {
        AxisValue(key.vertices[vertex].position, axis) += distance;
    }
}

// 1 or -1: where a copy goes that has to lie behind the surface.
float DirectionBehind(const Object3D& object, int axis) {
    const auto facingDown = std::ranges::count_if(object.vertices, [&](const ObjectVertex& vertex) {
        return AxisValue(vertex.normal, axis) < 0;
    });
    return facingDown > VertexCount(object) / 2 ? 1.0f : -1.0f;
}

// The mean edge of the faces that touch the border.
float MeanBorderEdge(const Object3D& object, const Places& places,
                     const std::vector<int>& originOf) {
    double sum = 0;
    int count = 0;
    for (const ObjectFace& face : object.faces) {
        if (originOf[places.of[face.n0]] >= 0 || originOf[places.of[face.n1]] >= 0 ||
            originOf[places.of[face.n2]] >= 0) {
            const auto [p0, p1, p2] = FaceCorners(object, face);
            sum += Vec3Length(p1 - p0) + Vec3Length(p2 - p1) + Vec3Length(p0 - p2);
            count += 3;
        }
    }
    return static_cast<float>(sum / std::max(count, 1));
}

// The next vertices inward, with their distances from the place at the border that they go back to.
struct Ring {
    std::vector<int> places;
    std::vector<float> distances;
};

// A vertex that several of the frontier reach goes back to the last of them.
Ring ReachNextRing(const Object3D& object, const Places& places, std::vector<int> frontier,
                   const VolumOptions& options, std::vector<int>& originOf) {
    Ring ring;
    std::ranges::sort(frontier, std::greater(),
                      [&](int place) { return places.vertices[place].back(); });
    for (const int place : frontier) {
        for (const int corner : places.corners[place]) {
            for (int i = 1; i < 3; i++) {
                const int next = places.of[Corner(object.faces[corner / 3], (corner + i) % 3)];
                if (originOf[next] < 0) {
                    originOf[next] = originOf[place];
                    ring.places.push_back(next);
                }
            }
        }
    }
    for (const int place : ring.places) {
        const Vec3 way =
            Position(object.vertices[place]) - Position(object.vertices[originOf[place]]);
        ring.distances.push_back(options.alongAxis ? std::abs(AxisValue(way, options.axis))
                                                   : Vec3Length(way));
    }
    return ring;
}

} // namespace

bool VolumThickness(Object3D& object, const VolumOptions& options) {
    assert(IsSoundMesh(object) && options.axis >= 0 && options.axis <= 2);
    constexpr float startPart = 0.3f, firstRise = 0.8f, nextRise = 0.9f, cap = 0.8f;
    const std::unique_ptr<Object3D> back = DuplicateObjectFlipped(object);
    BuildFaceNeighboursWelded(*back);
    const Places places = FindPlaces(*back);
    std::vector<int> frontier = FindBorder(*back, places);
    if (frontier.empty() || !ShowsFacesAlongAxis(object, options.axis)) {
        return false;
    }
    std::vector<int> originOf(back->vertices.size(), -1); // places at the border, by places
    for (const int place : frontier) {
        originOf[place] = place;
    }

    const float direction = DirectionBehind(object, options.axis);
    const float start = MeanBorderEdge(*back, places, originOf) * startPart;
    for (int i = 0; i < VertexCount(*back); i++) {
        const bool isInside = originOf[places.of[i]] < 0;
        back->vertices[i].keyFlag = isInside ? 1 : 0;
        if (isInside) {
            MoveAlongAxis(*back, i, options.axis, start * direction);
        }
    }
    for (float rise = firstRise * direction; !frontier.empty(); rise *= nextRise) {
        Ring ring = ReachNextRing(*back, places, frontier, options, originOf);
        const float farthest =
            ring.distances.empty() ? 0 : *std::ranges::max_element(ring.distances);
        for (size_t i = 0; i < ring.places.size(); i++) {
            const float distance =
                options.isCapped ? std::min(ring.distances[i], cap * farthest) : ring.distances[i];
            for (const int vertex : places.vertices[ring.places[i]]) {
                MoveAlongAxis(*back, vertex, options.axis, rise * distance);
            }
        }
        frontier = std::move(ring.places);
    }

    for (ObjectFace& face : back->faces) {
        face.mark = 1;
        face.tag = 0;
    }
    for (ObjectFace& face : object.faces) {
        face.mark = 0;
    }
    for (ObjectVertex& vertex : object.vertices) {
        vertex.keyFlag = 0;
    }
    MergeObjectInto(object, back.get());
    ComputeVertexNormals(object);
    object.changed = true;
    return true;
}

namespace {

// By places, how far the back of each rises.
std::vector<float> FindHeights(const Object3D& object, const Places& places, int axis,
                               float direction) {
    constexpr float steep = 0.8f, steepRise = 1 / 3.0f, largestRise = 16;
    std::vector<float> heights(object.vertices.size()), reach(object.vertices.size());
    std::vector<int> ringOf(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        const auto [p0, p1, p2] = FaceCorners(object, face);
        const float radius =
            std::max({Vec3Length(p1 - p0), Vec3Length(p2 - p1), Vec3Length(p0 - p2)}) / 2;
        for (int corner = 0; corner < 3; corner++) {
            float& longest = reach[places.of[Corner(face, corner)]];
            longest = std::max(longest, radius);
        }
    }
    std::vector<int> ring = FindBorder(object, places);
    for (const int place : ring) {
        ringOf[place] = 1;
    }
    for (int number = 2; !ring.empty(); number++) {
        std::vector<int> next;
        for (const int place : ring) {
            for (const int corner : places.corners[place]) {
                for (int i = 1; i < 3; i++) {
                    const int inner = places.of[Corner(object.faces[corner / 3], (corner + i) % 3)];
                    if (ringOf[inner] == 0) {
                        ringOf[inner] = number;
                        next.push_back(inner);
                    }
                    if (ringOf[inner] != number) {
                        continue;
                    }
                    Vec3 way = Position(object.vertices[place]) - Position(object.vertices[inner]);
                    float rise = AxisValue(way, axis) * direction;
                    Vec3Normalize(way);
                    if (rise > 0 && AxisValue(way, axis) * direction > steep) {
                        rise = reach[inner] * steepRise;
                    }
                    rise = std::min(rise, reach[inner] * largestRise);
                    heights[inner] = std::max(heights[inner], heights[place] + rise);
                }
            }
        }
        ring = std::move(next);
    }
    return heights;
}

} // namespace

std::unique_ptr<Object3D> CompleteThickness(const Object3D& source, int axis, bool isRounded) {
    assert(IsSoundMesh(source) && axis >= 0 && axis <= 2);
    constexpr float anyMapDistance = 100, rise = 1.75f, flat = 1e-4f;
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(source);
    for (ObjectFace& face : copy->faces) {
        face.mark = 0;
    }
    CopyVertexMapsToFaces(*copy);
    const std::unique_ptr<Object3D> body =
        MergeCloseVertices(*copy, WeldDistance(*copy), anyMapDistance, true);
    if (body == nullptr) {
        return nullptr;
    }
    const std::unique_ptr<Object3D> back = DuplicateObjectFlipped(*body);
    BuildFaceNeighboursWelded(*back);
    const Places places = FindPlaces(*back);
    if (FindBorder(*back, places).empty() || !ShowsFacesAlongAxis(*body, axis)) {
        return nullptr;
    }
    const float direction = DirectionBehind(*body, axis);
    const std::vector<float> heights = FindHeights(*back, places, axis, direction);
    if (*std::ranges::max_element(heights) <= flat * ObjectRadius(*body)) {
        return nullptr;
    }
    for (int i = 0; i < VertexCount(*back); i++) {
        MoveAlongAxis(*back, i, axis, direction * heights[places.of[i]] * rise);
    }
    MergeObjectInto(*body, back.get());
    SplitVerticesByFaceMaps(*body);
    std::unique_ptr<Object3D> result =
        isRounded ? QuickNurbsSmooth(*body, NurbsDivision::Four, false) : DuplicateObject3D(*body);
    if (result != nullptr) {
        RebuildAddedObjectMesh(*result);
    }
    return result;
}
