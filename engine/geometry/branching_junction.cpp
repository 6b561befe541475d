#include "engine/geometry/branching_junction.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

namespace {

// The crotch is the bridge between the two branches: it starts with a triangle from an edge of one
// loop to a point of the other.
struct Crotch {
    JunctionLoop loop, other;
    int edge = 0;  // position on the loop
    int point = 0; // position on the other
    float length = std::numeric_limits<float>::infinity();
    Vec3 normal;    // of the first triangle
    Vec3 reference; // no triangle may turn back against it
};

struct Fork {
    JunctionBand& band;
    JunctionLoop trunk;
    std::array<JunctionLoop, 2> branches;
    Vec3 trunkCentre;
    std::array<Vec3, 2> branchCentres;
    std::vector<char> isCrotchPoint; // of the band's points: may be an end of the crotch
    float turn = 1; // -1: the branches run counter-clockwise, seen from beyond them

    const Vec3& At(int point) const { return band.points[point].position; }
    float Distance(int p, int q) const { return Vec3Length(At(p) - At(q)); }
};

Vec3 CentreOf(const JunctionBand& band, const JunctionLoop& loop) {
    Vec3 sum;
    for (int i = 0; i < loop.count; i++) {
        sum += band.points[loop.At(i)].position;
    }
    return sum * (1 / static_cast<float>(loop.count));
}

// Positive: the branches run counter-clockwise, seen from the tip of the axis.
float BranchArea(const Fork& fork, const Vec3& axis) {
    Vec3 sum;
    for (int side = 0; side < 2; side++) {
        const JunctionLoop& branch = fork.branches[side];
        const Vec3& centre = fork.branchCentres[side];
        for (int i = 0; i < branch.count; i++) {
            sum += Cross(fork.At(branch.At(i)) - centre, fork.At(branch.At(i + 1)) - centre);
        }
    }
    return Vec3Dot(sum, axis);
}

// Leaves out the points at dents of the branches.
void MarkCrotchPoints(Fork& fork, const Vec3& axis) {
    fork.isCrotchPoint.assign(fork.band.points.size(), 1);
    for (const JunctionLoop& branch : fork.branches) {
        for (int i = 0; i < branch.count; i++) {
            const Vec3& previous = fork.At(branch.At(i - 1));
            Vec3 outward = Cross(axis, fork.At(branch.At(i)) - previous) * fork.turn;
            Vec3Normalize(outward);
            if (Vec3Dot(outward, fork.At(branch.At(i + 2)) - previous) > SMALL_EPSILON) {
                fork.isCrotchPoint[branch.At(i)] = fork.isCrotchPoint[branch.At(i - 1)] = 0;
            }
        }
    }
}

// Position on the loop; -1: none.
int NearestFlaggedLoopPoint(const Fork& fork, const JunctionLoop& loop, int point) {
    int nearest = -1;
    float least = std::numeric_limits<float>::infinity();
    for (int i = 0; i < loop.count; i++) {
        const float distance = Vec3LengthSquared(fork.At(loop.At(i)) - fork.At(point));
        if (fork.isCrotchPoint[loop.At(i)] != 0 && distance < least) {
            least = distance;
            nearest = i;
        }
    }
    return nearest;
}

Fork MakeFork(JunctionBand& band) {
    Fork fork{band, band.loops[0], {band.loops[1], band.loops[2]}, {}, {}, {}};
    fork.trunkCentre = CentreOf(band, fork.trunk);
    fork.branchCentres = {CentreOf(band, fork.branches[0]), CentreOf(band, fork.branches[1])};
    Vec3 axis = (fork.branchCentres[0] + fork.branchCentres[1]) * 0.5f - fork.trunkCentre;
    Vec3Normalize(axis);
    fork.turn = BranchArea(fork, axis) > 0 ? -1.0f : 1.0f;
    MarkCrotchPoints(fork, axis);
    return fork;
}

// The shortest bridge whose triangle looks along its branch.
std::optional<Crotch> FindCrotch(const Fork& fork) {
    Crotch best;
    for (int side = 0; side < 2; side++) {
        const JunctionLoop &loop = fork.branches[side], &other = fork.branches[1 - side];
        const Vec3& otherCentre = fork.branchCentres[1 - side];
        const Vec3 along = (fork.branchCentres[side] - fork.trunkCentre) * fork.turn;
        for (int i = 0; i < loop.count; i++) {
            const int p = loop.At(i), q = loop.At(i + 1);
            if (fork.isCrotchPoint[p] == 0) {
                continue;
            }
            // Between parallel edges it starts at p, so that the next triangle makes it a quad.
            const bool isCloserAtQ = Vec3Length(fork.At(p) - otherCentre) >
                                     Vec3Length(fork.At(q) - otherCentre) + SMALL_EPSILON;
            const int end = isCloserAtQ ? q : p;
            const int point = NearestFlaggedLoopPoint(fork, other, end);
            if (point < 0) {
                break;
            }
            const int r = other.At(point);
            if (fork.Distance(end, r) < best.length &&
                Vec3Dot(Cross(fork.At(p) - fork.At(r), fork.At(q) - fork.At(r)), along) > 0) {
                best = {loop, other, i, point, fork.Distance(end, r), {}, {}};
            }
        }
    }
    if (!std::isfinite(best.length)) {
        return std::nullopt;
    }
    const int s0 = best.loop.At(best.edge), s1 = best.loop.At(best.edge + 1);
    best.normal = TriangleNormal(fork.band, {s0, s1, best.other.At(best.point)});
    best.reference = -TriangleNormal(fork.band, {s0, s1, best.loop.At(best.edge + 2)});
    return best;
}

// Skips triangles that turn back. False: the triangle hits an object.
bool AddCrotchTriangle(JunctionBand& band, const Crotch& crotch, const JunctionTriangle& triangle) {
    if (TriangleHitsObject(band, triangle)) {
        return false;
    }
    if (Vec3Dot(TriangleNormal(band, triangle), crotch.reference) > -0.7f) {
        AddTriangle(band, triangle);
    }
    return true;
}

// Zips both branches together from these positions on, until the gap between them opens. The
// direction is that on the other loop, as they run against each other. False: a triangle hits an
// object.
bool ZipBranches(Fork& fork, const Crotch& crotch, int edge, int point, int direction) {
    const auto cosineAt = [&](int corner, int p, int q) {
        Vec3 a = fork.At(p) - fork.At(corner), b = fork.At(q) - fork.At(corner);
        Vec3Normalize(a);
        Vec3Normalize(b);
        return Vec3Dot(a, b);
    };
    Vec3 normal = crotch.normal;
    const int steps = std::max(crotch.loop.count, crotch.other.count);
    for (int step = 0; step < steps; step++) {
        const int a = crotch.other.At(point), nextA = crotch.other.At(point + direction);
        const int b = crotch.loop.At(edge), nextB = crotch.loop.At(edge - direction);
        if (cosineAt(a, nextB, b) > 0.9f || cosineAt(nextB, a, nextA) > 0.9f) {
            break;
        }
        bool goesOn = true;
        for (JunctionTriangle triangle :
             {JunctionTriangle{a, nextB, b}, JunctionTriangle{a, nextA, nextB}}) {
            if (direction < 0) {
                std::swap(triangle[1], triangle[2]);
            }
            const Vec3 triangleNormal = TriangleNormal(fork.band, triangle);
            if (!(Vec3Dot(triangleNormal, normal) > 0)) {
                goesOn = false;
                continue;
            }
            if (!AddCrotchTriangle(fork.band, crotch, triangle)) {
                return false;
            }
            normal = triangleNormal;
        }
        if (!goesOn) {
            break;
        }
        point += direction;
        edge -= direction;
    }
    return true;
}

// False: a triangle hits an object.
bool FillCrotch(Fork& fork, const Crotch& crotch) {
    JunctionBand& band = fork.band;
    const JunctionLoop &loop = crotch.loop, &other = crotch.other;
    const int s0 = loop.At(crotch.edge), s1 = loop.At(crotch.edge + 1);
    const int s2 = loop.At(crotch.edge + 2);
    const int t = other.At(crotch.point), before = other.At(crotch.point - 1);
    if (!AddCrotchTriangle(band, crotch, {s1, t, s0}) ||
        !AddCrotchTriangle(band, crotch, {s1, before, t})) {
        return false;
    }
    const JunctionTriangle last = {s1, s2, before};
    if (loop.count <= 4 && other.count <= 4) {
        const bool isFlat = loop.count == 4 && other.count == 4 &&
                            Vec3Dot(TriangleNormal(band, last), crotch.normal) > 0;
        return !isFlat || AddCrotchTriangle(band, crotch, last);
    }
    return AddCrotchTriangle(band, crotch, last) &&
           ZipBranches(fork, crotch, crotch.edge, crotch.point, 1) &&
           ZipBranches(fork, crotch, crotch.edge + 2, crotch.point - 1, -1);
}

std::vector<int> JoinedBranchPoints(const Fork& fork, int point) {
    std::vector<int> joined;
    for (const JunctionLoop& branch : fork.branches) {
        for (int i = NextJoinedPosition(fork.band, branch, -1, point, point); i < branch.count;
             i = NextJoinedPosition(fork.band, branch, i, point, point)) {
            joined.push_back(branch.At(i));
        }
    }
    return joined;
}

// The open edges of a branch, from one end of the crotch to the other.
JunctionStretch FindOpenStretch(const JunctionBand& band, const JunctionLoop& branch) {
    const auto isOpen = [&](int i) { return !ListHasEdge(band, branch.At(i), branch.At(i + 1)); };
    JunctionStretch stretch{branch};
    while (stretch.first < branch.count && (!isOpen(stretch.first) || isOpen(stretch.first - 1))) {
        stretch.first++;
    }
    while (stretch.count < branch.count && isOpen(stretch.first + stretch.count)) {
        stretch.count++;
    }
    return stretch;
}

void JoinBranchToTrunk(Fork& fork, const JunctionLoop& branch,
                       const std::optional<Vec3>& crotchNormal) {
    JunctionBand& band = fork.band;
    JoinOppositePoints(band, FindOpenStretch(band, branch), fork.trunk, 2,
                       [&](int p, int q, int r) {
                           const Vec3 normal = TriangleNormal(band, {p, q, r});
                           return Vec3Dot(normal, band.points[p].normal) > -0.5f ||
                                  (crotchNormal && Vec3Dot(normal, *crotchNormal) > -0.5f);
                       });
}

// Strips from the edges of the trunk. At first they keep away from branch points close to it.
void JoinTrunkToBranches(Fork& fork, bool keepsAway) {
    JunctionBand& band = fork.band;
    const JunctionLoop& trunk = fork.trunk;
    const auto mayReach = [&](int end, int r) {
        return !keepsAway ||
               fork.Distance(r, end) >= 2 * Vec3Length(fork.trunkCentre - fork.At(end));
    };
    bool added = true;
    while (added) {
        added = false;
        for (const JunctionLoop& branch : fork.branches) {
            added |= CloseJoinedEdges(band, trunk, branch, [&](int p, int q, int r) {
                return mayReach(p, r) && mayReach(q, r) && HoleClosable(band, p, q, r) &&
                       Vec3Dot(TriangleNormal(band, {p, q, r}), band.points[p].normal) > 0;
            });
        }
        for (int side = 0; side < 2; side++) {
            const JunctionLoop& other = fork.branches[1 - side];
            added |= CloseJoinedEdges(band, trunk, fork.branches[side], [&](int p, int q, int r) {
                const int next = trunk.At(q - trunk.first + 1);
                return mayReach(p, r) && mayReach(q, r) && CornerClear(band, p, other) &&
                       CornerClear(band, q, other) && !StripTouchRejected(band, p, q, r) &&
                       ListHasDirectedEdge(band, r, q) != ListHasDirectedEdge(band, p, r) &&
                       Vec3Dot(TriangleNormal(band, {q, next, r}),
                               TriangleNormal(band, {p, q, r})) > 0;
            });
        }
    }
}

// Goes on from sides between the branches that have only one triangle: along the branches and to
// points of the trunk that both ends are joined to.
bool CloseCrotchSides(Fork& fork) {
    JunctionBand& band = fork.band;
    const auto& [first, second] = fork.branches;
    bool added = false;
    for (int i = 0; i < first.count; i++) {
        const int p = first.At(i);
        for (int k = NextJoinedPosition(band, second, -1, p, p); k < second.count;
             k = NextJoinedPosition(band, second, k, p, p)) {
            const int q = second.At(k);
            const bool runsBack = ListHasDirectedEdge(band, q, p);
            if (runsBack && ListHasDirectedEdge(band, p, q)) {
                continue;
            }
            // The new triangle runs from a to b, and on along one branch or the other.
            const int a = runsBack ? p : q, b = runsBack ? q : p;
            const int beforeA = runsBack ? first.At(i - 1) : second.At(k - 1);
            const int afterB = runsBack ? second.At(k + 1) : first.At(i + 1);
            if ((!ListHasEdge(band, beforeA, a) && AddTriangle(band, {a, b, beforeA})) ||
                (!ListHasEdge(band, b, afterB) && AddTriangle(band, {a, b, afterB}))) {
                added = true;
                continue;
            }
            for (int m = NextJoinedPosition(band, fork.trunk, -1, p, p); m < fork.trunk.count;
                 m = NextJoinedPosition(band, fork.trunk, m, p, p)) {
                if (ListHasEdge(band, q, fork.trunk.At(m)) &&
                    AddTriangle(band, {a, b, fork.trunk.At(m)})) {
                    added = true;
                    break;
                }
            }
        }
    }
    return added;
}

// Closes gaps with four sides: an open edge of the trunk, and opposite to it one of a branch or a
// side between the branches.
void CloseQuads(Fork& fork) {
    JunctionBand& band = fork.band;
    const auto close = [&](int a0, int a1, int b, int c) {
        const bool isSide = ListHasDirectedEdge(band, c, b) && !ListHasDirectedEdge(band, b, c);
        const bool isOpenEdge = IsLoopEdge(band, b, c) && !ListHasEdge(band, b, c);
        if (!isSide && !isOpenEdge) {
            return;
        }
        if (AddTriangle(band, {a0, a1, b})) {
            AddTriangle(band, {a0, b, c});
        } else if (AddTriangle(band, {a0, a1, c})) {
            AddTriangle(band, {a1, b, c});
        }
    };
    for (int i = 0; i < fork.trunk.count; i++) {
        const int a0 = fork.trunk.At(i), a1 = fork.trunk.At(i + 1);
        if (ListHasEdge(band, a0, a1)) {
            continue;
        }
        const std::vector<int> starts = JoinedBranchPoints(fork, a1);
        for (const int c : JoinedBranchPoints(fork, a0)) {
            for (const int b : starts) {
                if (!ListHasEdge(band, a0, a1)) {
                    close(a0, a1, b, c);
                }
            }
        }
    }
}

} // namespace

bool FillBranchingBand(JunctionBand& band) {
    Fork fork = MakeFork(band);
    const std::optional<Crotch> crotch = FindCrotch(fork);
    if (crotch && !FillCrotch(fork, *crotch)) {
        return false;
    }
    std::optional<Vec3> crotchNormal;
    if (!band.triangles.empty()) {
        crotchNormal = TriangleNormal(band, band.triangles[0]);
    }
    for (const JunctionLoop& branch : fork.branches) {
        JoinBranchToTrunk(fork, branch, crotchNormal);
    }

    JoinTrunkToBranches(fork, true);
    JoinTrunkToBranches(fork, false);
    for (const JunctionLoop& branch : fork.branches) {
        CloseJoinedEdges(band, branch, fork.trunk,
                         [&](int p, int q, int r) { return !StripTouchRejected(band, p, q, r); });
    }
    for (const JunctionLoop& branch : fork.branches) {
        CloseSkippedPoints(band, fork.trunk, branch);
    }
    bool added = true;
    while (added) {
        while (CloseCrotchSides(fork)) {
        }
        CloseQuads(fork);
        added = false;
        for (const JunctionLoop& branch : fork.branches) {
            added |= CloseJoinedEdges(band, fork.trunk, branch, [](int, int, int) { return true; });
        }
    }
    CloseCorners(band);
    return !band.triangles.empty();
}
