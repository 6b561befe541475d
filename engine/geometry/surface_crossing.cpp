#include "engine/geometry/surface_crossing.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <numeric>
#include <tuple>
#include <utility>

#include "engine/geometry/box_tree.h"
#include "engine/geometry/cell_mask.h"
#include "engine/geometry/grid_points.h"
#include "engine/geometry/real3.h"
#include "engine/mesh/weld.h"

namespace {

Real3 FaceNormal(const Surface& surface, const FaceVertices& face) {
    const Real3 a = Real3(surface.positions[face[0]]);
    return Unit(
        Cross(Real3(surface.positions[face[1]]) - a, Real3(surface.positions[face[2]]) - a));
}

// ---- The surfaces on the grid

// No place moves farther than this many times the distance, however sharp its corner is.
constexpr double farthestMove = 8;

// How a place has to move so that every plane that meets there moves by 1 along its normal, as far
// as that is possible.
Real3 FindMove(std::span<const Real3> normals) {
    Real3 move;
    constexpr int rounds = 16;
    for (int round = 0; round < rounds; round++) {
        bool settled = true;
        for (const Real3& normal : normals) {
            const double missing = 1 - Dot(normal, move);
            if (missing > 0.01) {
                move = move + normal * missing;
                settled = false;
            }
        }
        if (settled) {
            break;
        }
    }
    const double length = Length(move);
    return length > farthestMove ? move * (farthestMove / length) : move;
}

// The places of a surface on the grid. One that moves has to be told first which are needed.
class GridSurface {
public:
    // Moves by this length along the normals; 0: stays.
    GridSurface(const Surface& surface, const PointGrid& grid, double moveLength)
        : surface(surface), grid(grid), moveLength(moveLength) {
        if (moveLength != 0) {
            moved.resize(surface.positions.size());
            isMoved.resize(surface.positions.size());
        }
    }

    const GridPoint operator[](int place) const {
        return moveLength == 0 ? grid.Place(Real3(surface.positions[place])) : moved[place];
    }

    void Prepare(const std::vector<int>& places) {
        if (moveLength == 0) {
            return;
        }
        std::vector<char> wanted(surface.positions.size());
        for (const int place : places) {
            wanted[place] = !isMoved[place];
        }
        struct Corner {
            int place;
            Real3 normal;
        };
        std::vector<Corner> corners = CollectInOrder<Corner>(
            static_cast<int>(surface.faces.size()), parallelGrain,
            [&](int begin, int end, std::vector<Corner>& found) {
                for (int i = begin; i < end; i++) {
                    const FaceVertices& face = surface.faces[i];
                    if (IsFlatFace(face) ||
                        !(wanted[face[0]] || wanted[face[1]] || wanted[face[2]])) {
                        continue;
                    }
                    const Real3 normal = FaceNormal(surface, face);
                    for (const int place : face) {
                        if (wanted[place]) {
                            found.push_back({place, normal});
                        }
                    }
                }
            });
        std::stable_sort(corners.begin(), corners.end(),
                         [](const Corner& a, const Corner& b) { return a.place < b.place; });
        std::vector<Real3> normals;
        for (size_t i = 0; i < corners.size(); i++) {
            normals.push_back(corners[i].normal);
            if (i + 1 < corners.size() && corners[i + 1].place == corners[i].place) {
                continue;
            }
            const int place = corners[i].place;
            moved[place] =
                grid.Place(Real3(surface.positions[place]) + FindMove(normals) * moveLength);
            isMoved[place] = 1;
            normals.clear();
        }
    }

private:
    const Surface& surface;
    const PointGrid& grid;
    double moveLength;
    PackedArray<GridPoint> moved;
    std::vector<char> isMoved;
};

// ---- Exact tests between the two surfaces

using GridFace = std::array<GridPoint, 3>;

GridFace FaceOnGrid(const GridSurface& surface, const FaceVertices& face) {
    return {surface[face[0]], surface[face[1]], surface[face[2]]};
}

// Where they tie, the surface that moves counts as moved by one more step, which is immeasurably
// small: along x, and much less along y, and much less again along z.
class ExactTests {
public:
    explicit ExactTests(MovedSurface moved) : cutterStep(moved == MovedSurface::Surface ? -1 : 1) {}

    // 1: the surface's point lies in front of the cutter's face, -1: behind it.
    int SideOfCutterFace(const GridPoint& point, const GridFace& cutterFace) const {
        return SideOfFace(point, cutterFace, -cutterStep);
    }
    int SideOfSurfaceFace(const GridPoint& cutterPoint, const GridFace& face) const {
        return SideOfFace(cutterPoint, face, cutterStep);
    }

    // Whether an edge that goes from one side of a plane to the other goes through the face there.
    bool PassesWithin(const GridPoint& a, const GridPoint& b, const GridFace& cutterFace) const {
        const int side = PassingSide(a, b, cutterFace[0], cutterFace[1]);
        return PassingSide(a, b, cutterFace[1], cutterFace[2]) == side &&
               PassingSide(a, b, cutterFace[2], cutterFace[0]) == side;
    }
    bool CutterPassesWithin(const GridPoint& cutterA, const GridPoint& cutterB,
                            const GridFace& face) const {
        const int side = PassingSide(face[0], face[1], cutterA, cutterB);
        return PassingSide(face[1], face[2], cutterA, cutterB) == side &&
               PassingSide(face[2], face[0], cutterA, cutterB) == side;
    }

    // 1: the way from a to b goes behind the cutter through this face, -1: it comes out, 0:
    // neither.
    int StepThrough(const GridPoint& a, const GridPoint& b, const GridFace& cutterFace) const {
        const int sideOfA = SideOfCutterFace(a, cutterFace);
        const bool passes =
            sideOfA != SideOfCutterFace(b, cutterFace) && PassesWithin(a, b, cutterFace);
        return passes ? sideOfA : 0;
    }

private:
    static int SideOfFace(const GridPoint& point, const GridFace& face, int pointStep) {
        const GridPoint side1 = face[1] - face[0], side2 = face[2] - face[0];
        const int side = SignOfVolume(point - face[0], side1, side2);
        return side != 0 ? side : pointStep * SignOfCross(side1, side2);
    }

    // On which side an edge of the surface passes an edge of the cutter.
    int PassingSide(const GridPoint& a, const GridPoint& b, const GridPoint& cutterA,
                    const GridPoint& cutterB) const {
        const int side = SignOfVolume(cutterA - a, b - a, cutterB - cutterA);
        return side != 0 ? side : cutterStep * SignOfCross(b - a, cutterB - cutterA);
    }

    int cutterStep; // 1: the cutter takes the small step, -1: the surface
};

// ---- Pairs of faces that cross

struct FacePair {
    int face, cutterFace;
};

// Faces whose boxes meet and whose planes don't keep them farther apart than the margin.
bool MayCross(const Surface& surface, const FaceVertices& face, const Surface& other,
              const FaceVertices& otherFace, double margin) {
    const Real3 normal = FaceNormal(surface, face);
    const Real3 origin = Real3(surface.positions[face[0]]);
    double lowest = std::numeric_limits<double>::infinity(), highest = -lowest;
    for (const int place : otherFace) {
        const double distance = Dot(Real3(other.positions[place]) - origin, normal);
        lowest = std::min(lowest, distance);
        highest = std::max(highest, distance);
    }
    return lowest <= margin && highest >= -margin;
}

PositionBox WidenedBox(const PositionBox& box, float margin) {
    const Vec3 room = {margin, margin, margin};
    return {box.min - room, box.max + room};
}

// The faces of a surface that may meet others, by a coarse picture of where those lie.
std::vector<int> SelectFacesNear(const Surface& surface, const CellMask& others, float margin) {
    return CollectInOrder<int>(
        static_cast<int>(surface.faces.size()), parallelGrain,
        [&](int begin, int end, std::vector<int>& found) {
            for (int i = begin; i < end; i++) {
                if (!IsFlatFace(surface.faces[i]) &&
                    others.Meets(WidenedBox(BoundsOfFace(surface, i), margin))) {
                    found.push_back(i);
                }
            }
        });
}

template <typename FaceAt>
CellMask DrawMask(const Surface& surface, const PositionBox& region, int count, FaceAt faceAt) {
    CellMask mask(region);
    ParallelFor(count, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            mask.Add(BoundsOfFace(surface, faceAt(i)));
        }
    });
    return mask;
}

std::vector<FacePair> FindClosePairs(const Surface& surface, const Surface& cutter, float margin) {
    const PositionBox region = WidenedBox(FindPositionBox(cutter.positions), margin);
    const CellMask cutterMask =
        DrawMask(cutter, region, static_cast<int>(cutter.faces.size()), [](int i) { return i; });
    const std::vector<int> faces = SelectFacesNear(surface, cutterMask, margin);
    const CellMask mask =
        DrawMask(surface, region, static_cast<int>(faces.size()), [&](int i) { return faces[i]; });
    const std::vector<int> cutterFaces = SelectFacesNear(cutter, mask, margin);

    std::vector<PositionBox> boxes;
    for (const int face : cutterFaces) {
        boxes.push_back(WidenedBox(BoundsOfFace(cutter, face), margin));
    }
    const BoxTree tree = BuildBoxTree(boxes);
    return CollectInOrder<FacePair>(
        static_cast<int>(faces.size()), 256, [&](int begin, int end, std::vector<FacePair>& found) {
            for (int i = begin; i < end; i++) {
                const FaceVertices& face = surface.faces[faces[i]];
                ForEachFaceInBounds(tree, BoundsOfFace(surface, faces[i]), [&](int number) {
                    const FaceVertices& cutterFace = cutter.faces[cutterFaces[number]];
                    if (MayCross(surface, face, cutter, cutterFace, margin) &&
                        MayCross(cutter, cutterFace, surface, face, margin)) {
                        found.push_back({faces[i], cutterFaces[number]});
                    }
                });
            }
        });
}

// Where an edge goes through a face of the other surface.
struct Meeting {
    int a = -1, b = -1; // places of the surface's edge, a < b; -1: it is the cutter's
    int step = 0;       // from a to b
    Vec3 position;
};

struct Seam {
    int face, cutterFace;
    Meeting from, to;
};

// The point between a and b where the edge meets the face.
Vec3 FindMeetingPoint(const Surface& edgeSurface, const GridSurface& edgeGrid, int a, int b,
                      const Surface& faceSurface, const GridFace& gridFace,
                      const FaceVertices& face, double tolerance) {
    if (a > b) {
        std::swap(a, b); // so that it rounds the same way from either side
    }
    const Real3 start = Real3(edgeSurface.positions[a]), end = Real3(edgeSurface.positions[b]);
    const Real3 origin = Real3(faceSurface.positions[face[0]]);
    const Real3 normal = FaceNormal(faceSurface, face);
    double before = Dot(start - origin, normal), after = Dot(end - origin, normal);
    if (std::fabs(before - after) <= 4 * tolerance) {
        // The edge runs along the plane: only the moved surfaces tell where they meet.
        const auto exact = [](const GridPoint& p) { return Real3(p.x, p.y, p.z); };
        const Real3 gridNormal =
            Cross(exact(gridFace[1] - gridFace[0]), exact(gridFace[2] - gridFace[0]));
        before = Dot(exact(edgeGrid[a] - gridFace[0]), gridNormal);
        after = Dot(exact(edgeGrid[b] - gridFace[0]), gridNormal);
    }
    const double along = before != after ? std::clamp(before / (before - after), 0.0, 1.0) : 0.5;
    return Narrow(start * (1 - along) + end * along);
}

std::vector<Seam> FindSeams(const std::vector<FacePair>& pairs, const Surface& surface,
                            const GridSurface& surfaceGrid, const Surface& cutter,
                            const GridSurface& cutterGrid, const ExactTests& tests,
                            double tolerance) {
    return CollectInOrder<Seam>(
        static_cast<int>(pairs.size()), 256, [&](int begin, int end, std::vector<Seam>& found) {
            for (int i = begin; i < end; i++) {
                const auto [faceNumber, cutterFaceNumber] = pairs[i];
                const FaceVertices& face = surface.faces[faceNumber];
                const FaceVertices& cutterFace = cutter.faces[cutterFaceNumber];
                const GridFace gridFace = FaceOnGrid(surfaceGrid, face);
                const GridFace gridCutterFace = FaceOnGrid(cutterGrid, cutterFace);
                std::array<int, 3> sides, cutterSides;
                for (int corner = 0; corner < 3; corner++) {
                    sides[corner] = tests.SideOfCutterFace(gridFace[corner], gridCutterFace);
                    cutterSides[corner] = tests.SideOfSurfaceFace(gridCutterFace[corner], gridFace);
                }
                const auto onOneSide = [](const std::array<int, 3>& all) {
                    return all[0] != 0 && all[0] == all[1] && all[1] == all[2];
                };
                if (onOneSide(sides) || onOneSide(cutterSides)) {
                    continue;
                }

                // Two edges of the six go through the other face. Where the face's outline goes
                // behind the cutter, the line arrives; where it comes out, the line leaves.
                Seam seam = {faceNumber, cutterFaceNumber, {}, {}};
                int ends = 0;
                for (int edge = 0; edge < 3; edge++) {
                    const int next = (edge + 1) % 3;
                    if (sides[edge] != sides[next] &&
                        tests.PassesWithin(gridFace[edge], gridFace[next], gridCutterFace)) {
                        Meeting& end = sides[edge] > 0 ? seam.to : seam.from;
                        end.a = std::min(face[edge], face[next]);
                        end.b = std::max(face[edge], face[next]);
                        end.step = face[edge] < face[next] ? sides[edge] : -sides[edge];
                        end.position =
                            FindMeetingPoint(surface, surfaceGrid, face[edge], face[next], cutter,
                                             gridCutterFace, cutterFace, tolerance);
                        ends++;
                    }
                    if (cutterSides[edge] != cutterSides[next] &&
                        tests.CutterPassesWithin(gridCutterFace[edge], gridCutterFace[next],
                                                 gridFace)) {
                        Meeting& end = cutterSides[edge] > 0 ? seam.from : seam.to;
                        end.position =
                            FindMeetingPoint(cutter, cutterGrid, cutterFace[edge], cutterFace[next],
                                             surface, gridFace, face, tolerance);
                        ends++;
                    }
                }
                if (ends == 2) {
                    found.push_back(seam);
                }
            }
        });
}

// ---- Points: where the line's ends meet each other or a corner of either surface, they are one

class PointMerger {
public:
    void Add(const Vec3& position, bool isCorner) { entries.push_back({position, !isCorner}); }

    // Gives each added position its point. Corners come first and attract the others, whichever
    // surface they belong to, and the lowest position wins: so both roles give the same points.
    std::vector<int> Merge(double distance, std::vector<Vec3>& points) {
        std::vector<int> order(entries.size());
        std::iota(order.begin(), order.end(), 0);
        const auto key = [&](int i) {
            const Vec3& p = entries[i].position;
            return std::tuple(entries[i].isMeeting, p.x, p.y, p.z);
        };
        std::sort(order.begin(), order.end(), [&](int a, int b) { return key(a) < key(b); });

        Object3D places; // of the different entries
        std::vector<int> placeOf(entries.size());
        for (size_t i = 0; i < order.size(); i++) {
            if (i == 0 || key(order[i - 1]) < key(order[i])) {
                SetPosition(places.vertices.emplace_back(), entries[order[i]].position);
            }
            placeOf[order[i]] = VertexCount(places) - 1;
        }
        WeldRules rules;
        rules.distanceSquared = static_cast<float>(distance * distance);
        const std::vector<int> targets = FindWeldTargets(places, rules);

        std::vector<int> pointOfPlace(targets.size());
        for (size_t i = 0; i < targets.size(); i++) {
            if (targets[i] == static_cast<int>(i)) {
                pointOfPlace[i] = static_cast<int>(points.size());
                points.push_back(Position(places.vertices[i]));
            } else {
                pointOfPlace[i] = pointOfPlace[targets[i]];
            }
        }
        for (int& place : placeOf) {
            place = pointOfPlace[place];
        }
        return placeOf;
    }

private:
    struct Entry {
        Vec3 position;
        bool isMeeting;
    };
    std::vector<Entry> entries;
};

// How far along the edge a point lies, and how far from it.
struct PlaceOnEdge {
    double along, distance;
};
PlaceOnEdge FindPlaceOnEdge(const Surface& surface, int a, int b, const Vec3& point) {
    const Real3 start = Real3(surface.positions[a]);
    const Real3 edge = Real3(surface.positions[b]) - start;
    const Real3 offset = Real3(point) - start;
    const double lengthSquared = Dot(edge, edge);
    const double along = lengthSquared > 0 ? Dot(offset, edge) / lengthSquared : 0;
    return {along, Length(offset - edge * along)};
}

auto EdgeOf(const EdgePoint& point) {
    return std::pair(point.a, point.b);
}

// Gives the crossing its points, its seams and the points on the surface's edges.
void BuildLine(const std::vector<Seam>& seams, const Surface& surface, const Surface& cutter,
               double tolerance, SurfaceCrossing& crossing) {
    const double mergeDistance = 2 * tolerance;
    PointMerger merger;
    std::vector<int> surfacePlaces, cutterPlaces;
    for (const Seam& seam : seams) {
        const FaceVertices& face = surface.faces[seam.face];
        const FaceVertices& cutterFace = cutter.faces[seam.cutterFace];
        surfacePlaces.insert(surfacePlaces.end(), face.begin(), face.end());
        cutterPlaces.insert(cutterPlaces.end(), cutterFace.begin(), cutterFace.end());
    }
    for (std::vector<int>* places : {&surfacePlaces, &cutterPlaces}) {
        std::sort(places->begin(), places->end());
        places->erase(std::unique(places->begin(), places->end()), places->end());
    }
    for (const int place : surfacePlaces) {
        merger.Add(surface.positions[place], true);
    }
    for (const int place : cutterPlaces) {
        merger.Add(cutter.positions[place], true);
    }
    for (const Seam& seam : seams) {
        merger.Add(seam.from.position, false);
        merger.Add(seam.to.position, false);
    }
    const std::vector<int> pointOf = merger.Merge(mergeDistance, crossing.points);

    for (size_t i = 0; i < surfacePlaces.size(); i++) {
        crossing.placePoints.push_back({surfacePlaces[i], pointOf[i]});
    }
    const size_t firstMeeting = surfacePlaces.size() + cutterPlaces.size();
    struct EdgeMeeting {
        EdgePoint point;
        int cutterFace;
    };
    std::vector<EdgeMeeting> meetings;
    for (size_t i = 0; i < seams.size(); i++) {
        const int from = pointOf[firstMeeting + 2 * i], to = pointOf[firstMeeting + 2 * i + 1];
        crossing.seams.push_back({seams[i].face, from, to});
        for (const auto& [end, point] :
             {std::pair(&seams[i].from, from), std::pair(&seams[i].to, to)}) {
            if (end->a >= 0) {
                const double along =
                    FindPlaceOnEdge(surface, end->a, end->b, crossing.points[point]).along;
                meetings.push_back(
                    {{end->a, end->b, along, point, end->step}, seams[i].cutterFace});
            }
        }
    }
    // Each face at an edge found the same points on it.
    const auto key = [](const EdgeMeeting& meeting) {
        return std::tuple(meeting.point.a, meeting.point.b, meeting.cutterFace);
    };
    std::sort(meetings.begin(), meetings.end(),
              [&](const EdgeMeeting& a, const EdgeMeeting& b) { return key(a) < key(b); });
    for (size_t i = 0; i < meetings.size(); i++) {
        if (i == 0 || key(meetings[i - 1]) != key(meetings[i])) {
            crossing.edgePoints.push_back(meetings[i].point);
        }
    }
}

void SortEdgePoints(std::vector<EdgePoint>& points) {
    const auto key = [](const EdgePoint& p) {
        return std::tuple(p.a, p.b, p.along, p.point, p.step);
    };
    std::sort(points.begin(), points.end(),
              [&](const EdgePoint& a, const EdgePoint& b) { return key(a) < key(b); });
}

// Where the line runs along an edge, the edge takes its points too. Nothing is then left between
// the two but strips without width, which vanish.
void AddPointsBesideEdges(const Surface& surface, double distance, SurfaceCrossing& crossing) {
    std::vector<EdgePoint> added;
    for (const CrossingSeam& seam : crossing.seams) {
        const FaceVertices& face = surface.faces[seam.face];
        for (int edge = 0; edge < 3; edge++) {
            const int a = std::min(face[edge], face[(edge + 1) % 3]);
            const int b = std::max(face[edge], face[(edge + 1) % 3]);
            for (const int point : {seam.from, seam.to}) {
                const auto [along, apart] = FindPlaceOnEdge(surface, a, b, crossing.points[point]);
                if (along > 0 && along < 1 && apart < distance) {
                    added.push_back({a, b, along, point, 0});
                }
            }
        }
    }
    SortEdgePoints(added);
    added.erase(std::unique(added.begin(), added.end(),
                            [](const EdgePoint& a, const EdgePoint& b) {
                                return EdgeOf(a) == EdgeOf(b) && a.point == b.point;
                            }),
                added.end());
    crossing.edgePoints.insert(crossing.edgePoints.end(), added.begin(), added.end());
}

// ---- What lies behind the cutter

// Places that the crossing line doesn't part. Any thread may join them; the lowest place of a group
// stands for it.
class PlaceGroups {
public:
    explicit PlaceGroups(int placeCount) : parents(placeCount) {
        ParallelFor(placeCount, parallelGrain, [&](int begin, int end) {
            std::iota(parents.begin() + begin, parents.begin() + end, begin);
        });
    }

    int Find(int place) {
        for (;;) {
            const int parent = At(place).load(std::memory_order_relaxed);
            if (parent == place) {
                return place;
            }
            const int next = At(parent).load(std::memory_order_relaxed);
            At(place).store(next, std::memory_order_relaxed);
            place = next;
        }
    }

    void Join(int a, int b) {
        for (;;) {
            a = Find(a);
            b = Find(b);
            if (a == b) {
                return;
            }
            if (a < b) {
                std::swap(a, b);
            }
            int expected = a;
            if (At(a).compare_exchange_strong(expected, b, std::memory_order_relaxed)) {
                return;
            }
        }
    }

private:
    std::atomic_ref<int> At(int place) { return std::atomic_ref<int>(parents[place]); }

    PackedArray<int> parents;
};

class BehindFinder {
public:
    BehindFinder(const Surface& surface, const SurfaceCrossing& crossing)
        : surface(surface),
          crossing(crossing),
          groups(static_cast<int>(surface.positions.size())) {}

    // Places whose side has to be found by CountBehind, one for each part of the surface.
    const std::vector<int>& FindSeeds() {
        const int faceCount = static_cast<int>(surface.faces.size());
        std::vector<char> isCrossed(faceCount);
        for (const CrossingSeam& seam : crossing.seams) {
            isCrossed[seam.face] = 1;
        }
        ParallelFor(faceCount, parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                if (!isCrossed[i] && !IsFlatFace(surface.faces[i])) {
                    const auto [a, b, c] = surface.faces[i];
                    groups.Join(a, b);
                    groups.Join(b, c);
                }
            }
        });
        for (size_t i = 0; i < crossing.seams.size(); i++) {
            if (i > 0 && crossing.seams[i].face == crossing.seams[i - 1].face) {
                continue;
            }
            const FaceVertices& face = surface.faces[crossing.seams[i].face];
            for (int edge = 0; edge < 3; edge++) {
                const int a = std::min(face[edge], face[(edge + 1) % 3]);
                const int b = std::max(face[edge], face[(edge + 1) % 3]);
                const std::span<const EdgePoint> points = PointsOnEdge(crossing.edgePoints, a, b);
                if (points.empty()) {
                    groups.Join(a, b);
                } else {
                    int step = 0;
                    for (const EdgePoint& point : points) {
                        step += point.step;
                    }
                    links.push_back({a, b, step});
                    links.push_back({b, a, -step});
                }
            }
        }
        for (Link& link : links) {
            link = {groups.Find(link.from), groups.Find(link.to), link.step};
        }
        std::sort(links.begin(), links.end(),
                  [](const Link& a, const Link& b) { return a.from < b.from; });

        // Every group that faces use, in the order of their numbers.
        std::vector<char> isUsed(surface.positions.size());
        ParallelFor(faceCount, parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                if (!IsFlatFace(surface.faces[i])) {
                    std::atomic_ref<char>(isUsed[groups.Find(surface.faces[i][0])])
                        .store(1, std::memory_order_relaxed);
                }
            }
        });
        // Through crossed faces alone a group may be reached too.
        for (const Link& link : links) {
            isUsed[link.from] = 1;
        }
        relative.assign(surface.positions.size(), 0);
        seedOf.assign(surface.positions.size(), -1);
        for (const int group : SelectNumbers(static_cast<int>(isUsed.size()),
                                             [&](int i) { return isUsed[i] != 0; })) {
            if (seedOf[group] < 0) {
                Spread(group);
                seeds.push_back(group);
            }
        }
        return seeds;
    }

    // Takes how often each seed lies behind the cutter.
    PackedArray<int> Finish(const std::vector<int>& behindOfSeed) {
        PackedArray<int> behind(surface.positions.size());
        ParallelFor(static_cast<int>(behind.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                const int group = groups.Find(i);
                behind[i] = seedOf[group] < 0 ? 0 : behindOfSeed[seedOf[group]] + relative[group];
            }
        });
        return behind;
    }

private:
    // An edge that crosses the cutter, between the groups of its ends.
    struct Link {
        int from, to, step;
    };

    void Spread(int firstGroup) {
        const int seed = static_cast<int>(seeds.size());
        seedOf[firstGroup] = seed;
        std::vector<int> open = {firstGroup};
        while (!open.empty()) {
            const int group = open.back();
            open.pop_back();
            auto link = std::lower_bound(
                links.begin(), links.end(), group,
                [](const Link& candidate, int number) { return candidate.from < number; });
            for (; link != links.end() && link->from == group; ++link) {
                if (seedOf[link->to] < 0) {
                    seedOf[link->to] = seed;
                    relative[link->to] = relative[group] + link->step;
                    open.push_back(link->to);
                }
            }
        }
    }

    const Surface& surface;
    const SurfaceCrossing& crossing;
    PlaceGroups groups;
    std::vector<Link> links;
    std::vector<int> seeds;
    std::vector<int> seedOf;   // of each group; -1: none
    std::vector<int> relative; // to its seed
};

// A ray along x from one of some places, and a face of the cutter that it may meet.
struct RayFace {
    int place, face; // the place by its position in the list
};

std::vector<RayFace> FindRayFaces(const std::vector<int>& places, const Surface& surface,
                                  const Surface& cutter, float margin) {
    const auto rayFrom = [&](int place) {
        const Vec3& p = surface.positions[place];
        PositionBox ray = WidenedBox({p, p}, margin);
        ray.max.x = std::numeric_limits<float>::infinity();
        return ray;
    };
    // For a few rays a look at every face is quicker than the tree.
    constexpr size_t fewRays = 8;
    if (places.size() > fewRays) {
        const BoxTree tree = BuildBoxTree(cutter);
        return CollectInOrder<RayFace>(static_cast<int>(places.size()), 64,
                                       [&](int begin, int end, std::vector<RayFace>& found) {
                                           for (int i = begin; i < end; i++) {
                                               ForEachFaceInBounds(tree, rayFrom(places[i]),
                                                                   [&](int face) {
                                                                       found.push_back({i, face});
                                                                   });
                                           }
                                       });
    }
    return CollectInOrder<RayFace>(
        static_cast<int>(cutter.faces.size()), parallelGrain,
        [&](int begin, int end, std::vector<RayFace>& found) {
            for (int i = 0; i < static_cast<int>(places.size()); i++) {
                const PositionBox ray = rayFrom(places[i]);
                for (int face = begin; face < end; face++) {
                    const PositionBox box = BoundsOfFace(cutter, face);
                    if (BoxesOverlap(box.min, box.max, ray.min, ray.max) &&
                        !IsFlatFace(cutter.faces[face])) {
                        found.push_back({i, face});
                    }
                }
            }
        });
}

// How often each place of the surface lies behind the cutter, by the faces that a ray along x meets
// on its way out.
std::vector<int> CountBehind(const std::vector<int>& places, const Surface& surface,
                             GridSurface& surfaceGrid, const Surface& cutter,
                             GridSurface& cutterGrid, const ExactTests& tests, float margin) {
    const std::vector<RayFace> rayFaces = FindRayFaces(places, surface, cutter, margin);
    std::vector<int> cutterPlaces;
    for (const RayFace& rayFace : rayFaces) {
        const FaceVertices& face = cutter.faces[rayFace.face];
        cutterPlaces.insert(cutterPlaces.end(), face.begin(), face.end());
    }
    surfaceGrid.Prepare(places);
    cutterGrid.Prepare(cutterPlaces);

    // Far outside a surface that is turned inside out everything lies behind it.
    std::vector<int> behind(places.size(), EnclosedVolume(cutter) < 0 ? 1 : 0);
    for (const RayFace& rayFace : rayFaces) {
        const GridPoint start = surfaceGrid[places[rayFace.place]];
        const GridPoint end = {beyondGrid, start.y, start.z};
        behind[rayFace.place] -=
            tests.StepThrough(start, end, FaceOnGrid(cutterGrid, cutter.faces[rayFace.face]));
    }
    return behind;
}

} // namespace

std::span<const EdgePoint> PointsOnEdge(const std::vector<EdgePoint>& sorted, int a, int b) {
    const EdgePoint wanted = {std::min(a, b), std::max(a, b)};
    const auto [first, last] = std::equal_range(
        sorted.begin(), sorted.end(), wanted,
        [](const EdgePoint& p, const EdgePoint& q) { return EdgeOf(p) < EdgeOf(q); });
    return {first, last};
}

SurfaceCrossing FindCrossing(const Surface& surface, const Surface& cutter,
                             const CrossingRules& rules, const JobControl* control) {
    const auto isCancelled = [control] { return control != nullptr && control->cancelled; };
    SurfaceCrossing crossing;
    const auto margin = static_cast<float>(farthestMove * rules.distance + 2 * rules.tolerance);
    const PointGrid grid = MakePointGrid(
        std::max(FarthestCoordinate(surface), FarthestCoordinate(cutter)) + double{margin});
    const auto moveOf = [&](MovedSurface which) {
        return rules.moved == which ? rules.direction * rules.distance : 0;
    };
    GridSurface surfaceGrid(surface, grid, moveOf(MovedSurface::Surface));
    GridSurface cutterGrid(cutter, grid, moveOf(MovedSurface::Cutter));

    const ExactTests tests(rules.moved);

    const std::vector<FacePair> pairs = FindClosePairs(surface, cutter, margin);
    if (isCancelled()) {
        return crossing;
    }
    std::vector<int> surfacePlaces, cutterPlaces;
    for (const auto& [face, cutterFace] : pairs) {
        surfacePlaces.insert(surfacePlaces.end(), surface.faces[face].begin(),
                             surface.faces[face].end());
        cutterPlaces.insert(cutterPlaces.end(), cutter.faces[cutterFace].begin(),
                            cutter.faces[cutterFace].end());
    }
    surfaceGrid.Prepare(surfacePlaces);
    cutterGrid.Prepare(cutterPlaces);
    const std::vector<Seam> seams =
        FindSeams(pairs, surface, surfaceGrid, cutter, cutterGrid, tests, rules.tolerance);
    if (isCancelled()) {
        return crossing;
    }

    BuildLine(seams, surface, cutter, rules.tolerance, crossing);
    SortEdgePoints(crossing.edgePoints);
    BehindFinder finder(surface, crossing);
    crossing.behind = finder.Finish(
        CountBehind(finder.FindSeeds(), surface, surfaceGrid, cutter, cutterGrid, tests, margin));
    AddPointsBesideEdges(surface, 2 * rules.tolerance, crossing);
    SortEdgePoints(crossing.edgePoints);
    return crossing;
}
