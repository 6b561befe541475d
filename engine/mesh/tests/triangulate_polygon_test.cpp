#include "engine/mesh/triangulate_polygon.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/mesh/object3d.h"

namespace {

Contour AddRing(std::vector<ObjectVertex>& vertices, float radius, int corners, Vec3 centre = {}) {
    Contour contour;
    for (int i = 0; i < corners; i++) {
        // Clockwise, seen from the tip of +z.
        const double angle = -2 * std::numbers::pi * (i + 0.5) / corners;
        contour.push_back(static_cast<int>(vertices.size()));
        SetPosition(vertices.emplace_back(),
                    centre + Vec3{static_cast<float>(radius * std::cos(angle)),
                                  static_cast<float>(radius * std::sin(angle)), 0});
    }
    return contour;
}

// Area of the faces along +z; faces that look the other way count negative.
double AreaAlongZ(const Object3D& object) {
    double area = 0;
    for (const ObjectFace& face : object.faces) {
        const auto [p0, p1, p2] = FaceCorners(object, face);
        area += Cross(p2 - p0, p1 - p0).z / 2;
    }
    return area;
}

} // namespace

TEST(TriangulatePolygon, HolesInOutlines) {
    const float corner = std::numbers::sqrt2_v<float>; // radius of a square with the side 2
    const struct {
        const char* name;
        int outlineCorners;
        float outlineRadius;
        std::vector<Vec3> holes;
        float holeRadius;
        bool sound;
        size_t faces;
        double area;
    } cases[] = {
        {"square plate", 4, 2 * corner, {{}}, corner, true, 8, 12},
        {"round plate whose hole has the longest edge", 32, 2, {{}}, corner / 2, true, 36, 11.486},
        {"holes that touch", 4, 4 * corner, {{-1, 1, 0}, {1, -1, 0}}, corner, true, 12, 56},
        {"hole outside", 4, corner, {{5, 0, 0}}, corner / 2, false, 2, 4},
        {"hole as large as the outline", 5, 1, {{}}, 1, false, 0, 0},
        {"dust", 4, corner, {{}}, 0.004f, true, 2, 4},
    };
    for (const auto& c : cases) {
        for (const bool sameDirection : {false, true}) {
            std::vector<ObjectVertex> vertices;
            ContourList contours;
            for (const Vec3& centre : c.holes) {
                const int corners = c.outlineCorners == 5 ? 5 : 4;
                contours.push_back(AddRing(vertices, c.holeRadius, corners, centre));
                if (!sameDirection) {
                    std::reverse(contours.back().begin(), contours.back().end());
                }
            }
            contours.push_back(AddRing(vertices, c.outlineRadius, c.outlineCorners));
            Object3D object;
            EXPECT_EQ(TriangulatePolygon(vertices, contours, {0, 0, 1}, object), c.sound) << c.name;
            EXPECT_EQ(object.faces.size(), c.faces) << c.name;
            EXPECT_NEAR(AreaAlongZ(object), c.area, 1e-3) << c.name;
        }
    }
}

// Triangles turn as their outline does; from five points on, the wrong turn is reported.
TEST(TriangulatePolygon, SingleOutlines) {
    for (int corners = 2; corners < 9; corners++) {
        for (const bool clockwise : {true, false}) {
            std::vector<ObjectVertex> vertices(3); // more than the polygon uses
            Contour contour = AddRing(vertices, 1, corners);
            if (!clockwise) {
                std::reverse(contour.begin(), contour.end());
            }
            std::vector<std::array<int, 3>> triangles;
            EXPECT_EQ(TriangulateContours(vertices, {contour}, {0, 0, 2}, triangles),
                      clockwise || corners < 5);
            ASSERT_EQ(triangles.size(), static_cast<size_t>(corners - 2));
            for (int i = 0; i < corners - 2; i++) {
                EXPECT_EQ(triangles[i], (std::array{contour[0], contour[i + 1], contour[i + 2]}));
            }
        }
    }
}

TEST(TriangulatePolygon, DartsSplitAtTheNotch) {
    for (int first = 0; first < 4; first++) {
        std::vector<ObjectVertex> vertices(4);
        const Vec3 positions[] = {{0, 0, 0}, {-1, 3, 0}, {0, 1, 0}, {1, 3, 0}};
        Contour contour;
        for (int i = 0; i < 4; i++) {
            SetPosition(vertices[i], positions[i]);
            contour.push_back((first + i) % 4);
        }
        Object3D object;
        object.vertices.resize(2);
        ObjectFace face;
        face.nt = 6;
        EXPECT_TRUE(TriangulatePolygon(vertices, {contour}, {0, 0, 1}, object, face));
        EXPECT_EQ(VertexCount(object), 6);
        EXPECT_EQ(object.vertices[2].y, positions[first].y);
        EXPECT_EQ(object.faces[1].nt, 6);
        EXPECT_NEAR(AreaAlongZ(object), 1, 1e-6);
        for (const ObjectFace& part : object.faces) {
            const auto [p0, p1, p2] = FaceCorners(object, part);
            EXPECT_GT(Cross(p2 - p0, p1 - p0).z, 0);
        }
    }
}
