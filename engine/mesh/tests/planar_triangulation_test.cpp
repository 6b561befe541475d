#include "engine/mesh/planar_triangulation.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <set>

#include "platform/basics/random.h"

namespace {

double Area(const std::vector<PlanarPoint>& points, const std::array<int, 3>& triangle) {
    const PlanarPoint a = points[triangle[0]], b = points[triangle[1]], c = points[triangle[2]];
    return ((b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x)) / 2;
}

// Adds a star of alternating radii and returns its outline; a negative turn makes it run clockwise.
PlanarOutline AddStar(std::vector<PlanarPoint>& points, PlanarPoint centre, double inner,
                      double outer, int corners, int turn = 1) {
    PlanarOutline outline;
    for (int i = 0; i < corners; i++) {
        const double angle = turn * 2 * std::numbers::pi * i / corners;
        const double radius = i % 2 == 0 ? outer : inner;
        outline.push_back(static_cast<int>(points.size()));
        points.push_back(
            {centre.x + radius * std::cos(angle), centre.y + radius * std::sin(angle)});
    }
    return outline;
}

double OutlineArea(const std::vector<PlanarPoint>& points, const PlanarOutline& outline) {
    double area = 0;
    for (size_t i = 0; i < outline.size(); i++) {
        const PlanarPoint a = points[outline[i]], b = points[outline[(i + 1) % outline.size()]];
        area += (a.x * b.y - a.y * b.x) / 2;
    }
    return area;
}

struct Result {
    bool sound = false;
    std::vector<std::array<int, 3>> triangles;
    double area = 0;
    size_t corners = 0; // different ones
};

Result Triangulate(const std::vector<PlanarPoint>& points,
                   const std::vector<PlanarOutline>& outlines) {
    Result result;
    result.sound = TriangulatePlane(points, outlines, 1e-6, result.triangles);
    std::set<int> corners;
    for (const auto& triangle : result.triangles) {
        result.area += Area(points, triangle);
        corners.insert(triangle.begin(), triangle.end());
    }
    result.corners = corners.size();
    return result;
}

} // namespace

// A star with a field of holes: n corners and h holes make n + 2h - 2 triangles.
TEST(PlanarTriangulation, StarsWithStarShapedHoles) {
    for (const int holes : {0, 1, 7, 20}) {
        std::vector<PlanarPoint> points;
        std::vector<PlanarOutline> outlines = {AddStar(points, {3, 4}, 12, 30, 401)};
        for (int i = 0; i < holes * holes; i++) {
            const PlanarPoint centre = {3 + 14 * ((i % holes + 0.5) / holes - 0.5),
                                        4 + 14 * ((i / holes + 0.5) / holes - 0.5)};
            outlines.push_back(AddStar(points, centre, 1.0 / holes, 4.0 / holes, 12, -1));
        }
        double area = 0;
        for (const PlanarOutline& outline : outlines) {
            area += OutlineArea(points, outline);
        }
        const Result result = Triangulate(points, outlines);
        EXPECT_TRUE(result.sound) << holes;
        EXPECT_EQ(result.triangles.size(), points.size() + 2 * holes * holes - 2);
        EXPECT_EQ(result.corners, points.size());
        EXPECT_NEAR(result.area, area, 1e-4);
    }
}

TEST(PlanarTriangulation, RoughOutlines) {
    struct Case {
        const char* name;
        std::vector<PlanarPoint> points;
        std::vector<PlanarOutline> outlines;
        bool sound;
        size_t triangles;
        double area;
    };
    const std::vector<PlanarPoint> grid = {{0, 0}, {1, 0}, {2, 0}, {2, 2}, {1, 2}, {0, 2}, {1, 1}};
    const std::vector<Case> cases = {
        {"points on straight lines", grid, {{0, 1, 2, 3, 4, 5}}, true, 4, 4},
        {"a point twice in the outline", grid, {{0, 1, 6, 2, 3, 6, 5}}, true, 3, 2.5},
        {"a slit that is run through both ways", grid, {{0, 1, 6, 1, 2, 3, 4, 5}}, true, 6, 4},
        {"two lists at one place",
         {{0, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 0}, {2, 2}},
         {{0, 1, 5}, {4, 2, 3}},
         true,
         2,
         4},
        {"a point a little beyond a line",
         {{0, 0}, {4, 0}, {4, 4}, {0, 4}, {2, -1e-7}, {1, 1}, {3, 1}},
         {{0, 1, 2, 3}, {4, 5, 6}},
         true,
         6,
         15},
        {"a hole outside", grid, {{0, 1, 4, 5}, {2, 1, 3}}, false, 2, 2},
        {"an outline that crosses itself", grid, {{0, 3, 2, 5}}, false, 0, 0},
        {"clockwise", grid, {{5, 3, 2, 0}}, false, 0, 0},
        {"no area", grid, {{0, 1, 2}}, true, 0, 0},
    };
    for (const Case& c : cases) {
        const Result result = Triangulate(c.points, c.outlines);
        EXPECT_EQ(result.sound, c.sound) << c.name;
        if (c.sound) {
            EXPECT_EQ(result.triangles.size(), c.triangles) << c.name;
            EXPECT_NEAR(result.area, c.area, 1e-6) << c.name;
        }
    }
}

// Whatever comes, the work ends, and what passes for sound has the area of its outlines.
TEST(PlanarTriangulation, RandomScribbles) {
    RandomGenerator random;
    int soundCount = 0;
    for (int round = 0; round < 600; round++) {
        const int places = 2 + NextRandom(random) % 9; // few: many points and lines coincide
        const double noise = round % 2 == 0 ? 0 : 1e-7;
        std::vector<PlanarPoint> points;
        std::vector<PlanarOutline> outlines(1 + round % 3);
        for (int i = 0; i < 4 + round % 60; i++) {
            outlines[i % outlines.size()].push_back(i);
            points.push_back({1.0 * (NextRandom(random) % places),
                              NextRandom(random) % places + noise * NextRandomFraction(random)});
        }
        const Result result = Triangulate(points, outlines);
        if (result.sound) {
            soundCount++;
            double area = 0;
            for (const PlanarOutline& outline : outlines) {
                area += OutlineArea(points, outline);
            }
            EXPECT_NEAR(result.area, area, 1e-4) << round;
        }
    }
    EXPECT_GT(soundCount, 10);
}
