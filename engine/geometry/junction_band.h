#pragma once

// A band of triangles that grows between open loops, and the tests that a new triangle has to pass.
// Every corner is a point of a loop, so the band knows its sides by their points' numbers.

#include <array>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "engine/geometry/boundary_loops.h"
#include "engine/geometry/box_tree.h"
#include "platform/jobs/jobs.h"

struct Object3D;

struct JunctionPoint {
    Vec3 position;
    Vec3 normal;   // of the object whose border it lies on
    int place = 0; // points that coincide have the same
};

struct JunctionLoop {
    int first = 0, count = 0; // of the band's points

    // The point at this position of the loop, which goes on from the last to the first.
    int At(int position) const { return first + (position % count + count) % count; }
};

using JunctionTriangle = std::array<int, 3>; // points
using TriangleCorners = std::array<Vec3, 3>;

struct JunctionBand {
    // The sides of a triangle at one of its corners lead to these places.
    struct Sides {
        int next = 0, previous = 0;
    };

    std::vector<JunctionPoint> points;
    std::vector<JunctionLoop> loops; // in the order they were given
    std::vector<JunctionTriangle> triangles;
    std::vector<PositionBox> boxes;          // of the triangles
    std::vector<std::vector<Sides>> sidesAt; // by place
    std::vector<std::vector<int>> pointsAt;  // by place

    std::vector<TriangleCorners> obstacles; // faces that no triangle may cross
    BoxTree obstacleTree;
    bool mayTurnBack = false;            // what JoinOppositePoints does on the other loop
    const JobControl* control = nullptr; // no triangle is added once it is cancelled
};

// Without triangles. The faces of both objects are in its way, where their calculated positions
// stand now.
JunctionBand MakeJunctionBand(std::span<const BoundaryLoop> loops, const Object3D& first,
                              const Object3D& second, const JobControl* control);

// ---- Single triangles

// Of unit length, along (b - a) x (c - a); (0, 0, 0) without area.
Vec3 TriangleNormal(const Vec3& a, const Vec3& b, const Vec3& c);
Vec3 TriangleNormal(const JunctionBand& band, const JunctionTriangle& triangle);

// Whether the segment runs from one side to the other through the inside. The margin keeps the
// crossing away from the triangle's sides: it is the distance from one times that side's length.
bool SegmentCrossesTriangle(const TriangleCorners& triangle, const Vec3& p, const Vec3& q,
                            float margin);
bool TrianglesIntersect(const TriangleCorners& s, const TriangleCorners& t, float margin);
bool TriangleHitsObject(const JunctionBand& band, const JunctionTriangle& triangle);

// ---- Sides of the band's triangles

// Whether q follows p on a loop. The object's face there has the side from q to p.
bool IsLoopEdge(const JunctionBand& band, int p, int q);

bool ListHasEdge(const JunctionBand& band, int p, int q); // in either direction
bool ListHasDirectedEdge(const JunctionBand& band, int p, int q);

// The sides that triangles need to have, from one point to another, to leave no gap. Sorted.
std::vector<std::pair<int, int>> FindMissingSides(const JunctionBand& band);
// The next position on the loop, after the given one, whose point a side joins to p or q. The
// loop's count: there is none.
int NextJoinedPosition(const JunctionBand& band, const JunctionLoop& loop, int after, int p, int q);

// Whether no side joins the point to the loop.
bool CornerClear(const JunctionBand& band, int point, const JunctionLoop& loop);

// For an open edge from p to q. Whether the triangle to r fills a gap between two others.
bool HoleClosable(const JunctionBand& band, int p, int q, int r);
// Whether the triangle to r fails to go on from a side that has only one triangle yet.
bool StripTouchRejected(const JunctionBand& band, int p, int q, int r);

// ---- Growing

// Whether the triangle has corners at one place, is there already or crosses an object or the band,
// or a face next to it has one of its sides in the same direction.
bool CandidateRejected(const JunctionBand& band, const JunctionTriangle& triangle);

void ClearTriangles(JunctionBand& band);
// False: it was rejected.
bool AddTriangle(JunctionBand& band, const JunctionTriangle& triangle);

// The nearest point of the loop; the first one wins ties.
int NearestLoopPoint(const JunctionBand& band, const JunctionLoop& loop, const Vec3& position);

// ---- Passes

// Edges of a loop from this position on.
struct JunctionStretch {
    JunctionLoop loop;
    int first = 0, count = 0;
};

// Joins each open edge (p, q) of the stretch to the point r of the other loop that lies opposite,
// where the triangle fits(p, q, r). Starts from the middle, where that point should be beyond
// doubt, and runs both ways, without turning back on the other loop unless the band may. A point is
// opposite when it is the nearest whose normal doesn't turn away, and less than `reach` times as
// far as the nearest.
void JoinOppositePoints(JunctionBand& band, const JunctionStretch& edges,
                        const JunctionLoop& others, float reach,
                        const std::function<bool(int p, int q, int r)>& fits);

// For each open edge (p, q) of a loop, tries triangles to the points r of the other loop that a
// side joins to the edge and that fit(p, q, r), until one is added. True: any was.
template <typename Test>
bool CloseJoinedEdges(JunctionBand& band, const JunctionLoop& edges, const JunctionLoop& others,
                      Test fits) {
    bool added = false;
    for (int i = 0; i < edges.count; i++) {
        const int p = edges.At(i), q = edges.At(i + 1);
        if (ListHasEdge(band, p, q)) {
            continue;
        }
        for (int k = NextJoinedPosition(band, others, -1, p, q); k < others.count;
             k = NextJoinedPosition(band, others, k, p, q)) {
            if (fits(p, q, others.At(k)) && AddTriangle(band, {p, q, others.At(k)})) {
                added = true;
                break;
            }
        }
    }
    return added;
}

// Closes gaps over two open edges of a loop, whose outer ends are joined to the same point of the
// other loop. True: any triangle was added.
bool CloseSkippedPoints(JunctionBand& band, const JunctionLoop& edges, const JunctionLoop& others);
// Closes gaps of any shape, from the corners where two of their sides meet.
void CloseCorners(JunctionBand& band);
