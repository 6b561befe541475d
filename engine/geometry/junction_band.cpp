#include "engine/geometry/junction_band.h"

#include <algorithm>
#include <cassert>
#include <limits>

#include "engine/geometry/real3.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/weld.h"

namespace {

void GiveEqualPlaces(std::vector<JunctionPoint>& points) {
    Object3D cloud;
    cloud.vertices.resize(points.size());
    for (size_t i = 0; i < points.size(); i++) {
        SetPosition(cloud.vertices[i], points[i].position);
    }
    WeldRules rules;
    rules.distanceSquared = TINY_EPSILON;
    const std::vector<int> targets = FindWeldTargets(cloud, rules);
    for (size_t i = 0; i < points.size(); i++) {
        points[i].place = targets[i];
    }
}

// Faces that reach into the region, which holds all triangles that the band can have.
void AddObstacles(JunctionBand& band, const Object3D& object, const PositionBox& region) {
    for (const ObjectFace& face : object.faces) {
        const TriangleCorners corners = FaceCalcCorners(object, face);
        const PositionBox box = FindPositionBox(corners);
        if (BoxesOverlap(box.min, box.max, region.min, region.max)) {
            band.obstacles.push_back(corners);
        }
    }
}

TriangleCorners CornersOf(const JunctionBand& band, const JunctionTriangle& triangle) {
    return {band.points[triangle[0]].position, band.points[triangle[1]].position,
            band.points[triangle[2]].position};
}

int CountTrianglesAt(const JunctionBand& band, int p, int q) {
    const int place = band.points[q].place;
    const auto& sides = band.sidesAt[band.points[p].place];
    return static_cast<int>(std::count_if(sides.begin(), sides.end(), [&](const auto& side) {
        return side.next == place || side.previous == place;
    }));
}

bool IsInBand(const JunctionBand& band, const JunctionTriangle& triangle) {
    const int b = band.points[triangle[1]].place, c = band.points[triangle[2]].place;
    const auto& sides = band.sidesAt[band.points[triangle[0]].place];
    return std::any_of(sides.begin(), sides.end(), [&](const auto& side) {
        return (side.next == b && side.previous == c) || (side.next == c && side.previous == b);
    });
}

// The nearest point to p that an edge from p to q can be closed with: its normal doesn't turn away
// from p's, and it doesn't lie along the edge. -1: none.
int NearestFacingLoopPoint(const JunctionBand& band, const JunctionLoop& loop, int p, int q) {
    const Vec3& position = band.points[p].position;
    Vec3 edge = band.points[q].position - position;
    Vec3Normalize(edge);
    int nearest = -1;
    float least = std::numeric_limits<float>::infinity();
    for (int i = loop.first; i < loop.first + loop.count; i++) {
        const Vec3 way = band.points[i].position - position;
        const float distance = Vec3LengthSquared(way);
        if (distance < least && Vec3Dot(band.points[i].normal, band.points[p].normal) > -0.5f &&
            Vec3Dot(way, edge) < 0.97f * std::sqrt(distance)) {
            least = distance;
            nearest = i;
        }
    }
    return nearest;
}

// Seen from the end of the edge that is closer to its own facing point. -1: none within reach.
int FindOppositePoint(const JunctionBand& band, const JunctionLoop& loop, int p, int q,
                      float reach) {
    const auto distance = [&](int from, int to) {
        return Vec3Length(band.points[from].position - band.points[to].position);
    };
    const int fromP = NearestFacingLoopPoint(band, loop, p, q);
    const int fromQ = NearestFacingLoopPoint(band, loop, q, p);
    const bool takesQ = fromP < 0 || (fromQ >= 0 && distance(p, fromP) > distance(q, fromQ));
    const int point = takesQ ? fromQ : fromP;
    const int nearest = NearestLoopPoint(band, loop, band.points[p].position);
    return point >= 0 && distance(p, point) < reach * distance(p, nearest) ? point : -1;
}

} // namespace

JunctionBand MakeJunctionBand(std::span<const BoundaryLoop> loops, const Object3D& first,
                              const Object3D& second, const JobControl* control) {
    JunctionBand band;
    band.control = control;
    std::vector<Vec3> positions;
    for (const BoundaryLoop& loop : loops) {
        assert(loop.normals.size() == loop.points.size());
        const int count = static_cast<int>(loop.points.size());
        band.loops.push_back({static_cast<int>(band.points.size()), count});
        for (int i = 0; i < count; i++) {
            band.points.push_back({loop.points[i], loop.normals[i]});
            positions.push_back(loop.points[i]);
        }
    }
    GiveEqualPlaces(band.points);
    band.sidesAt.resize(band.points.size());
    band.pointsAt.resize(band.points.size());
    for (int i = 0; i < static_cast<int>(band.points.size()); i++) {
        band.pointsAt[band.points[i].place].push_back(i);
    }

    const PositionBox region = FindPositionBox(positions);
    AddObstacles(band, first, region);
    AddObstacles(band, second, region);
    std::vector<PositionBox> boxes;
    for (const TriangleCorners& corners : band.obstacles) {
        boxes.push_back(FindPositionBox(corners));
    }
    band.obstacleTree = BuildBoxTree(boxes);
    return band;
}

Vec3 TriangleNormal(const Vec3& a, const Vec3& b, const Vec3& c) {
    return Narrow(Unit(Cross(Real3(b) - Real3(a), Real3(c) - Real3(a))));
}

Vec3 TriangleNormal(const JunctionBand& band, const JunctionTriangle& triangle) {
    const auto [a, b, c] = CornersOf(band, triangle);
    return TriangleNormal(a, b, c);
}

bool SegmentCrossesTriangle(const TriangleCorners& triangle, const Vec3& p, const Vec3& q,
                            float margin) {
    const std::array<Real3, 3> corners = {Real3(triangle[0]), Real3(triangle[1]),
                                          Real3(triangle[2])};
    const Real3 normal = Unit(Cross(corners[1] - corners[0], corners[2] - corners[0]));
    const double atP = Dot(normal, Real3(p) - corners[0]);
    const double atQ = Dot(normal, Real3(q) - corners[0]);
    if (!(atP * atQ < 0)) {
        return false;
    }
    const Real3 crossing = Real3(p) + (Real3(q) - Real3(p)) * (atP / (atP - atQ));
    for (int i = 0; i < 3; i++) {
        const Real3 &start = corners[i], &end = corners[(i + 1) % 3];
        if (!(Dot(normal, Cross(end - start, crossing - start)) > margin)) {
            return false;
        }
    }
    return true;
}

bool TrianglesIntersect(const TriangleCorners& s, const TriangleCorners& t, float margin) {
    for (int i = 0; i < 3; i++) {
        if (SegmentCrossesTriangle(s, t[i], t[(i + 1) % 3], margin) ||
            SegmentCrossesTriangle(t, s[i], s[(i + 1) % 3], margin)) {
            return true;
        }
    }
    return false;
}

bool TriangleHitsObject(const JunctionBand& band, const JunctionTriangle& triangle) {
    const TriangleCorners corners = CornersOf(band, triangle);
    bool hits = false;
    ForEachFaceInBounds(band.obstacleTree, FindPositionBox(corners), [&](int face) {
        hits = hits || TrianglesIntersect(band.obstacles[face], corners, TINY_EPSILON);
    });
    return hits;
}

bool IsLoopEdge(const JunctionBand& band, int p, int q) {
    return std::any_of(band.loops.begin(), band.loops.end(), [&](const JunctionLoop& loop) {
        return p >= loop.first && p < loop.first + loop.count && q == loop.At(p - loop.first + 1);
    });
}

bool ListHasEdge(const JunctionBand& band, int p, int q) {
    return CountTrianglesAt(band, p, q) > 0;
}

bool ListHasDirectedEdge(const JunctionBand& band, int p, int q) {
    const auto& sides = band.sidesAt[band.points[p].place];
    return std::any_of(sides.begin(), sides.end(),
                       [&](const auto& side) { return side.next == band.points[q].place; });
}

std::vector<std::pair<int, int>> FindMissingSides(const JunctionBand& band) {
    std::vector<std::pair<int, int>> missing;
    for (const JunctionTriangle& triangle : band.triangles) {
        for (int i = 0; i < 3; i++) {
            const int p = triangle[i], q = triangle[(i + 1) % 3];
            if (!IsLoopEdge(band, p, q) && !ListHasDirectedEdge(band, q, p)) {
                missing.emplace_back(q, p);
            }
        }
    }
    for (const JunctionLoop& loop : band.loops) {
        for (int i = 0; i < loop.count; i++) {
            if (!ListHasEdge(band, loop.At(i), loop.At(i + 1))) {
                missing.emplace_back(loop.At(i), loop.At(i + 1));
            }
        }
    }
    std::sort(missing.begin(), missing.end());
    return missing;
}

int NextJoinedPosition(const JunctionBand& band, const JunctionLoop& loop, int after, int p,
                       int q) {
    int nearest = loop.count;
    for (const int end : {p, q}) {
        for (const auto& [next, previous] : band.sidesAt[band.points[end].place]) {
            for (const int place : {next, previous}) {
                for (const int point : band.pointsAt[place]) {
                    const int position = point - loop.first;
                    if (position > after && position < nearest) {
                        nearest = position;
                    }
                }
            }
        }
    }
    return nearest;
}

bool HoleClosable(const JunctionBand& band, int p, int q, int r) {
    return ListHasEdge(band, p, r) && ListHasEdge(band, q, r);
}

bool StripTouchRejected(const JunctionBand& band, int p, int q, int r) {
    const int atP = CountTrianglesAt(band, p, r), atQ = CountTrianglesAt(band, q, r);
    return band.triangles.size() < 2 || atP > 1 || atQ > 1 || atP + atQ == 0;
}

bool CornerClear(const JunctionBand& band, int point, const JunctionLoop& loop) {
    return NextJoinedPosition(band, loop, -1, point, point) == loop.count;
}

bool CandidateRejected(const JunctionBand& band, const JunctionTriangle& triangle) {
    const int a = band.points[triangle[0]].place;
    const int b = band.points[triangle[1]].place;
    const int c = band.points[triangle[2]].place;
    if (a == b || b == c || c == a || IsInBand(band, triangle)) {
        return true;
    }
    for (int i = 0; i < 3; i++) {
        const int p = triangle[i], q = triangle[(i + 1) % 3];
        if (ListHasDirectedEdge(band, p, q) || IsLoopEdge(band, q, p)) {
            return true;
        }
    }
    if (TriangleHitsObject(band, triangle)) {
        return true;
    }
    const TriangleCorners corners = CornersOf(band, triangle);
    const PositionBox box = FindPositionBox(corners);
    for (size_t i = 0; i < band.triangles.size(); i++) {
        if (BoxesOverlap(band.boxes[i].min, band.boxes[i].max, box.min, box.max) &&
            TrianglesIntersect(CornersOf(band, band.triangles[i]), corners, SMALL_EPSILON)) {
            return true;
        }
    }
    return false;
}

void ClearTriangles(JunctionBand& band) {
    band.triangles.clear();
    band.boxes.clear();
    for (auto& sides : band.sidesAt) {
        sides.clear();
    }
}

bool AddTriangle(JunctionBand& band, const JunctionTriangle& triangle) {
    if ((band.control != nullptr && band.control->cancelled) || CandidateRejected(band, triangle)) {
        return false;
    }
    assert(band.boxes.size() == band.triangles.size());
    band.triangles.push_back(triangle);
    band.boxes.push_back(FindPositionBox(CornersOf(band, triangle)));
    for (int i = 0; i < 3; i++) {
        const auto placeOf = [&](int corner) { return band.points[triangle[corner % 3]].place; };
        band.sidesAt[placeOf(i)].push_back({placeOf(i + 1), placeOf(i + 2)});
    }
    return true;
}

int NearestLoopPoint(const JunctionBand& band, const JunctionLoop& loop, const Vec3& position) {
    assert(loop.count > 0);
    int nearest = loop.first;
    float least = std::numeric_limits<float>::infinity();
    for (int i = loop.first; i < loop.first + loop.count; i++) {
        const float distance = Vec3LengthSquared(band.points[i].position - position);
        if (distance < least) {
            least = distance;
            nearest = i;
        }
    }
    return nearest;
}

void JoinOppositePoints(JunctionBand& band, const JunctionStretch& edges,
                        const JunctionLoop& others, float reach,
                        const std::function<bool(int p, int q, int r)>& fits) {
    assert(edges.count <= edges.loop.count && others.count > 0);
    const int middle = edges.first + edges.count / 2;
    for (const int direction : {1, -1}) {
        int last = -1;
        for (int i = direction > 0 ? middle : middle - 1;
             i >= edges.first && i < edges.first + edges.count; i += direction) {
            const int p = edges.loop.At(i), q = edges.loop.At(i + 1);
            int r = ListHasEdge(band, p, q) ? -1 : FindOppositePoint(band, others, p, q, reach);
            if (r < 0) {
                continue;
            }
            // The loops run against each other.
            const int step = last < 0 ? 0 : ((r - last) * direction + others.count) % others.count;
            if (!band.mayTurnBack && step > 0 && step < others.count / 2) {
                r = last;
            }
            if (fits(p, q, r) && AddTriangle(band, {p, q, r})) {
                last = r;
            }
        }
    }
}

bool CloseSkippedPoints(JunctionBand& band, const JunctionLoop& edges, const JunctionLoop& others) {
    bool added = false;
    for (int i = 0; i < edges.count; i++) {
        const int p0 = edges.At(i), p1 = edges.At(i + 1), p2 = edges.At(i + 2);
        for (int k = NextJoinedPosition(band, others, -1, p0, p0);
             k < others.count && !ListHasEdge(band, p0, p1) && !ListHasEdge(band, p1, p2);
             k = NextJoinedPosition(band, others, k, p0, p0)) {
            const int r = others.At(k);
            if (ListHasEdge(band, p2, r)) {
                added |= AddTriangle(band, {p0, p1, r});
                added |= AddTriangle(band, {p1, p2, r});
            }
        }
    }
    return added;
}

void CloseCorners(JunctionBand& band) {
    const auto areOnOneLoop = [&](int p, int q, int r) {
        return std::any_of(band.loops.begin(), band.loops.end(), [&](const JunctionLoop& loop) {
            return std::min({p, q, r}) >= loop.first &&
                   std::max({p, q, r}) < loop.first + loop.count;
        });
    };
    bool added = true;
    while (added) {
        added = false;
        const std::vector<std::pair<int, int>> missing = FindMissingSides(band);
        for (const auto& [p, q] : missing) {
            auto next = std::lower_bound(missing.begin(), missing.end(), std::pair(q, 0));
            for (; next != missing.end() && next->first == q; ++next) {
                const int r = next->second;
                added |= !areOnOneLoop(p, q, r) && AddTriangle(band, {p, q, r});
            }
        }
    }
}
