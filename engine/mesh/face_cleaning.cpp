#include "engine/mesh/face_cleaning.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <limits>
#include <numbers>
#include <numeric>
#include <optional>
#include <unordered_map>
#include <utility>

#include "engine/mesh/contours.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/shared_outlines.h"
#include "engine/mesh/triangulate_polygon.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"

namespace {

struct OutlineEdge {
    int from, to;
    bool used = false;
};

// The edges of a region that border on no other face of it, in the direction of their faces, by
// their first vertex.
class Outline {
public:
    Outline(std::span<const ObjectVertex> vertices, const Vec3& normal)
        : vertices(vertices), normal(normal) {}

    void Add(int from, int to) { edges.push_back({from, to}); }

    // Chains the edges. No value: a chain doesn't close.
    std::optional<ContourList> Follow() {
        std::stable_sort(
            edges.begin(), edges.end(),
            [](const OutlineEdge& a, const OutlineEdge& b) { return a.from < b.from; });
        ContourList contours;
        for (OutlineEdge& first : edges) {
            if (first.used) {
                continue;
            }
            Contour& contour = contours.emplace_back(1, first.from);
            OutlineEdge* edge = FindNext(first);
            while (edge != nullptr && edge != &first) {
                edge->used = true;
                contour.push_back(edge->from);
                edge = FindNext(*edge);
            }
            if (edge == nullptr) {
                return {};
            }
            first.used = true;
        }
        return contours;
    }

private:
    // Where several edges go on, the one that borders the same part of the region: the inside lies
    // to the right, so it comes first when the way back turns counter-clockwise.
    OutlineEdge* FindNext(const OutlineEdge& edge) {
        OutlineEdge* best = nullptr;
        double smallestAngle = std::numeric_limits<double>::max();
        auto next = std::lower_bound(
            edges.begin(), edges.end(), edge.to,
            [](const OutlineEdge& candidate, int vertex) { return candidate.from < vertex; });
        for (; next != edges.end() && next->from == edge.to; ++next) {
            if (next->used) {
                continue;
            }
            const Vec3 corner = Position(vertices[edge.to]);
            const Vec3 back = Position(vertices[edge.from]) - corner;
            const Vec3 ahead = Position(vertices[next->to]) - corner;
            double angle = std::atan2(Vec3Dot(normal, Cross(back, ahead)), Vec3Dot(back, ahead));
            if (angle <= 0) {
                angle += 2 * std::numbers::pi;
            }
            if (angle < smallestAngle) {
                smallestAngle = angle;
                best = &*next;
            }
        }
        return best;
    }

    std::span<const ObjectVertex> vertices;
    Vec3 normal;
    std::vector<OutlineEdge> edges;
};

// Whether one face could stand for both.
bool LookAlike(const ObjectFace& a, const ObjectFace& b) {
    return a.nt == b.nt && a.nt2 == b.nt2 && a.ref == b.ref;
}

// The weights of bones add up to 1. Vertices without bones have a colour there, whose fourth part
// alone is 1 as a rule.
bool FollowsBones(const ObjectVertex& vertex) {
    constexpr float rounding = 1e-3f;
    const auto& weights = vertex.weights;
    return weights[3] < 1 &&
           std::fabs(std::accumulate(weights.begin(), weights.end(), -1.0f)) < rounding;
}

bool FollowSameBones(const ObjectVertex& a, const ObjectVertex& b) {
    bool areAlike = a.weights == b.weights;
    for (size_t i = 0; i < a.bones.size(); i++) {
        areAlike = areAlike && (a.bones[i] == b.bones[i] || a.weights[i] == 0);
    }
    return areAlike || (!FollowsBones(a) && !FollowsBones(b));
}

// Whether other points of a face's plane move with it from its present shape to that of a key, so
// that what is straight or flat stays so.
class MotionToKey {
public:
    MotionToKey(const Object3D& object, const VertexKey& key, const ObjectFace& face)
        : object(object), key(key), face(face) {
        const auto [p0, p1, p2] = FaceCorners(object, face);
        side1 = p1 - p0;
        side2 = p2 - p0;
        determinant = Vec3Dot(side1, side1) * Vec3Dot(side2, side2) -
                      Vec3Dot(side1, side2) * Vec3Dot(side1, side2);
    }

    bool Takes(int vertex) const {
        constexpr float tolerance = 0.002f; // of the way from the face
        const Vec3 way = Position(object.vertices[vertex]) - Position(object.vertices[face.n0]);
        const Vec3 start = At(face.n0), moved = At(vertex) - start;
        const float along1 = Vec3Dot(way, side1), along2 = Vec3Dot(way, side2);
        const float part1 =
            (along1 * Vec3Dot(side2, side2) - along2 * Vec3Dot(side1, side2)) / determinant;
        const float part2 =
            (along2 * Vec3Dot(side1, side1) - along1 * Vec3Dot(side1, side2)) / determinant;
        const Vec3 expected = (At(face.n1) - start) * part1 + (At(face.n2) - start) * part2;
        return Vec3Length(moved - expected) <= tolerance * (Vec3Length(way) + Vec3Length(moved));
    }

private:
    const Vec3& At(int vertex) const { return key.vertices[vertex].position; }

    const Object3D& object;
    const VertexKey& key;
    const ObjectFace& face;
    Vec3 side1, side2;
    float determinant = 0;
};

bool HasAreaInKey(const Object3D& object, const ObjectFace& face) {
    constexpr float narrowest = 1e-3f;
    return std::ranges::any_of(object.keys, [&](const VertexKey& key) {
        const Vec3 start = key.vertices[face.n0].position;
        const Vec3 side1 = key.vertices[face.n1].position - start;
        const Vec3 side2 = key.vertices[face.n2].position - start;
        return Vec3Length(Cross(side1, side2)) >
               narrowest * (Vec3LengthSquared(side1) + Vec3LengthSquared(side2));
    });
}

// A seam that it closes would open when the bones move.
bool IsBentByBones(const Object3D& object, const ObjectFace& face) {
    const ObjectVertex& first = object.vertices[face.n0];
    return face.n0 != face.n1 && face.n1 != face.n2 && face.n2 != face.n0 &&
           !(FollowSameBones(first, object.vertices[face.n1]) &&
             FollowSameBones(first, object.vertices[face.n2]));
}

struct RegionRules {
    float minimumDot = 0;     // between the normals of a region's first face and the others
    bool keepsArea = false;   // also of narrow faces and of tiny holes
    bool keepsBorder = false; // all points on open edges stay
    // Regions keep the points that others need, so that closed meshes stay closed.
    bool sharesOutlines = true;
};

// Of each face the edges where the surface ends. Hard edges and seams of the map have a face on
// either side, though their vertices aren't shared.
using OpenEdges = std::vector<std::array<bool, 3>>;

OpenEdges FindOpenEdges(const Object3D& source) {
    const std::vector<int> places = FindVertexPlaces(source);
    std::vector<std::array<int, 3>> corners;
    for (const ObjectFace& face : source.faces) {
        corners.push_back({places[face.n0], places[face.n1], places[face.n2]});
    }
    OpenEdges isOpen(source.faces.size());
    for (const SharedEdge& edge : FindSharedEdges(corners, VertexCount(source))) {
        isOpen[edge.face][edge.edge] = edge.otherFace < 0;
    }
    return isOpen;
}

class RegionBuilder {
public:
    RegionBuilder(const Object3D& source, const RegionRules& rules)
        : source(source),
          rules(rules),
          neighbours(FindNeighbourFaces(source)),
          openEdges(rules.keepsBorder ? FindOpenEdges(source) : OpenEdges()),
          regionOf(source.faces.size(), -1),
          newNumbers(source.vertices.size(), -1) {}

    // Finds the regions of these faces, which the test takes, in the order of their first ones.
    template <typename Test>
    void Collect(std::span<const int> faces, int tag, Test takes) {
        for (const int face : faces) {
            if (regionOf[face] < 0 && Vec3LengthSquared(source.faces[face].normal) > 0.25f) {
                CollectRegion(face, tag, takes);
            }
        }
        // Those that are too narrow to have a normal, and that no region swallowed.
        for (const int face : faces) {
            if (regionOf[face] >= 0) {
                continue;
            }
            if (rules.keepsArea || (rules.keepsBorder && HasOpenEdge(face)) ||
                HasAreaInKey(source, source.faces[face]) ||
                IsBentByBones(source, source.faces[face])) {
                BeginRegion(face, tag);
            } else {
                narrowFaces.push_back({face, tag});
            }
        }
    }

    std::unique_ptr<Object3D> Rebuild() {
        if (regions.size() < members.size() || !narrowFaces.empty()) {
            SharedOutlines outlines(source, neighbours);
            KeepNarrowLinks(outlines);
            TriangulateRegions(outlines);
        }
        for (int region = 0; region < RegionCount(); region++) {
            AddRegion(regions[region], MembersOf(region));
        }
        auto result = std::make_unique<Object3D>();
        CopyObjectHeader(*result, source);
        CopyVertices(*result, source, takenVertices);
        for (ObjectVertex& vertex : result->vertices) {
            vertex.tag = 0;
            vertex.group = 0;
        }
        result->faces = std::move(faces);
        CopyVertexMapsToFaces(*result);
        ComputeVertexNormals(*result);
        return result;
    }

private:
    struct Region {
        int firstMember; // the others follow, up to those of the next region
        int tag;
        int side = -1; // in `sides`; -1: it keeps its faces
    };
    // A region of several faces.
    struct Side {
        int region;
        ContourList contours, simplified;
        std::vector<std::array<int, 3>> triangles;
    };

    bool HasOpenEdge(int face) const { return std::ranges::count(openEdges[face], true) > 0; }

    int RegionCount() const { return static_cast<int>(regions.size()); }

    // The first is the one that the others were compared with.
    std::span<const int> MembersOf(int region) const {
        const size_t end =
            region + 1 < RegionCount() ? regions[region + 1].firstMember : members.size();
        return std::span(members).subspan(regions[region].firstMember,
                                          end - regions[region].firstMember);
    }

    void BeginRegion(int face, int tag) {
        regionOf[face] = RegionCount();
        regions.push_back({static_cast<int>(members.size()), tag});
        members.push_back(face);
    }

    template <typename Test>
    void CollectRegion(int first, int tag, Test takes) {
        BeginRegion(first, tag);
        motions.clear();
        for (size_t i = regions.back().firstMember; i < members.size(); i++) {
            for (const int next : neighbours[members[i]]) {
                if (next < 0 || regionOf[next] >= 0 || !takes(source.faces[next])) {
                    continue;
                }
                const Vec3& normal = source.faces[next].normal;
                if (((Vec3Dot(normal, source.faces[first].normal) > rules.minimumDot &&
                      LookAlike(source.faces[next], source.faces[first])) ||
                     Vec3LengthSquared(normal) < 0.01f) &&
                    MovesWith(source.faces[first], source.faces[next])) {
                    regionOf[next] = regionOf[first];
                    members.push_back(next);
                }
            }
        }
    }

    // With bones and in all keys, whose motions are those of the first face.
    bool MovesWith(const ObjectFace& first, const ObjectFace& next) {
        if (motions.empty()) { // most faces have no neighbour in their plane
            for (const VertexKey& key : source.keys) {
                motions.emplace_back(source, key, first);
            }
        }
        const ObjectVertex& start = source.vertices[first.n0];
        const auto followsStart = [&](int vertex) {
            return FollowSameBones(source.vertices[vertex], start);
        };
        const std::array<int, 3> corners = {next.n0, next.n1, next.n2};
        return followsStart(first.n1) && followsStart(first.n2) &&
               std::ranges::all_of(corners, followsStart) &&
               std::ranges::all_of(motions, [&](const MotionToKey& motion) {
                   return std::ranges::all_of(corners,
                                              [&](int vertex) { return motion.Takes(vertex); });
               });
    }

    // Whether the edge's neighbour belongs to the region too, and the two see each other.
    bool IsInnerEdge(int face, int edge) const {
        const int other = neighbours[face][edge];
        if (other < 0 || regionOf[other] != regionOf[face]) {
            return false;
        }
        const int from = Corner(source.faces[face], edge);
        const int to = Corner(source.faces[face], (edge + 1) % 3);
        for (int otherEdge = 0; otherEdge < 3; otherEdge++) {
            if (neighbours[other][otherEdge] == face &&
                Corner(source.faces[other], otherEdge) == to &&
                Corner(source.faces[other], (otherEdge + 1) % 3) == from) {
                return true;
            }
        }
        return false;
    }

    // Narrow faces that stand between others, from which seams of the map part them.
    void KeepNarrowLinks(const SharedOutlines& outlines) {
        const auto edgeOf = [&](int face, int from, int to) {
            const uint64_t start = outlines.PlaceOf(Corner(source.faces[face], from));
            return start << 32 |
                   static_cast<uint32_t>(outlines.PlaceOf(Corner(source.faces[face], to)));
        };
        std::erase_if(narrowFaces, [&](const auto& narrow) {
            const ObjectFace& face = source.faces[narrow.first];
            const int a = outlines.PlaceOf(face.n0), b = outlines.PlaceOf(face.n1),
                      c = outlines.PlaceOf(face.n2);
            return a == b || b == c || c == a;
        });
        std::unordered_map<uint64_t, bool> isShared; // by the edges as others run through them
        for (const auto& [face, tag] : narrowFaces) {
            for (int edge = 0; edge < 3; edge++) {
                isShared[edgeOf(face, (edge + 1) % 3, edge)] |= neighbours[face][edge] >= 0;
            }
        }
        for (int face = 0; face < FaceCount(source) && !narrowFaces.empty(); face++) {
            for (int edge = 0; edge < 3; edge++) {
                if (neighbours[face][edge] < 0) {
                    const auto found = isShared.find(edgeOf(face, edge, (edge + 1) % 3));
                    if (found != isShared.end()) {
                        found->second = true;
                    }
                }
            }
        }
        for (const auto& [face, tag] : narrowFaces) {
            int sharedEdges = 0;
            for (int edge = 0; edge < 3; edge++) {
                sharedEdges += isShared[edgeOf(face, (edge + 1) % 3, edge)] ? 1 : 0;
            }
            if (sharedEdges > 1) {
                BeginRegion(face, tag);
            }
        }
    }

    void TriangulateRegions(SharedOutlines& outlines) {
        for (int region = 0; region < RegionCount(); region++) {
            if (MembersOf(region).size() > 1) {
                AddOutline(region, outlines);
            }
        }
        if (rules.sharesOutlines) {
            AddSingleFaces(outlines);
            outlines.Simplify(simplify);
        }

        // Where a region keeps its faces, those around it have to take up its points again.
        for (bool isComplete = false; !isComplete;) {
            isComplete = true;
            for (Side& side : sides) {
                if (regions[side.region].side >= 0 && !Triangulate(side, outlines)) {
                    regions[side.region].side = -1;
                    isComplete = !outlines.Restore(CornersOf(side.region)) && isComplete;
                }
            }
        }
    }

    void AddOutline(int region, SharedOutlines& outlines) {
        const std::span<const int> ownFaces = MembersOf(region);
        Outline outline(source.vertices, source.faces[ownFaces[0]].normal);
        for (const int face : ownFaces) {
            for (int edge = 0; edge < 3; edge++) {
                if (IsInnerEdge(face, edge)) {
                    continue;
                }
                const int from = Corner(source.faces[face], edge);
                const int to = Corner(source.faces[face], (edge + 1) % 3);
                outlines.Add(from, to);
                if (rules.keepsBorder && openEdges[face][edge]) {
                    outlines.Keep(from);
                    outlines.Keep(to);
                }
                outline.Add(from, to);
            }
        }
        if (std::optional<ContourList> contours = outline.Follow()) {
            regions[region].side = static_cast<int>(sides.size());
            sides.push_back({region, std::move(*contours), {}, {}});
        } else {
            for (const int face : ownFaces) {
                for (int corner = 0; corner < 3; corner++) {
                    outlines.Keep(Corner(source.faces[face], corner));
                }
            }
        }
    }

    // Where they touch the larger regions. They keep their corners, also the tips of narrow ones.
    void AddSingleFaces(SharedOutlines& outlines) const {
        std::vector<std::pair<int, int>> edges;
        for (int region = 0; region < RegionCount(); region++) {
            const std::span<const int> ownFaces = MembersOf(region);
            const ObjectFace& face = source.faces[ownFaces[0]];
            for (int edge = 0; edge < 3 && ownFaces.size() == 1; edge++) {
                const int from = Corner(face, edge), to = Corner(face, (edge + 1) % 3);
                if (outlines.Has(from) || outlines.Has(to)) {
                    edges.emplace_back(from, to);
                }
            }
        }
        for (const auto& [from, to] : edges) {
            outlines.Add(from, to);
            outlines.Keep(from);
            outlines.Keep(to);
        }
    }

    // Also those within the region: where several layers lie in its plane, others may need them.
    std::vector<int> CornersOf(int region) const {
        std::vector<int> corners;
        for (const int number : MembersOf(region)) {
            const ObjectFace& face = source.faces[number];
            corners.insert(corners.end(), {face.n0, face.n1, face.n2});
        }
        return corners;
    }

    // Once more only if its outline has changed.
    bool Triangulate(Side& side, const SharedOutlines& outlines) {
        ContourList contours;
        for (const Contour& contour : side.contours) {
            contours.push_back(outlines.Simplified(contour));
            if (!rules.sharesOutlines) {
                simplify(contours.back(), source.vertices, {});
            }
        }
        if (contours == side.simplified) {
            return true;
        }
        side.simplified = std::move(contours);
        side.triangles.clear();
        const int first = MembersOf(side.region)[0];
        return TriangulateContours(source.vertices, side.simplified, source.faces[first].normal,
                                   side.triangles) &&
               !side.triangles.empty() && (!rules.sharesOutlines || TrianglesFillOutline(side)) &&
               (!rules.keepsArea || TrianglesCoverRegion(side));
    }

    static bool TrianglesFillOutline(const Side& side) {
        int points = 0, outlinesWithArea = 0;
        for (const Contour& contour : side.simplified) {
            if (contour.size() > 2) {
                points += static_cast<int>(contour.size());
                outlinesWithArea++;
            }
        }
        return static_cast<int>(side.triangles.size()) == points + 2 * outlinesWithArea - 4 &&
               TrianglesKeepOutline(side);
    }

    // Outlines that run back over themselves, or over others, can't be filled up to all their
    // edges.
    static bool TrianglesKeepOutline(const Side& side) {
        std::vector<std::array<int, 3>> edges; // ends in order, and 1 or -1 for the direction
        const auto add = [&](int from, int to, int sign) {
            edges.push_back({std::min(from, to), std::max(from, to), from < to ? sign : -sign});
        };
        for (const Contour& contour : side.simplified) {
            for (size_t i = 0; i < contour.size(); i++) {
                add(contour[i], contour[(i + 1) % contour.size()], 1);
            }
        }
        for (const auto& [a, b, c] : side.triangles) {
            add(a, b, -1);
            add(b, c, -1);
            add(c, a, -1);
        }
        std::ranges::sort(edges);
        for (size_t i = 0; i < edges.size();) {
            int sum = 0;
            const auto [from, to, sign] = edges[i];
            for (; i < edges.size() && edges[i][0] == from && edges[i][1] == to; i++) {
                sum += edges[i][2];
            }
            if (sum != 0 && from != to) {
                return false;
            }
        }
        return true;
    }

    double AreaOf(int a, int b, int c) const {
        const Vec3 corner = Position(source.vertices[a]);
        return Vec3Length(Cross(Position(source.vertices[b]) - corner,
                                Position(source.vertices[c]) - corner)) /
               2;
    }

    bool TrianglesCoverRegion(const Side& side) const {
        double before = 0, after = 0;
        for (const int number : MembersOf(side.region)) {
            const ObjectFace& face = source.faces[number];
            before += AreaOf(face.n0, face.n1, face.n2);
        }
        for (const auto& [a, b, c] : side.triangles) {
            after += AreaOf(a, b, c);
        }
        return std::fabs(after - before) <= 1e-5 * before;
    }

    void AddRegion(const Region& region, std::span<const int> ownFaces) {
        ObjectFace kind = source.faces[ownFaces[0]];
        kind.tag = region.tag;
        if (region.side >= 0) {
            for (const auto& [a, b, c] : sides[region.side].triangles) {
                AddFace(kind, a, b, c);
            }
        } else {
            sorted.assign(ownFaces.begin(), ownFaces.end());
            std::ranges::sort(sorted);
            for (const int number : sorted) {
                ObjectFace face = source.faces[number];
                face.tag = region.tag;
                AddFace(face, face.n0, face.n1, face.n2);
            }
        }
        for (size_t i = firstVertexOfRegion; i < takenVertices.size(); i++) {
            newNumbers[takenVertices[i]] = -1;
        }
        firstVertexOfRegion = takenVertices.size();
    }

    void AddFace(const ObjectFace& kind, int a, int b, int c) {
        ObjectFace& face = faces.emplace_back();
        SetFaceIndices(face, TakeVertex(a), TakeVertex(b), TakeVertex(c));
        face.tag = kind.tag;
        face.nt = kind.nt;
        face.nt2 = kind.nt2;
        face.ref = kind.ref;
        face.index = kind.index;
        face.index2 = kind.index2;
    }

    int TakeVertex(int vertex) {
        if (newNumbers[vertex] < 0) {
            newNumbers[vertex] = static_cast<int>(takenVertices.size());
            takenVertices.push_back(vertex);
        }
        return newNumbers[vertex];
    }

    const Object3D& source;
    RegionRules rules;
    SimplifyOutline simplify = rules.keepsArea ? RemovePointsOnEdges : SimplifyContour;
    std::vector<FaceNeighbours> neighbours;
    OpenEdges openEdges;       // where the border is kept
    std::vector<int> regionOf; // of each face; -1: none
    std::vector<int> members;  // the faces of all regions
    std::vector<Region> regions;
    std::vector<Side> sides;
    std::vector<std::pair<int, int>> narrowFaces; // in no region yet, with their tags
    std::vector<MotionToKey> motions; // of the first face of the region at work to each key
    std::vector<int> newNumbers;      // of the vertices that the region at work took
    size_t firstVertexOfRegion = 0;
    std::vector<int> sorted; // scratch of AddRegion

    std::vector<int> takenVertices;
    std::vector<ObjectFace> faces;
};

// The tolerances are lengths, within which small objects have details. These are enlarged as long
// as they are cleaned, by a power of two, so that no position is rounded.
template <typename Clean>
std::unique_ptr<Object3D> CleanEnlarged(const Object3D& source, Clean clean) {
    constexpr float smallest = 8;
    const ObjectBounds bounds = VertexBounds(source);
    const float size = Vec3Length(bounds.max - bounds.min);
    if (!(size > 0 && size < smallest)) {
        return clean(source);
    }
    const float scale = std::exp2(std::ceil(std::log2(smallest / size)));
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(source);
    ScaleVertexPositions(*copy, scale);
    ComputeVertexNormals(*copy); // faces with short edges had none
    std::unique_ptr<Object3D> result = clean(*copy);
    ScaleVertexPositions(*result, 1 / scale);
    CopyObjectHeader(*result, source); // copies to work on lack some of it
    return result;
}

std::unique_ptr<Object3D> CleanWholeRegions(const Object3D& source, bool keepsBorder = false) {
    assert(IsSoundMesh(source));
    RegionBuilder builder(source, {.minimumDot = 1 - SMALL_EPSILON, .keepsBorder = keepsBorder});
    std::vector<int> faces(source.faces.size());
    std::iota(faces.begin(), faces.end(), 0);
    builder.Collect(faces, 0, [](const ObjectFace&) { return true; });
    return builder.Rebuild();
}

std::unique_ptr<Object3D> MergeCoplanar(const Object3D& source, int tagCount, RegionRules rules) {
    assert(IsSoundMesh(source));
    rules.minimumDot = 1 - coplanarToleranceScale * TINY_EPSILON;
    RegionBuilder builder(source, rules);
    std::vector<int> tags(source.faces.size());
    std::transform(source.faces.begin(), source.faces.end(), tags.begin(),
                   [](const ObjectFace& face) { return face.tag; });
    const GroupedNumbers faces = GroupNumbers(tags, tagCount);
    for (int tag = 0; tag < tagCount; tag++) {
        builder.Collect(faces[tag], tag, [tag](const ObjectFace& face) { return face.tag == tag; });
    }
    return builder.Rebuild();
}

} // namespace

std::unique_ptr<Object3D> MergeCoplanarFaces(const Object3D& source, int tagCount,
                                             bool keepsBorder) {
    auto result = CleanEnlarged(source, [&](const Object3D& large) {
        return MergeCoplanar(large, tagCount, {.keepsBorder = keepsBorder});
    });
    for (ObjectVertex& vertex : result->vertices) {
        vertex.keyFlag = 0;
    }
    return result;
}

std::unique_ptr<Object3D> MergeCoplanarFacesExactly(const Object3D& source, int tagCount,
                                                    bool keepsBorder) {
    return MergeCoplanar(source, tagCount, {.keepsArea = true, .keepsBorder = keepsBorder});
}

std::unique_ptr<Object3D> MergeCutFaces(const Object3D& source, int tagCount) {
    return MergeCoplanar(source, tagCount, {.keepsArea = true, .sharesOutlines = false});
}

std::unique_ptr<Object3D> CleanFaces(const Object3D& source, bool keepsBorder) {
    return CleanEnlarged(
        source, [=](const Object3D& large) { return CleanWholeRegions(large, keepsBorder); });
}

std::unique_ptr<Object3D> WeldAndCleanFaces(const Object3D& source) {
    return CleanEnlarged(
        source, [](const Object3D& large) { return CleanWholeRegions(*WeldVertices(large)); });
}
