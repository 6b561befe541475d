#include "engine/geometry/joined_parts.h"

#include <gtest/gtest.h>

#include "engine/geometry/tests/solid_fixtures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"

namespace {

struct Box {
    Vec3 from, to;
    bool isCavity = false;
};

Object3D Merge(const std::vector<Box>& boxes) {
    MeshMerger merger;
    for (const Box& box : boxes) {
        Object3D part = MakeBoxBetween(box.from, box.to);
        if (box.isCavity) {
            InvertFaceOrientation(part, true);
        }
        MeshMergerAddObject(merger, part);
    }
    Object3D merged = std::move(*MeshMergerToObject(merger));
    ComputeVertexNormals(merged);
    return merged;
}

} // namespace

TEST(JoinedParts, OneBodyWithoutInnerFaces) {
    struct Case {
        const char* name;
        std::vector<Box> boxes;
        double volume, area; // 0: there is nothing to join
    };
    const Box first = {{0, 0, 0}, {2, 2, 2}}, shell = {{-2, -2, -2}, {2, 2, 2}};
    const Box cavity = {{-1, -1, -1}, {1, 1, 1}, true};
    for (const Case& c : std::vector<Case>{
             {"one", {first}, 0, 0},
             {"apart", {first, {{3, 0, 0}, {4, 1, 1}}}, 0, 0},
             {"far from the box",
              {first, {{50, 0, 0}, {52, 2, 2}}, {{51, 0, 0}, {53, 2, 2}}},
              0,
              0},
             {"across", {first, {{1, 1, 1}, {3, 3, 3}}}, 15, 42},
             {"in one plane and with common corners", {first, {{0, 0, 0}, {2, 4, 2}}}, 16, 40},
             {"the same twice", {first, first}, 8, 24},
             {"side by side", {first, {{2, 0, 0}, {4, 2, 2}}}, 16, 40},
             {"within", {first, {{0.5f, 0.5f, 0.5f}, {1, 1, 1}}}, 8, 24},
             {"three", {first, {{1, 1, 1}, {3, 3, 3}}, {{2, 2, 2}, {4, 4, 4}}}, 22, 60},
             {"a bar from a cavity", {shell, cavity, {{0, 0, 0}, {3, 1, 0.5f}}}, 57, 0}}) {
        SCOPED_TRACE(c.name);
        Object3D merged = Merge(c.boxes);
        merged.x = 0.1f;
        merged.ry = 20;
        const auto joined = WithJoinedParts(merged, {{-5, -5, -5}, {5, 5, 5}});
        ASSERT_EQ(joined != nullptr, c.volume > 0);
        if (joined == nullptr) {
            continue;
        }
        EXPECT_EQ(joined->ry, 20);
        joined->ry = 0;
        TransformObjectVertices(*joined);
        const SolidMeasure measure = MeasureSolid(*joined);
        EXPECT_TRUE(measure.IsClosed());
        EXPECT_NEAR(measure.volume, c.volume, 1e-3);
        if (c.area > 0) {
            EXPECT_NEAR(measure.area, c.area, 1e-3);
        }
    }
}
