#include "engine/geometry/surface_crossing.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numeric>
#include <optional>
#include <tuple>
#include <utility>

#include "engine/geometry/close_faces.h"
#include "engine/geometry/surface_sides.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/weld.h"

namespace {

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

// An edge between two places of a surface.
struct EdgeSide {
    const Surface& surface;
    const GridSurface& grid;
    int a, b;
};
// The face of the other surface that it goes through.
struct FaceSide {
    const Surface& surface;
    const GridSurface& grid;
    int face;
};

Vec3 FindMeetingPoint(EdgeSide edge, const FaceSide& other, double tolerance) {
    if (edge.a > edge.b) {
        std::swap(edge.a, edge.b); // so that it rounds the same way from either side
    }
    const Real3 start(edge.surface.positions[edge.a]), end(edge.surface.positions[edge.b]);
    const FaceVertices& face = other.surface.faces[other.face];
    const Real3 origin(other.surface.positions[face[0]]);
    const Real3 normal = NormalOf(other.surface, face);
    double before = Dot(start - origin, normal), after = Dot(end - origin, normal);
    if (std::fabs(before - after) <= 4 * tolerance) {
        // The edge runs along the plane: only the moved surfaces tell where they meet.
        const auto exact = [](const GridPoint& p) { return Real3(p.x, p.y, p.z); };
        const GridFace onGrid = other.grid.Face(other.face);
        const Real3 gridNormal = Cross(exact(onGrid[1] - onGrid[0]), exact(onGrid[2] - onGrid[0]));
        before = Dot(exact(edge.grid[edge.a] - onGrid[0]), gridNormal);
        after = Dot(exact(edge.grid[edge.b] - onGrid[0]), gridNormal);
    }
    const double along = before != after ? std::clamp(before / (before - after), 0.0, 1.0) : 0.5;
    return Narrow(start * (1 - along) + end * along);
}

// The stretch of the line in two faces, if they cross.
std::optional<Seam> FindSeam(const FacePair& pair, const ComparedSurfaces& compared) {
    const ExactTests& tests = compared.tests;
    const FaceVertices& corners = compared.surface.faces[pair.face];
    const FaceVertices& cutterCorners = compared.cutter.faces[pair.cutterFace];
    const GridFace face = compared.surfaceGrid.Face(pair.face);
    const GridFace cutterFace = compared.cutterGrid.Face(pair.cutterFace);
    std::array<int, 3> sides, cutterSides;
    for (int corner = 0; corner < 3; corner++) {
        sides[corner] = tests.SideOfCutterFace(face[corner], cutterFace);
        cutterSides[corner] = tests.SideOfSurfaceFace(cutterFace[corner], face);
    }
    const auto onOneSide = [](const std::array<int, 3>& all) {
        return all[0] != 0 && all[0] == all[1] && all[1] == all[2];
    };
    if (onOneSide(sides) || onOneSide(cutterSides)) {
        return {};
    }

    // Two edges of the six go through the other face. Where the face's outline goes behind the
    // cutter, the line arrives; where it comes out, the line leaves.
    Seam seam = {pair.face, pair.cutterFace, {}, {}};
    int ends = 0;
    for (int edge = 0; edge < 3; edge++) {
        const int next = (edge + 1) % 3;
        if (sides[edge] != sides[next] && tests.PassesWithin(face[edge], face[next], cutterFace)) {
            const int a = corners[edge], b = corners[next];
            Meeting& end = sides[edge] > 0 ? seam.to : seam.from;
            end.a = std::min(a, b);
            end.b = std::max(a, b);
            end.step = a < b ? sides[edge] : -sides[edge];
            end.position = FindMeetingPoint({compared.surface, compared.surfaceGrid, a, b},
                                            {compared.cutter, compared.cutterGrid, pair.cutterFace},
                                            compared.tolerance);
            ends++;
        }
        if (cutterSides[edge] != cutterSides[next] &&
            tests.CutterPassesWithin(cutterFace[edge], cutterFace[next], face)) {
            Meeting& end = cutterSides[edge] > 0 ? seam.from : seam.to;
            end.position = FindMeetingPoint(
                {compared.cutter, compared.cutterGrid, cutterCorners[edge], cutterCorners[next]},
                {compared.surface, compared.surfaceGrid, pair.face}, compared.tolerance);
            ends++;
        }
    }
    return ends == 2 ? std::optional(seam) : std::nullopt;
}

std::vector<Seam> FindSeams(const std::vector<FacePair>& pairs, ComparedSurfaces& compared) {
    std::vector<char> wanted(compared.surface.positions.size());
    std::vector<char> wantedOfCutter(compared.cutter.positions.size());
    for (const auto& [face, cutterFace] : pairs) {
        for (int corner = 0; corner < 3; corner++) {
            wanted[compared.surface.faces[face][corner]] = 1;
            wantedOfCutter[compared.cutter.faces[cutterFace][corner]] = 1;
        }
    }
    compared.surfaceGrid.Prepare(std::move(wanted));
    compared.cutterGrid.Prepare(std::move(wantedOfCutter));
    const auto collect = [&](int begin, int end, std::vector<Seam>& found) {
        for (int i = begin; i < end; i++) {
            if (const std::optional<Seam> seam = FindSeam(pairs[i], compared)) {
                found.push_back(*seam);
            }
        }
    };
    return CollectInOrder<Seam>(static_cast<int>(pairs.size()), 256, collect);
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
void BuildLine(const std::vector<Seam>& seams, const ComparedSurfaces& compared,
               SurfaceCrossing& crossing) {
    const Surface &surface = compared.surface, &cutter = compared.cutter;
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
    const std::vector<int> pointOf = merger.Merge(2 * compared.tolerance, crossing.points);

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

} // namespace

std::span<const EdgePoint> PointsOnEdge(const std::vector<EdgePoint>& sorted, int a, int b) {
    const EdgePoint wanted = {std::min(a, b), std::max(a, b)};
    const auto [first, last] = std::equal_range(
        sorted.begin(), sorted.end(), wanted,
        [](const EdgePoint& p, const EdgePoint& q) { return EdgeOf(p) < EdgeOf(q); });
    return {first, last};
}

SurfaceCrossing FindCrossing(const Surface& surface, const Surface& cutter,
                             const CrossingRules& rules, JobControl* control) {
    assert(cutter.isClosed);
    SurfaceCrossing crossing;
    ComparedSurfaces compared(surface, cutter, rules);
    const std::vector<FacePair> pairs = FindClosePairs(surface, cutter, compared.margin);
    if (IsCancelled(control)) {
        return crossing;
    }
    const std::vector<Seam> seams = FindSeams(pairs, compared);
    if (IsCancelled(control)) {
        return crossing;
    }
    BuildLine(seams, compared, crossing);
    SortEdgePoints(crossing.edgePoints);
    crossing.behind = CountTimesBehind(compared, crossing);
    AddPointsBesideEdges(surface, 2 * rules.tolerance, crossing);
    SortEdgePoints(crossing.edgePoints);
    return crossing;
}
