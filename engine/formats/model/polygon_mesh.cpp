#include "engine/formats/model/polygon_mesh.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>
#include <set>

#include "engine/math/joined_items.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/triangulate_polygon.h"

namespace {

using Triangle = std::array<int, 3>;

// Map coordinates whose squared distance is no larger share a vertex. Two of a picture of 4,096
// pixels are still told apart.
constexpr float sameMapDistanceSquared = 1e-10f;
// The same for normals, which files round.
constexpr float sameNormalDistanceSquared = 1e-4f;
// A position that has more vertices than this is searched no further for one that fits.
constexpr int longestSearch = 16;

// Twice as long as the polygon is large, and pointing outside.
template <class Corners, class PlaceOf = std::identity>
Vec3 AreaVector(const Corners& corners, const PlaceOf& placeOf = {}) {
    Vec3 sum;
    for (size_t i = 2; i < corners.size(); i++) {
        const Vec3& first = placeOf(corners[0]);
        sum += Cross(placeOf(corners[i - 1]) - first, placeOf(corners[i]) - first);
    }
    return sum;
}

// Whether no triangle of the fan from this corner faces backwards.
bool FanFits(std::span<const Vec3> corners, int first, const Vec3& normal) {
    const size_t count = corners.size();
    for (size_t i = 2; i < count; i++) {
        const Vec3 a = corners[(first + i - 1) % count] - corners[first];
        const Vec3 b = corners[(first + i) % count] - corners[first];
        if (Vec3Dot(Cross(a, b), normal) < 0) {
            return false;
        }
    }
    return true;
}

void AddFan(int count, int first, std::vector<Triangle>& triangles) {
    for (int i = 2; i < count; i++) {
        triangles.push_back({first, (first + i - 1) % count, (first + i) % count});
    }
}

// An outline that crosses itself has parts that get no triangles, and these would be holes in its
// mesh. The edges that no triangle has taken form loops, and each loop becomes a fan.
void CloseGaps(std::span<const Vec3> corners, size_t firstTriangle,
               std::vector<Triangle>& triangles) {
    // Corners in one place count as one.
    std::map<std::array<float, 3>, int> cornerOfPlace;
    const auto same = [&](int i) {
        return cornerOfPlace.try_emplace({corners[i].x, corners[i].y, corners[i].z}, i)
            .first->second;
    };
    std::multiset<std::pair<int, int>> open;
    const auto addEdge = [&](int from, int to) {
        if (const auto opposite = open.find({to, from}); opposite != open.end()) {
            open.erase(opposite);
        } else if (from != to) {
            open.emplace(from, to);
        }
    };
    const int count = static_cast<int>(corners.size());
    for (int i = 0; i < count; i++) {
        addEdge(same(i), same((i + 1) % count));
    }
    for (const Triangle& triangle : std::span(triangles).subspan(firstTriangle)) {
        for (int i = 0; i < 3; i++) {
            addEdge(same(triangle[(i + 1) % 3]), same(triangle[i]));
        }
    }

    // As many open edges leave each corner as come to it, so every walk gets back to its start.
    while (!open.empty()) {
        auto [start, corner] = open.extract(open.begin()).value();
        while (corner != start) {
            const int next = open.extract(open.lower_bound({corner, 0})).value().second;
            if (next != start) {
                triangles.push_back({start, corner, next});
            }
            corner = next;
        }
    }
}

// The polygon is brought to a middling size first, since the tolerances of contours are lengths.
bool AddHollowPolygon(std::span<const Vec3> corners, Vec3 normal,
                      std::vector<Triangle>& triangles) {
    const float scale = 100 / std::sqrt(Vec3NormalizeReturnLength(normal));
    std::vector<ObjectVertex> vertices(corners.size());
    for (size_t i = 0; i < corners.size(); i++) {
        SetPosition(vertices[i], (corners[i] - corners[0]) * scale);
        if (!std::isfinite(Vec3LengthSquared(Position(vertices[i])))) {
            return false;
        }
    }
    Contour outline(corners.size());
    std::iota(outline.begin(), outline.end(), 0);
    const size_t before = triangles.size();
    if (!TriangulateContours(vertices, {outline}, -normal, triangles)) {
        CloseGaps(corners, before, triangles);
    }
    return true;
}

// Finds the vertex for each corner.
class VertexSplitter {
public:
    explicit VertexSplitter(const PolygonMesh& mesh)
        : sources(mesh.positions.size()),
          maps(mesh.positions.size()),
          normals(mesh.normals.empty() ? 0 : mesh.positions.size()),
          mesh(mesh),
          next(mesh.positions.size(), unused) {
        std::iota(sources.begin(), sources.end(), 0);
    }

    int VertexOf(const PolygonCorner& corner) {
        const Vec2 map = corner.map < 0 ? Vec2() : mesh.maps[corner.map];
        const Vec3 normal = corner.normal < 0 ? Vec3() : mesh.normals[corner.normal];
        const int first = corner.position;
        if (next[first] == unused) {
            next[first] = last;
            maps[first] = map;
            if (!normals.empty()) {
                normals[first] = normal;
            }
            return first;
        }
        for (int vertex = first, steps = 0; vertex != last && steps < longestSearch;
             vertex = next[vertex], steps++) {
            const Vec2 difference = maps[vertex] - map;
            if (Vec2Dot(difference, difference) <= sameMapDistanceSquared &&
                (normals.empty() ||
                 Vec3LengthSquared(normals[vertex] - normal) <= sameNormalDistanceSquared)) {
                return vertex;
            }
        }
        const int vertex = static_cast<int>(sources.size()), behind = next[first];
        sources.push_back(first);
        maps.push_back(map);
        if (!normals.empty()) {
            normals.push_back(normal);
        }
        next.push_back(behind);
        return next[first] = vertex;
    }

    std::vector<int> sources;
    std::vector<Vec2> maps;
    std::vector<Vec3> normals; // (0, 0, 0): none; empty if the mesh has none at all

private:
    static constexpr int unused = -2, last = -1;
    const PolygonMesh& mesh;
    std::vector<int> next; // the vertices of one position form a chain
};

bool IsSound(const PolygonMesh& mesh) {
    size_t cornerCount = 0;
    for (const MeshPolygon& polygon : mesh.polygons) {
        if (polygon.cornerCount < 0) {
            return false;
        }
        cornerCount += polygon.cornerCount;
    }
    return cornerCount <= mesh.corners.size() &&
           std::all_of(mesh.corners.begin(), mesh.corners.end(), [&](const PolygonCorner& corner) {
               return static_cast<size_t>(corner.position) < mesh.positions.size() &&
                      (corner.map < 0 || static_cast<size_t>(corner.map) < mesh.maps.size()) &&
                      (corner.normal < 0 ||
                       static_cast<size_t>(corner.normal) < mesh.normals.size());
           });
}

// Calls visit with the number and the corners of each polygon of a sound mesh.
template <class Visit>
void ForEachPolygon(PolygonMesh& mesh, const Visit& visit) {
    std::span<PolygonCorner> corners = mesh.corners;
    for (size_t i = 0; i < mesh.polygons.size(); i++) {
        visit(i, corners.first(mesh.polygons[i].cornerCount));
        corners = corners.subspan(mesh.polygons[i].cornerCount);
    }
}

Vec3 AreaVectorOf(const PolygonMesh& mesh, std::span<const PolygonCorner> polygon) {
    return AreaVector(polygon, [&](const PolygonCorner& corner) -> const Vec3& {
        return mesh.positions[corner.position];
    });
}

} // namespace

void SmoothByGroups(PolygonMesh& mesh, std::span<const uint32_t> groups) {
    assert(groups.size() == mesh.polygons.size());
    if (!IsSound(mesh)) {
        return; // BuildPolygonObject refuses it
    }
    struct Surface {
        uint32_t groups;
        Vec3 sum;
    };
    std::vector<std::vector<Surface>> surfaces(mesh.positions.size()); // that meet at each position
    std::vector<Vec3> normals;
    ForEachPolygon(mesh, [&](size_t polygon, std::span<PolygonCorner> corners) {
        Vec3Normalize(normals.emplace_back(AreaVectorOf(mesh, corners)));
        for (const PolygonCorner& corner : corners) {
            std::vector<Surface>& here = surfaces[corner.position];
            const auto found = std::ranges::find(here, groups[polygon], &Surface::groups);
            if (found != here.end()) {
                found->sum += normals[polygon];
            } else if (groups[polygon] != 0 && here.size() < longestSearch) {
                here.push_back({groups[polygon], normals[polygon]});
            }
        }
    });
    mesh.normals.clear();
    ForEachPolygon(mesh, [&](size_t polygon, std::span<PolygonCorner> corners) {
        for (PolygonCorner& corner : corners) {
            Vec3 sum;
            for (const Surface& surface : surfaces[corner.position]) {
                sum += (surface.groups & groups[polygon]) != 0 ? surface.sum : Vec3();
            }
            Vec3 normal = sum == Vec3() ? normals[polygon] : sum;
            Vec3Normalize(normal);
            corner.normal = static_cast<int>(mesh.normals.size());
            mesh.normals.push_back(normal);
        }
    });
}

void SmoothUpToAngle(PolygonMesh& mesh, std::span<const uint32_t> isSmooth, float radians,
                     const std::set<PolygonEdge>& hardEdges) {
    assert(isSmooth.size() == mesh.polygons.size());
    if (!IsSound(mesh)) {
        return; // BuildPolygonObject refuses it
    }
    struct Side {
        PolygonEdge edge;
        std::array<int, 2> corners; // at the edge's positions
        size_t polygon;
    };
    std::vector<Side> sides;
    std::vector<Vec3> normals;
    ForEachPolygon(mesh, [&](size_t polygon, std::span<const PolygonCorner> corners) {
        Vec3Normalize(normals.emplace_back(AreaVectorOf(mesh, corners)));
        const int first = static_cast<int>(corners.data() - mesh.corners.data());
        const int count = static_cast<int>(corners.size());
        for (int i = 0; i < count && isSmooth[polygon] != 0; i++) {
            const int next = (i + 1) % count;
            const bool turned = corners[next].position < corners[i].position;
            const auto [low, high] = turned ? std::pair(next, i) : std::pair(i, next);
            sides.push_back({{corners[low].position, corners[high].position},
                             {first + low, first + high},
                             polygon});
        }
    });
    std::ranges::stable_sort(sides, {}, &Side::edge);

    JoinedItems surfaces(mesh.corners.size());
    const float leastCosine = std::cos(radians);
    for (auto side = sides.begin(); side != sides.end();) {
        const auto last = std::find_if(side, sides.end(),
                                       [&](const Side& other) { return other.edge != side->edge; });
        if (last - side == 2 && !hardEdges.contains(side->edge) &&
            Vec3Dot(normals[side[0].polygon], normals[side[1].polygon]) >= leastCosine) {
            surfaces.Join(side[0].corners[0], side[1].corners[0]);
            surfaces.Join(side[0].corners[1], side[1].corners[1]);
        }
        side = last;
    }

    mesh.normals.assign(mesh.corners.size(), Vec3());
    ForEachPolygon(mesh, [&](size_t polygon, std::span<PolygonCorner> corners) {
        for (PolygonCorner& corner : corners) {
            corner.normal = surfaces.FirstOf(static_cast<int>(&corner - mesh.corners.data()));
            mesh.normals[corner.normal] += normals[polygon];
        }
    });
    std::ranges::for_each(mesh.normals, Vec3Normalize);
}

void TurnMirroredPolygons(PolygonMesh& mesh) {
    if (mesh.normals.empty() || !IsSound(mesh)) {
        return;
    }
    int64_t inFront = 0, behind = 0;
    ForEachPolygon(mesh, [&](size_t, std::span<const PolygonCorner> corners) {
        const Vec3 outside = AreaVectorOf(mesh, corners);
        for (const PolygonCorner& corner : corners) {
            const float side =
                corner.normal < 0 ? 0 : Vec3Dot(mesh.normals[corner.normal], outside);
            inFront += side > 0;
            behind += side < 0;
        }
    });
    if (behind > inFront) {
        ForEachPolygon(
            mesh, [](size_t, std::span<PolygonCorner> corners) { std::ranges::reverse(corners); });
    }
}

void TriangulateModelPolygon(std::span<const Vec3> corners, std::vector<Triangle>& triangles) {
    const int count = static_cast<int>(corners.size());
    const Vec3 normal = AreaVector(corners);
    if (count <= 3 || FanFits(corners, 0, normal)) {
        AddFan(count, 0, triangles);
    } else if (count == 4) {
        AddFan(count, 1, triangles);
    } else if (!AddHollowPolygon(corners, normal, triangles)) {
        AddFan(count, 0, triangles);
    }
}

std::optional<PolygonObject> BuildPolygonObject(const PolygonMesh& mesh) {
    if (!IsSound(mesh)) {
        return std::nullopt;
    }
    PolygonObject built;
    std::vector<ObjectFace>& faces = built.object.faces;
    size_t faceCount = 0;
    for (const MeshPolygon& polygon : mesh.polygons) {
        faceCount += std::max(polygon.cornerCount - 2, 0);
    }
    faces.reserve(faceCount);

    VertexSplitter splitter(mesh);
    std::vector<Vec3> outline;
    std::vector<Triangle> triangles;
    const PolygonCorner* corners = mesh.corners.data();
    for (const MeshPolygon& polygon : mesh.polygons) {
        const auto addFace = [&](const Triangle& triangle) {
            ObjectFace& face = faces.emplace_back();
            face.n0 = splitter.VertexOf(corners[triangle[0]]);
            face.n2 = splitter.VertexOf(corners[triangle[1]]);
            face.n1 = splitter.VertexOf(corners[triangle[2]]);
            face.nt = static_cast<int16_t>(polygon.material);
        };
        if (polygon.cornerCount == 3) {
            addFace({0, 1, 2});
        } else {
            outline.clear();
            triangles.clear();
            for (int i = 0; i < polygon.cornerCount; i++) {
                outline.push_back(mesh.positions[corners[i].position]);
            }
            TriangulateModelPolygon(outline, triangles);
            std::for_each(triangles.begin(), triangles.end(), addFace);
        }
        corners += polygon.cornerCount;
    }

    built.sources = std::move(splitter.sources);
    built.object.vertices.reserve(built.sources.size());
    for (size_t i = 0; i < built.sources.size(); i++) {
        ObjectVertex& vertex = built.object.vertices.emplace_back();
        SetPosition(vertex, mesh.positions[built.sources[i]]);
        vertex.u = splitter.maps[i].x;
        vertex.v = splitter.maps[i].y;
        vertex.normal = splitter.normals.empty() ? Vec3() : splitter.normals[i];
    }
    ComputeMissingNormals(built.object);
    return built;
}

void HardenEdgesWithoutNormals(Object3D& object) {
    constexpr int unused = -2, last = -1;
    std::vector<ObjectVertex>& vertices = object.vertices;
    std::vector<Vec3> normals(vertices.size());
    std::vector<int> next(vertices.size(), unused); // the vertices of one corner form a chain
    const auto hasNormal = [&](int vertex) { return vertices[vertex].normal != Vec3(); };
    const auto vertexWith = [&](const Vec3& normal, int first) {
        if (next[first] == unused) {
            next[first] = last;
            normals[first] = normal;
            return first;
        }
        for (int vertex = first, steps = 0; vertex != last && steps < longestSearch;
             vertex = next[vertex], steps++) {
            if (Vec3LengthSquared(normals[vertex] - normal) <= sameNormalDistanceSquared) {
                return vertex;
            }
        }
        const int vertex = VertexCount(object), behind = next[first];
        vertices.push_back(ObjectVertex(vertices[first]));
        normals.push_back(normal);
        next.push_back(behind);
        return next[first] = vertex;
    };
    for (ObjectFace& face : object.faces) {
        if (hasNormal(face.n0) || hasNormal(face.n1) || hasNormal(face.n2)) {
            continue;
        }
        const auto [a, b, c] = FaceCorners(object, face);
        Vec3 normal = Cross(c - a, b - a);
        if (normal == Vec3()) {
            continue;
        }
        Vec3Normalize(normal);
        for (int* corner : {&face.n0, &face.n1, &face.n2}) {
            *corner = vertexWith(normal, *corner);
        }
    }
}

void ComputeMissingNormals(Object3D& object) {
    std::vector<Vec3> given;
    for (const ObjectVertex& vertex : object.vertices) {
        given.push_back(vertex.normal);
    }
    ComputeVertexNormals(object);
    for (size_t i = 0; i < given.size(); i++) {
        Vec3& normal = object.vertices[i].normal;
        normal = Vec3Dot(given[i], normal) > 0 ? given[i] : normal;
    }
}
