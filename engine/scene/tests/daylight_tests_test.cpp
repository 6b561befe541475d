#include "engine/scene/daylight_tests.h"

#include <gtest/gtest.h>

#include "engine/scene/light_shadows.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/scene/vegetation_object.h"

namespace {

// A roof in the sun, which shines down, and a plant with leaves at a height of 4 to 6. Its shadow
// map is dark towards +x.
void MakeGarden(SceneRecord& scene) {
    scene.lightDirection = {0, 1, 0};
    AddInwardBox(scene, {50, -10, 0}, {10, 1, 10}, exterior);
    ComputeObjectBounds(scene);
    Vegetal& plant = scene.vegetals.emplace_back();
    plant.displayed = std::make_shared<VegetationObject>();
    plant.displayed->leafBoxMin = {-3, -6, -3};
    plant.displayed->leafBoxMax = {3, -4, 3};
    plant.shadowSize = 2;
    plant.shadowCoverage = {255, 0, 255, 0}; // columns run towards -x
}

} // namespace

TEST(DaylightTests, RoofsAndPlantsCoverTheSky) {
    SceneRecord scene;
    MakeGarden(scene);
    EXPECT_TRUE(IsPointInOpenSpace(scene, {50, 0, 0})); // nothing is built yet
    BuildWorldBspForScene(scene);
    struct Case {
        Vec3 point;
        bool isOpen, isOpenByBoxes;
    };
    for (const Case& c : {Case{{50, 0, 0}, false, false}, // under the roof
                          {{50, -12, 0}, true, true},     // on it
                          {{40, 0, 0}, true, true},
                          {{2, 0, 0}, false, false}, // under the plant's dense side
                          {{-2, 0, 0}, true, false}, // and under the other one
                          {{2, -7, 0}, true, true},
                          {{4, 0, 0}, true, true},
                          {{2, 19.95f, 0}, true, true}}) { // too far away
        scene.vegetalOpenSpaceTest = false;
        scene.plantsWithShadow.reset();
        EXPECT_EQ(IsPointInOpenSpace(scene, c.point), c.isOpen) << FormatVec3Plain(c.point);
        IndexPlantShadows(scene);
        EXPECT_EQ(IsPointInOpenSpace(scene, c.point), c.isOpen) << FormatVec3Plain(c.point);
        scene.vegetalOpenSpaceTest = true;
        EXPECT_EQ(IsPointInOpenSpace(scene, c.point), c.isOpenByBoxes) << FormatVec3Plain(c.point);
    }
    scene.vegetals[0].displayed->params.sizeLeaf = 0;
    EXPECT_TRUE(IsPointInOpenSpace(scene, {2, 0, 0}));
    EXPECT_FALSE(IsPointInVegetalShadow(scene, 5, {2, 0, 0}, 3));
}
