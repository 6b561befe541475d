#include "engine/geometry/junction.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "engine/geometry/boundary_loops.h"
#include "engine/geometry/branching_junction.h"
#include "engine/geometry/junction_band.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_bounds.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/transforms.h"

namespace {

PositionBox WorldBox(const Object3D& object) {
    std::vector<Vec3> positions;
    positions.reserve(object.vertices.size());
    for (const ObjectVertex& vertex : object.vertices) {
        positions.push_back(vertex.calcPosition);
    }
    return FindPositionBox(positions);
}

// Whether the loops of one object lie apart, each beside the other.
bool AreLoopsApart(const std::vector<BoundaryLoop>& loops) {
    const PositionBox a = FindPositionBox(loops[0].points), b = FindPositionBox(loops[1].points);
    return !BoxesOverlapScaled(a, b, 0.9f) && !BoxesOverlapScaled(b, a, 0.9f);
}

float PointDistance(const JunctionBand& band, int p, int q) {
    return Vec3Length(band.points[p].position - band.points[q].position);
}

// The position on the loop of the point that is closest to the other loop.
int FindClosestPosition(const JunctionBand& band, const JunctionLoop& loop,
                        const JunctionLoop& other) {
    int closest = 0;
    float least = std::numeric_limits<float>::infinity();
    for (int i = 0; i < loop.count; i++) {
        const Vec3& position = band.points[loop.At(i)].position;
        const int nearest = NearestLoopPoint(band, other, position);
        const float distance = Vec3LengthSquared(band.points[nearest].position - position);
        if (distance < least) {
            least = distance;
            closest = i;
        }
    }
    return closest;
}

void JoinMidpoints(JunctionBand& band, const JunctionLoop& edges, const JunctionLoop& others) {
    for (int i = 0; i < edges.count; i++) {
        const int p = edges.At(i), q = edges.At(i + 1);
        if (!ListHasEdge(band, p, q)) {
            const Vec3 middle = (band.points[p].position + band.points[q].position) * 0.5f;
            AddTriangle(band, {p, q, NearestLoopPoint(band, others, middle)});
        }
    }
}

// False: no triangle finds room.
bool FillSingleBand(JunctionBand& band) {
    const bool isFirstLonger = band.loops[0].count >= band.loops[1].count;
    const JunctionLoop longer = band.loops[isFirstLonger ? 0 : 1];
    const JunctionLoop shorter = band.loops[isFirstLonger ? 1 : 0];
    const int middle = FindClosestPosition(band, longer, shorter);
    JoinOppositePoints(
        band, {longer, middle - longer.count / 2, longer.count}, shorter, 1.5f,
        [&](int p, int q, int r) { // the strip may not fold over
            const int next = longer.At(q - longer.first + 1);
            return Vec3Dot(TriangleNormal(band, {q, next, r}), TriangleNormal(band, {p, q, r})) > 0;
        });
    JoinMidpoints(band, longer, shorter);

    const auto closesHole = [&](int p, int q, int r) { return HoleClosable(band, p, q, r); };
    const auto continuesStrip = [&](int p, int q, int r) {
        return !StripTouchRejected(band, p, q, r) &&
               ListHasDirectedEdge(band, r, q) != ListHasDirectedEdge(band, p, r);
    };
    const auto any = [](int, int, int) { return true; };
    bool added = true;
    while (added) {
        added = CloseJoinedEdges(band, shorter, longer, closesHole);
        added |= CloseJoinedEdges(band, shorter, longer, continuesStrip);
        added |= CloseJoinedEdges(band, longer, shorter, closesHole);
    }
    while (CloseSkippedPoints(band, shorter, longer)) {
        CloseJoinedEdges(band, shorter, longer, closesHole);
    }
    do {
        added = CloseJoinedEdges(band, shorter, longer, closesHole);
        added |= CloseJoinedEdges(band, longer, shorter, any);
        added |= CloseJoinedEdges(band, longer, shorter, closesHole);
    } while (added);
    return !band.triangles.empty();
}

float LoopLength(const JunctionBand& band, const JunctionLoop& loop) {
    float length = 0;
    for (int i = 0; i < loop.count; i++) {
        length += PointDistance(band, loop.At(i), loop.At(i + 1));
    }
    return length;
}

// Runs round both loops at once, from where they are closest, and keeps equal shares of them behind
// it. Nothing is left open unless something is in the way. False: no triangle finds room.
bool ZipLoops(JunctionBand& band) {
    const JunctionLoop &loop = band.loops[0], &other = band.loops[1];
    const float length = LoopLength(band, loop), otherLength = LoopLength(band, other);
    int i = FindClosestPosition(band, loop, other);
    int k = NearestLoopPoint(band, other, band.points[loop.At(i)].position) - other.first;
    const int endI = i + loop.count, endK = k - other.count; // the loops run against each other
    float done = 0, otherDone = 0;
    while (i < endI || k > endK) {
        const int p = loop.At(i), next = loop.At(i + 1);
        const int r = other.At(k), nextR = other.At(k - 1);
        const float step = PointDistance(band, p, next) / length;
        const float otherStep = PointDistance(band, r, nextR) / otherLength;
        if (k == endK || (i < endI && done + step <= otherDone + otherStep)) {
            AddTriangle(band, {p, next, r});
            done += step;
            i++;
        } else {
            AddTriangle(band, {nextR, r, p});
            otherDone += otherStep;
            k--;
        }
    }
    return !band.triangles.empty();
}

// Strips that never turn back suit bends, and free ones loops that stand askew. The fullest band
// wins, and of equal ones the one with the smallest gaps. False: no triangle finds room.
template <typename Fill>
bool FillBest(JunctionBand& band, Fill fill) {
    // A band without gaps has a triangle for each point, and two more where it branches.
    const size_t fullCount = band.points.size() + 2 * (band.loops.size() - 2);
    std::vector<JunctionTriangle> best;
    size_t leastMissing = 0; // sides
    const auto attempt = [&](auto fillBand) {
        if (best.size() >= fullCount && leastMissing == 0) {
            return;
        }
        ClearTriangles(band);
        if (!fillBand(band) || band.triangles.size() < best.size()) {
            return;
        }
        const size_t missing = FindMissingSides(band).size();
        if (band.triangles.size() > best.size() || missing < leastMissing) {
            best = band.triangles;
            leastMissing = missing;
        }
    };
    for (const bool mayTurnBack : {false, true}) {
        band.mayTurnBack = mayTurnBack;
        attempt(fill);
    }
    if (band.loops.size() == 2) {
        attempt(ZipLoops);
    }
    band.triangles = std::move(best);
    return !band.triangles.empty();
}

std::unique_ptr<Object3D> MakeBandObject(const JunctionBand& band, int texture) {
    auto object = std::make_unique<Object3D>();
    const int count = static_cast<int>(band.triangles.size());
    AllocateVerticesAndFaces(*object, 3 * count, count);
    for (int i = 0; i < count; i++) {
        for (int corner = 0; corner < 3; corner++) {
            SetPosition(object->vertices[3 * i + corner],
                        band.points[band.triangles[i][corner]].position);
        }
        SetFaceIndices(object->faces[i], 3 * i, 3 * i + 1, 3 * i + 2);
        object->faces[i].nt = static_cast<int16_t>(texture);
    }
    ComputeVertexNormals(*object);
    object->name = "JUNCTION";
    object->status = object->status2 = 2;
    return object;
}

std::unique_ptr<Object3D> CopyInWorld(const Object3D& object) {
    std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    EnsureObjectLoaded(*copy);
    TransformObjectVertices(*copy);
    return copy;
}

// The copy grows about the world's origin.
void Enlarge(Object3D& copy, float scale) {
    Mat4 larger;
    Mat4Scale(larger, scale, scale, scale);
    BakeObjectTransform(copy);
    BakeMatricesIntoObject(copy, larger, {});
    copy.x = copy.y = copy.z = copy.rx = copy.ry = copy.rz = 0;
    copy.placedByMatrix = false;
    TransformObjectVertices(copy);
}

// Of objects with calculated positions.
std::unique_ptr<Object3D> JoinBorders(const Object3D& first, const Object3D& second,
                                      const JobControl* control) {
    const std::vector<BoundaryLoop> from = FindBoundaryLoops(first), to = FindBoundaryLoops(second);
    if (from.empty() || to.empty() || from.size() > to.size()) {
        return nullptr;
    }
    const PositionBox box = WorldBox(first), otherBox = WorldBox(second);
    const Vec3 extent = otherBox.max - otherBox.min;
    const Vec3 way = (otherBox.min + otherBox.max - box.min - box.max) * 0.5f;
    const auto leadsAcross = [&](const Vec3& direction) {
        return Vec3Dot(direction, way) >= 0 || Vec3Dot(direction, extent) >= 0;
    };
    const auto isCancelled = [&] { return control != nullptr && control->cancelled; };
    const auto build = [&](std::span<const BoundaryLoop> loops,
                           auto fill) -> std::unique_ptr<Object3D> {
        JunctionBand band = MakeJunctionBand(loops, first, second, control);
        return FillBest(band, fill) && !isCancelled() ? MakeBandObject(band, first.faces[0].nt)
                                                      : nullptr;
    };
    const auto joinPair = [&](const BoundaryLoop& a, const BoundaryLoop& b) {
        return leadsAcross(LoopCentroid(b) - LoopCentroid(a))
                   ? build(std::array{a, b}, FillSingleBand)
                   : nullptr;
    };

    if (to.size() == 1) {
        return joinPair(from[0], to[0]);
    }
    if (from.size() == 1) {
        const Vec3 middle = (LoopCentroid(to[0]) + LoopCentroid(to[1])) * 0.5f;
        return leadsAcross(middle - LoopCentroid(from[0]))
                   ? build(std::array{from[0], to[0], to[1]}, FillBranchingBand)
                   : nullptr;
    }
    if (!AreLoopsApart(from) || !AreLoopsApart(to)) {
        return nullptr;
    }
    const Vec3 start = LoopCentroid(from[0]);
    const bool isCrossed =
        Vec3Length(LoopCentroid(to[0]) - start) >= Vec3Length(LoopCentroid(to[1]) - start);
    auto band = joinPair(from[0], to[isCrossed ? 1 : 0]);
    auto other = joinPair(from[1], to[isCrossed ? 0 : 1]);
    if (isCancelled()) {
        return nullptr;
    }
    if (band == nullptr) {
        return other;
    }
    MergeObjectInto(*band, other.get());
    return band;
}

} // namespace

float ScaleToJoin(std::span<const std::unique_ptr<Object3D>> objects) {
    float size = 0;
    for (const std::unique_ptr<Object3D>& object : objects) {
        TransformObjectVertices(*object);
        const PositionBox box = WorldBox(*object);
        const Vec3 sides = box.max - box.min;
        size = std::max({size, sides.x, sides.y, sides.z});
    }
    return size > 0 && size < 1 ? std::exp2(-std::floor(std::log2(size))) : 1;
}

std::unique_ptr<Object3D> BuildJunction(const Object3D& first, const Object3D& second,
                                        const JobControl* control) {
    const std::array copies = {CopyInWorld(first), CopyInWorld(second)};
    const auto& [a, b] = copies;
    const float scale = ScaleToJoin(copies);
    if (scale == 1) {
        return JoinBorders(*a, *b, control);
    }
    Enlarge(*a, scale);
    Enlarge(*b, scale);
    std::unique_ptr<Object3D> band = JoinBorders(*a, *b, control);
    if (band != nullptr) {
        Enlarge(*band, 1 / scale);
    }
    return band;
}
