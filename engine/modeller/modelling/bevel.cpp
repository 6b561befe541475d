#include "engine/modeller/modelling/bevel.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <limits>
#include <numeric>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/edge_lists.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/weld.h"

namespace {

// A copy in flat regions that share no vertices. The faces' tags number them from 1, and their
// corners keep the map.
std::unique_ptr<Object3D> SplitIntoRegions(const Object3D& source) {
    auto copy = DuplicateObject3D(source);
    CopyVertexMapsToFaces(*copy);
    for (ObjectVertex& vertex : copy->vertices) {
        vertex.u = vertex.v = 0; // seams of the map are no edges
        vertex.tag = vertex.keyFlag = 0;
        vertex.group = 0;
    }
    TagObjectFaces(*copy, tagFaces | 0);
    return SplitCoplanarRegions(*WeldVertices(*copy, TINY_EPSILON));
}

struct OutlineEdge {
    int a, b;
    int face;
};

std::vector<OutlineEdge> FindOutlines(const Object3D& regions) {
    const std::vector<FaceNeighbours> neighbours = FindNeighbourFaces(regions);
    std::vector<OutlineEdge> outlines;
    for (size_t i = 0; i < neighbours.size(); i++) {
        for (int edge = 0; edge < 3; edge++) {
            if (neighbours[i][edge] < 0) {
                const ObjectFace& face = regions.faces[i];
                outlines.push_back(
                    {Corner(face, edge), Corner(face, (edge + 1) % 3), static_cast<int>(i)});
            }
        }
    }
    return outlines;
}

// Edges of two outlines that lie on one another: from a to b, and back from c to d.
struct Strip {
    int a, b, c, d;
    int face; // at the first edge
};

// Joins each free edge to the last free one that runs back between the same places, or to one that
// is joined already where an odd number meet.
void JoinOutlines(const std::vector<OutlineEdge>& outlines, const std::vector<int>& places,
                  std::vector<char>& isJoined, std::vector<Strip>& strips) {
    const auto keyOf = [&](int from, int to) {
        return static_cast<uint64_t>(places[from]) << 32 | static_cast<uint32_t>(places[to]);
    };
    std::unordered_map<uint64_t, std::vector<int>> edgesBetween;
    for (size_t i = 0; i < outlines.size(); i++) {
        if (!isJoined[i] && places[outlines[i].a] != places[outlines[i].b]) {
            edgesBetween[keyOf(outlines[i].a, outlines[i].b)].push_back(static_cast<int>(i));
        }
    }
    for (size_t i = 0; i < outlines.size(); i++) {
        const auto [a, b, face] = outlines[i];
        const auto partners = edgesBetween.find(keyOf(b, a));
        if (isJoined[i] || places[a] == places[b] || partners == edgesBetween.end()) {
            continue;
        }
        std::vector<int>& candidates = partners->second;
        while (candidates.size() > 1 && isJoined[candidates.back()]) {
            candidates.pop_back();
        }
        const int partner = candidates.back();
        isJoined[i] = isJoined[partner] = 1;
        strips.push_back({a, b, outlines[partner].a, outlines[partner].b, face});
    }
}

std::vector<Strip> FindStrips(const Object3D& regions, const std::vector<OutlineEdge>& outlines) {
    std::vector<Strip> strips;
    std::vector<char> isJoined(outlines.size());
    // Edges at the same place come first: a thin plate has others close by.
    WeldRules rules;
    for (const float distanceSquared : {TINY_EPSILON * TINY_EPSILON, TINY_EPSILON}) {
        rules.distanceSquared = distanceSquared;
        JoinOutlines(outlines, FindWeldTargets(regions, rules), isJoined, strips);
    }
    return strips;
}

// The vertices of the regions that stand around each corner, one after the other. Where they close,
// the first stands at the end too.
std::vector<std::vector<int>> FindCorners(const std::vector<Strip>& strips) {
    EdgeToggleList ends;
    EdgeToggleListInit(ends, static_cast<int>(strips.size()) * 2);
    for (const Strip& strip : strips) {
        EdgeToggleListPush(ends, strip.b, strip.c);
        EdgeToggleListPush(ends, strip.d, strip.a);
    }
    std::vector<std::vector<int>> corners;
    for (size_t i = 0; i < ends.entries.size(); i++) {
        std::vector<int> corner = {ends.entries[i].a};
        int next = static_cast<int>(i);
        do {
            ends.entries[next].flag = 1;
            corner.push_back(ends.entries[next].b);
            next = EdgeToggleListFindOpen(ends, corner.back());
        } while (next >= 0 && corner.back() != corner.front());
        corners.push_back(std::move(corner));
    }
    return corners;
}

// The number of each vertex's region.
std::vector<int> FindRegionsOfVertices(const Object3D& regions) {
    std::vector<int> regionOf(regions.vertices.size());
    for (const ObjectFace& face : regions.faces) {
        regionOf[face.n0] = regionOf[face.n1] = regionOf[face.n2] = face.tag;
    }
    return regionOf;
}

// The ways of the vertices on outlines at a step of 1, in the object's present shape or in that of
// a key.
class OutlineWays {
public:
    OutlineWays(const Object3D& regions, const std::vector<OutlineEdge>& outlines)
        : regions(regions),
          outlines(outlines),
          regionOf(FindRegionsOfVertices(regions)),
          isOnOutline(regions.vertices.size()),
          followEdges(regions.faces.back().tag + 1),
          longestSteps(followEdges.size(), std::numeric_limits<float>::max()) {
        for (const OutlineEdge& edge : outlines) {
            isOnOutline[edge.a] = isOnOutline[edge.b] = 1;
        }
        constexpr float rounding = 1e-3f, straight = 1 - 1e-5f;
        const PackedArray<Vec3> positions = PackPositions(regions);
        const std::vector<Vec3> middles = FindMiddles(positions), inward = FindInward(positions);
        std::vector<Vec3> inwardAt(positions.size()); // from one edge at each vertex
        std::vector<char> haveBays(followEdges.size());
        for (size_t i = 0; i < outlines.size(); i++) {
            const auto [a, b, face] = outlines[i];
            const int region = regions.faces[face].tag;
            const Vec3 toMiddle = middles[region] - positions[a];
            const float distance = Vec3Dot(inward[i], toMiddle);
            longestSteps[region] = std::min(longestSteps[region], distance);
            haveBays[region] |= distance < -rounding * Vec3Length(toMiddle) ? 1 : 0;
            for (const int end : {a, b}) {
                followEdges[region] |= Vec3Dot(inwardAt[end], inward[i]) > straight ? 1 : 0;
                inwardAt[end] = inward[i];
            }
        }
        for (size_t i = 0; i < followEdges.size(); i++) {
            if (haveBays[i] != 0) {
                followEdges[i] = 1;
                longestSteps[i] = std::numeric_limits<float>::max();
            }
        }
    }

    int RegionOf(int vertex) const { return regionOf[vertex]; }
    // Some edge of its outline looks away from the middle, as beside holes and bays, or is divided:
    // its inner vertices are nearer to the middle and would come further in than its ends.
    bool FollowsEdges(int region) const { return followEdges[region] != 0; }
    // With longer ones opposite edges would meet.
    float LongestStep(int region) const { return longestSteps[region]; }

    std::vector<Vec3> Find(std::span<const Vec3> positions) const {
        std::vector<Vec3> ways = FindWaysFromEdges(positions);
        const std::vector<Vec3> middles = FindMiddles(positions);
        for (size_t i = 0; i < positions.size(); i++) {
            const int region = regionOf[i];
            if (isOnOutline[i] && !FollowsEdges(region)) {
                Vec3 outward = positions[i] - middles[region];
                Vec3Normalize(outward);
                ways[i] = -outward;
            }
        }
        return ways;
    }

private:
    // Of the outlines, by the numbers of their regions.
    std::vector<Vec3> FindMiddles(std::span<const Vec3> positions) const {
        std::vector<Vec3> middles(followEdges.size());
        std::vector<float> counts(followEdges.size());
        for (size_t i = 0; i < positions.size(); i++) {
            if (isOnOutline[i]) {
                middles[regionOf[i]] += positions[i];
                counts[regionOf[i]]++;
            }
        }
        for (size_t i = 0; i < middles.size(); i++) {
            middles[i] *= 1 / std::max(counts[i], 1.0f);
        }
        return middles;
    }

    // From each edge of the outlines into its region.
    std::vector<Vec3> FindInward(std::span<const Vec3> positions) const {
        std::vector<Vec3> normals(followEdges.size());
        for (const ObjectFace& face : regions.faces) {
            const Vec3 corner = positions[face.n0];
            normals[face.tag] += Cross(positions[face.n1] - corner, positions[face.n2] - corner);
        }
        std::vector<Vec3> inward;
        for (const auto& [a, b, face] : outlines) {
            Vec3Normalize(inward.emplace_back(
                Cross(normals[regions.faces[face].tag], positions[b] - positions[a])));
        }
        return inward;
    }

    // Each edge moves as far as those of a square do whose corners move by 1.
    std::vector<Vec3> FindWaysFromEdges(std::span<const Vec3> positions) const {
        constexpr float squareRootOf2 = 1.41421356f, opposite = 1e-3f;
        const std::vector<Vec3> inward = FindInward(positions);
        std::vector<Vec3> ways(positions.size());
        for (size_t i = 0; i < outlines.size(); i++) {
            const auto [a, b, face] = outlines[i];
            if (FollowsEdges(regions.faces[face].tag)) {
                ways[a] += inward[i];
                ways[b] += inward[i];
            }
        }
        for (Vec3& way : ways) {
            const float length = Vec3Length(way);
            way = length > opposite ? way * (std::min(squareRootOf2 / length, 1.0f) / length)
                                    : Vec3();
        }
        return ways;
    }

    const Object3D& regions;
    const std::vector<OutlineEdge>& outlines;
    std::vector<int> regionOf;
    std::vector<char> isOnOutline, followEdges;
    std::vector<float> longestSteps;
};

// Whether a face is there at each moment while its corners move. Slivers don't count.
bool OutlastsStep(const std::array<Vec3, 3>& corners, const std::array<Vec3, 3>& ways, float step) {
    constexpr float narrowest = 1e-4f, leastPart = 0.05f;
    const Vec3 a = corners[1] - corners[0], b = corners[2] - corners[0];
    const Vec3 wayOfA = ways[1] - ways[0], wayOfB = ways[2] - ways[0], before = Cross(a, b);
    const float area = Vec3LengthSquared(before);
    const float longest = std::max(Vec3LengthSquared(a), Vec3LengthSquared(b));
    // Corners that go on through the middle make it grow again, turned by half a circle.
    const float linear = Vec3Dot(before, Cross(a, wayOfB) + Cross(wayOfA, b));
    const float square = Vec3Dot(before, Cross(wayOfA, wayOfB));
    const float smallestAt =
        linear < 0 && square > 0 ? std::min(step, -linear / (2 * square)) : step;
    return area <= narrowest * narrowest * longest * longest ||
           area + (linear + square * smallestAt) * smallestAt > leastPart * area;
}

// The size for each region, halved until its shortest edge has at least twice that length. Where
// edges are followed, short ones may grow: there it is halved until all faces outlast it.
std::vector<float> FindSteps(const Object3D& regions, const OutlineWays& outlineWays,
                             std::span<const Vec3> ways, float size) {
    constexpr float smallestPart = 1e-6f;
    std::vector<float> steps(regions.faces.back().tag + 1, size);
    for (const ObjectFace& face : regions.faces) {
        const std::array<Vec3, 3> corners = FaceCorners(regions, face);
        const auto& [p0, p1, p2] = corners;
        float& step = steps[face.tag];
        if (outlineWays.FollowsEdges(face.tag)) {
            while (step > smallestPart * size &&
                   (step > outlineWays.LongestStep(face.tag) ||
                    !OutlastsStep(corners, {ways[face.n0], ways[face.n1], ways[face.n2]}, step))) {
                step *= 0.5f;
            }
            continue;
        }
        const float shortest =
            std::min({Vec3Length(p1 - p0), Vec3Length(p2 - p1), Vec3Length(p0 - p2)});
        while (2 * step > shortest) {
            step *= 0.5f;
        }
    }
    return steps;
}

// Moves the outlines into their regions, in all vertex keys, too.
void ShrinkRegions(Object3D& regions, const std::vector<OutlineEdge>& outlines, float size) {
    const OutlineWays outlineWays(regions, outlines);
    PackedArray<Vec3> positions = PackPositions(regions);
    std::vector<Vec3> ways = outlineWays.Find(positions);
    const std::vector<float> steps = FindSteps(regions, outlineWays, ways, size);
    for (size_t i = 0; i < positions.size(); i++) {
        SetPosition(regions.vertices[i],
                    positions[i] + ways[i] * steps[outlineWays.RegionOf(static_cast<int>(i))]);
    }
    for (VertexKey& key : regions.keys) {
        for (size_t i = 0; i < positions.size(); i++) {
            positions[i] = key.vertices[i].position;
        }
        ways = outlineWays.Find(positions);
        for (size_t i = 0; i < positions.size(); i++) {
            key.vertices[i].position += ways[i] * steps[outlineWays.RegionOf(static_cast<int>(i))];
        }
    }
}

// ---- The map of the new faces

// The map of a face, continued over its plane.
Vec2 MapOnPlaneOf(const Object3D& mesh, const ObjectFace& face, const Vec3& place) {
    const auto [p0, p1, p2] = FaceCorners(mesh, face);
    const Vec3 a = p1 - p0, b = p2 - p0, offset = place - p0;
    const double aa = Vec3Dot(a, a), ab = Vec3Dot(a, b), bb = Vec3Dot(b, b);
    const double determinant = aa * bb - ab * ab;
    // Narrower faces tell nothing about the map across them: the products are rounded to floats.
    constexpr double narrowest = 1e-6;
    if (!(determinant > narrowest * aa * bb)) {
        return face.map[0];
    }
    const double alongA = Vec3Dot(offset, a), alongB = Vec3Dot(offset, b);
    const auto s = static_cast<float>((alongA * bb - alongB * ab) / determinant);
    const auto t = static_cast<float>((alongB * aa - alongA * ab) / determinant);
    return face.map[0] + (face.map[1] - face.map[0]) * s + (face.map[2] - face.map[0]) * t;
}

// Where the strip's far corner comes to lie when the strip is laid flat beside its face.
Vec3 UnfoldedPlace(const Object3D& mesh, const Strip& strip, int nearCorner, int farCorner) {
    const Vec3 start = Position(mesh.vertices[nearCorner]);
    const Vec3 offset = Position(mesh.vertices[farCorner]) - start;
    Vec3 edge = Position(mesh.vertices[strip.b]) - Position(mesh.vertices[strip.a]);
    Vec3Normalize(edge);
    const Vec3 along = edge * Vec3Dot(offset, edge);
    const auto [p0, p1, p2] = FaceCorners(mesh, mesh.faces[strip.face]);
    Vec3 outward = Cross(edge, Cross(p1 - p0, p2 - p0));
    Vec3Normalize(outward);
    return start + along + outward * Vec3Length(offset - along);
}

} // namespace

std::unique_ptr<Object3D> Bevel(const Object3D& source, float size) {
    assert(IsSoundMesh(source));
    const std::unique_ptr<Object3D> regions = SplitIntoRegions(source);
    if (regions->faces.empty() || !std::isfinite(size)) {
        return CopyWholeObject(source);
    }
    const std::vector<OutlineEdge> outlines = FindOutlines(*regions);
    const std::vector<Strip> strips = FindStrips(*regions, outlines);
    ShrinkRegions(*regions, outlines, size);

    auto result = std::make_unique<Object3D>();
    CopyObjectHeader(*result, source);
    std::vector<int> vertices(regions->vertices.size()); // by their numbers in the regions
    std::iota(vertices.begin(), vertices.end(), 0);
    std::vector<int> faceAt(regions->vertices.size()); // one at each vertex
    for (int i = 0; i < FaceCount(*regions); i++) {
        const ObjectFace& face = regions->faces[i];
        ObjectFace& turned = result->faces.emplace_back();
        SetFaceIndices(turned, face.n0, face.n2, face.n1);
        turned.map = {face.map[0], face.map[2], face.map[1]};
        turned.nt = face.nt;
        turned.nt2 = face.nt2;
        turned.ref = face.ref;
        faceAt[face.n0] = faceAt[face.n1] = faceAt[face.n2] = i;
    }
    // New faces have vertices of their own, and show what the face beside them shows.
    std::vector<Vec2> maps(vertices.size());
    const auto addVertex = [&](int vertex, Vec2 map) {
        vertices.push_back(vertex);
        maps.push_back(map);
        return static_cast<int>(vertices.size()) - 1;
    };
    const auto addFace = [&](const ObjectFace& beside, int a, int b, int c) {
        ObjectFace& face = result->faces.emplace_back();
        SetFaceIndices(face, a, b, c);
        face.map = {maps[a], maps[b], maps[c]};
        face.nt = beside.nt;
        face.nt2 = beside.nt2;
        face.ref = beside.ref;
    };
    for (const Strip& strip : strips) {
        const ObjectFace& beside = regions->faces[strip.face];
        const auto add = [&](int nearCorner, int vertex) {
            const Vec3 place = UnfoldedPlace(*regions, strip, nearCorner, vertex);
            return addVertex(vertex, MapOnPlaneOf(*regions, beside, place));
        };
        const int a = add(strip.a, strip.a), b = add(strip.b, strip.b), c = add(strip.b, strip.c),
                  d = add(strip.a, strip.d);
        addFace(beside, a, b, c);
        addFace(beside, a, c, d);
    }
    for (const std::vector<int>& corner : FindCorners(strips)) {
        const ObjectFace& beside = regions->faces[faceAt[corner[0]]];
        const auto add = [&](int vertex) {
            const Vec3 place = Position(regions->vertices[vertex]);
            return addVertex(vertex, MapOnPlaneOf(*regions, beside, place));
        };
        for (size_t i = 2; corner.size() > 3 && i < corner.size(); i++) {
            const int a = add(corner[0]), b = add(corner[i - 1]), c = add(corner[i]);
            addFace(beside, a, c, b);
        }
    }
    CopyVertices(*result, *regions, vertices);
    ShareVerticesByFaceMaps(*result);
    ComputeVertexNormals(*result);
    assert(IsSoundMesh(*result));
    return result;
}
