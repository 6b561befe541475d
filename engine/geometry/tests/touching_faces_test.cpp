#include "engine/geometry/touching_faces.h"

#include <gtest/gtest.h>

using Triangle = std::array<Vec3, 3>;

TEST(TouchingFaces, EdgesPierceFaces) {
    const Triangle floor = {Vec3{0, 0, 0}, {4, 0, 0}, {0, 0, 4}};
    struct Case {
        const char* name;
        Triangle face;
        bool pierces;
    };
    for (const Case& c : {
             Case{"through", {Vec3{1, -1, 1}, {1, 1, 1}, {1, 1, 9}}, true},
             Case{"beside", {Vec3{5, -1, 5}, {5, 1, 5}, {5, 1, 9}}, false},
             Case{"above", {Vec3{1, 1, 1}, {1, 2, 1}, {1, 2, 3}}, false},
             Case{"ends a little above", {Vec3{1, 5e-4f, 1}, {1, 1, 1}, {1, 1, 2}}, true},
             Case{"in the plane", {Vec3{1, 0, 1}, {2, 0, 1}, {1, 0, 2}}, false},
         }) {
        EXPECT_EQ(FaceEdgesPierceFace(c.face, floor), c.pierces) << c.name;
    }
}
