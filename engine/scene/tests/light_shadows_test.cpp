#include "engine/scene/light_shadows.h"

#include <gtest/gtest.h>

#include "engine/mesh/normals.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/scene/vegetation_object.h"

namespace {

constexpr int solidMass = 1;

struct LightShadows : ::testing::Test {
    RenderDevice device;
    SceneRecord scene;

    LightShadows() {
        scene.device = &device;
        scene.lightDirection = {0, 1, 0};
    }
    bool HasDaylight(const Vec3& point) const {
        return IsPointOutsideBspVolumes(*scene.daylightShadowVolumes, point);
    }
};

} // namespace

TEST_F(LightShadows, OfDaylight) {
    AddInwardBox(scene, {0, 0, 0}, {40, 20, 2}, solidMass);
    ComputeObjectBounds(scene);
    BuildWorldBspForScene(scene);
    EXPECT_EQ(scene.daylightShadowVolumes, nullptr); // there is no outside

    AddInwardBox(scene, {5e8f, 0, 0}, {10, 1, 10}, exterior); // numbers are coarse there
    AddInwardBox(scene, {0, 0, 0}, {10, 1, 10}, exterior);    // touches the wall
    AddInwardBox(scene, {100, 0, 0}, {10, 1, 10}, exterior);
    AddInwardBox(scene, {200, 0, 0}, {10, 1, 10}, solidMass); // touches no ground
    scene.worldObjects[3]->faces[0].nt = 7;
    scene.textureSlots[7].used = true;
    Vegetal& plant = scene.vegetals.emplace_back();
    plant.displayed = plant.traced = std::make_shared<VegetationObject>();
    plant.displayed->position = {50, 0, 0};
    for (int level = 0; level < 4; level++) {
        auto wood = std::make_shared<Object3D>();
        CreateBoxMesh(*wood, 1, 1, 1);
        for (ObjectVertex& vertex : wood->vertices) {
            vertex.x += 2.0f * static_cast<float>(level);
        }
        plant.displayed->levelMeshes[level] = wood;
    }
    ComputeObjectBounds(scene);
    struct Case {
        Vec3 point;
        bool isLit;
    };
    BuildWorldBspForScene(scene);
    for (const Case& c : {Case{{4, 5, 4}, false},
                          {{4, -5, 4}, true},
                          {{4, -0.5f, 4}, true}, // on the ground
                          {{6, 5, 4}, true},
                          {{15, 15, 0}, false}, // behind the wall
                          {{100, 5, 0}, false},
                          {{200, 5, 0}, true},
                          {{50, 5, 0}, false}, // the trunk
                          {{52, 5, 0}, false},
                          {{54, 5, 0}, true}}) { // the last branches
        EXPECT_EQ(HasDaylight(c.point), c.isLit) << FormatVec3Plain(c.point);
    }
    scene.textureSlots[7].storedFlags = 2; // light shines through
    BuildWorldBsp(scene, 1);
    EXPECT_TRUE(HasDaylight({100, 5, 0}));
    EXPECT_TRUE(HasDaylight({50, 5, 0})); // without plants
}

TEST_F(LightShadows, GlassThrowsNone) {
    constexpr int texture = 7;
    AddInwardBox(scene, {0, 0, 0}, {10, 1, 10}, exterior);
    for (ObjectFace& face : scene.worldObjects[0]->faces) {
        face.nt = texture;
        face.ref = 1; // transparent
    }
    ComputeObjectBounds(scene);
    struct Case {
        const char* name;
        uint8_t lowAlpha, highAlpha; // of every other pixel
        bool isLit;
    };
    for (const Case& c : {Case{"glass", 90, 90, true}, Case{"smoke", 200, 200, false},
                          Case{"fence", 0, 255, false}}) {
        std::vector<uint8_t> pixels;
        for (int i = 0; i < 128 * 128; i++) {
            pixels.insert(pixels.end(), {255, 255, 255, i % 2 == 0 ? c.lowAlpha : c.highAlpha});
        }
        ASSERT_TRUE(SetTextureSlotPixels(scene, texture, pixels, 128, 128));
        BuildWorldBspForScene(scene);
        EXPECT_EQ(HasDaylight({0, 5, 0}), c.isLit) << c.name;
    }
}

TEST_F(LightShadows, OfALamp) {
    AddInwardBox(scene, {0, 0, 0}, {4, 4, 4}, solidMass);
    AddInwardBox(scene, {0, 4, 0}, {60, 2, 60}, exterior);
    AddInwardBox(scene, {80, 0, 0}, {4, 4, 4}, solidMass); // far away
    ComputeObjectBounds(scene);
    SetLight(device, 0, {10, 0, 0}, 1, 1, 1, 0.5f, 12);
    BuildLightBsp(scene, 0);
    EXPECT_EQ(scene.lights[0].shadowVolumes, nullptr); // the scene doesn't know it
    scene.lightCount = 1;
    BuildLightBsp(scene, 0);
    const BspSolid& shadows = *scene.lights[0].shadowVolumes;
    EXPECT_TRUE(IsPointOutsideBspVolumes(shadows, {2, 0, 0})); // on the near side
    EXPECT_FALSE(IsPointOutsideBspVolumes(shadows, {-5, 0, 3}));
    EXPECT_TRUE(IsPointOutsideBspVolumes(shadows, {-5, 0, 5}));
    EXPECT_TRUE(IsPointOutsideBspVolumes(shadows, {90, 0, 0}));
}

// The ball is nearest to the lamp, which hangs beyond the border of the ground.
TEST_F(LightShadows, OfALampWithABallBesideIt) {
    AddInwardBox(scene, {0, 0, 0}, {4, 4, 4}, exterior);
    AddInwardBox(scene, {0, 4, 0}, {16, 2, 16}, exterior);
    AddInwardBox(scene, {10, 0, 3}, {1, 1, 1}, solidMass);
    ComputeObjectBounds(scene);
    SetLight(device, 0, {10, 0, 0}, 1, 1, 1, 0.5f, 12);
    scene.lightCount = 1;
    BuildLightBsp(scene, 0);
    ASSERT_NE(scene.lights[0].shadowVolumes, nullptr);
    EXPECT_FALSE(IsPointOutsideBspVolumes(*scene.lights[0].shadowVolumes, {-5, 0, 0}));
}

// Its shadow has a hole, too.
TEST_F(LightShadows, OfAFrame) {
    auto frame = std::make_unique<Object3D>();
    const int corners[] = {0, 1, 2, 3};
    for (const float size : {3.0f, 1.0f}) {
        for (const int i : corners) {
            ObjectVertex& vertex = frame->vertices.emplace_back();
            SetPosition(vertex, {i == 0 || i == 3 ? -size : size, 0, i < 2 ? -size : size});
        }
    }
    for (const int i : corners) {
        const int next = (i + 1) % 4;
        SetFaceIndices(frame->faces.emplace_back(), i, next, 4 + next);
        SetFaceIndices(frame->faces.emplace_back(), i, 4 + next, 4 + i);
    }
    frame->status = exterior;
    ComputeVertexNormals(*frame);
    if (frame->faces[0].normal.y > 0) {
        InvertFaceOrientationAndNormals(*frame);
    }
    TransformObjectVertices(*frame);
    AddWorldObject(scene, std::move(frame));
    ComputeObjectBounds(scene);
    BuildWorldBspForScene(scene);
    for (float x = -3.75f; x < 4; x += 0.5f) {
        for (float z = -3.75f; z < 4; z += 0.5f) {
            const float reach = std::max(std::abs(x), std::abs(z));
            EXPECT_EQ(HasDaylight({x, 2, z}), reach < 1 || reach > 3) << x << ' ' << z;
            EXPECT_TRUE(HasDaylight({x, -1, z}));
        }
    }
}
