#include "engine/scene/drawing/planar_reflections.h"

#include "engine/render/object_buffers.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_frame.h"
#include "engine/scene/drawing/tests/drawing_test.h"

namespace {

// Water 1 below the origin, and a red block over it. The eye sees the block's reflection in the
// middle of the picture.
class PlanarReflections : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        device.renderTargetsEnabled = true;
        MakeTexture(waterTexture, {0, 0, 255, 80});
        UseMethod(0);
        water = AddWorldCube(exteriorStatus, {0, 51, 0}, 100);
        Object3D& mesh = *scene.worldObjects[water];
        for (ObjectFace& face : mesh.faces) {
            face.nt = waterTexture;
            face.ref = 1; // transparent
        }
        mesh.planes[0] = {0, 2, 0, -2};
        mesh.planeCount = 1;
        WorldObjectState& surface = scene.worldStates[water];
        surface.buffer = CreateVertexBufferFromObject(device, *DuplicateObjectFlipped(mesh),
                                                      surface.buffer->flags);
        AddAddedCube({0, -1, 5}, 2);
        scene.ambient = scene.ambient2 = {1, 0, 0, 1};
        scene.renderDrawDaylight = false;
    }

    // Whether a reflection was drawn.
    bool Draw(const Vec3& eye) {
        LookAt(eye, {0, 2, 5});
        PrepareFrame();
        scene.worldStates[water].matrix = {}; // no frame has placed it yet
        ClearTarget(device, 0, 0.5f, 0, 1);
        const SceneFrame frame = {
            .eye = scene.camera, .target = scene.target, .width = 64, .height = 64};
        const bool isReflected = RenderReflectionSurfaces(state, scene);
        if (isReflected) {
            EXPECT_TRUE(scene.reflectionCull);
            EXPECT_EQ(scene.reflectionPlaneEquation, (Vec4{0, 1, 0, -1}));
            DrawScene(state, scene, frame);
            ApplyScreenPostEffects(state, scene);
            PrepareFrame();
        }
        EXPECT_TRUE(IsTargetScreen(device));
        EXPECT_FALSE(scene.reflectionCull);
        EXPECT_EQ(device.reflectionMatrix, Mat4());
        DrawScene(state, scene, frame);
        return isReflected;
    }

    static constexpr int waterTexture = 2, stoneTexture = 3;
    int water = -1;
};

} // namespace

TEST_F(PlanarReflections, WaterShowsWhatIsAboveIt) {
    for (const bool hasWaves : {true, false}) {
        scene.reflectionMode = hasWaves;
        const int difference = hasWaves ? 20 : 50;
        EXPECT_TRUE(Draw({0, -2, 0}));
        const int reflected = At(32, 32)[0];
        EXPECT_GT(reflected, At(2, 40)[0] + difference) << hasWaves;

        scene.exteriorReflections = false;
        EXPECT_FALSE(Draw({0, -2, 0}));
        EXPECT_LT(At(32, 32)[0], reflected - difference) << hasWaves;
        scene.exteriorReflections = true;
    }
    EXPECT_FALSE(Draw({0, 3, 0})); // from below

    scene.worldStates[water].leftOut = true;
    EXPECT_FALSE(Draw({0, -2, 0}));
    scene.worldStates[water].leftOut = false;
    scene.worldStates[water].visible = false; // a script hides it
    EXPECT_FALSE(Draw({0, -2, 0}));
}

TEST_F(PlanarReflections, SkyIsSeenFromTheFirstFrameOn) {
    EXPECT_TRUE(Draw({0, -2, -20}));
    EXPECT_EQ(At(2, 2)[1], 128);
}

// The mirrored stone lies between the eye and the water, before the block.
TEST_F(PlanarReflections, WaterHidesWhatLiesInIt) {
    MakeTexture(stoneTexture, {0, 0, 0, 255});
    const int stone = AddAddedCube({0, 2, 2.5f}, 0.5f);
    Object3D& mesh = *scene.addedObjects[stone];
    for (ObjectFace& face : mesh.faces) {
        face.nt = stoneTexture;
    }
    AddedObjectState& state = scene.addedStates[stone];
    state.buffer = CreateVertexBufferFromObject(device, mesh, state.buffer->flags);
    EXPECT_TRUE(Draw({0, -2, 0}));
    EXPECT_GT(At(32, 32)[0], At(2, 40)[0] + 50);
}

// Of a pond whose shore is the same object, only the stone shore is in view.
TEST_F(PlanarReflections, WavesLeaveTheShore) {
    MakeTexture(stoneTexture, {60, 60, 60, 255});
    Object3D& mesh = *scene.worldObjects[water];
    for (ObjectFace& face : mesh.faces) {
        if (face.normal.y != 0) {
            face.nt = stoneTexture;
            face.ref = 0;
        }
    }
    WorldObjectState& surface = scene.worldStates[water];
    surface.buffer =
        CreateVertexBufferFromObject(device, *DuplicateObjectFlipped(mesh), surface.buffer->flags);
    scene.reflectionMode = scene.renderDrawDaylight = true;
    mesh.planesRole = planesBesideWater;
    EXPECT_FALSE(Draw({0, -2, 0}));
    const Pixel dry = At(32, 32);
    mesh.planesRole = planesOfWater;
    EXPECT_TRUE(Draw({0, -2, 0}));
    EXPECT_EQ(At(32, 32), dry);
}

// They have the water's plane as all things outside, but don't lie in it.
TEST_F(PlanarReflections, WaterShowsPanesAboveIt) {
    MakeTexture(stoneTexture, {0, 0, 0, 200});
    const int pane = AddWorldCube(exteriorStatus, {0, 0.4f, 4.6f}, 0.5f);
    Object3D& mesh = *scene.worldObjects[pane];
    std::erase_if(mesh.faces, [](const ObjectFace& face) { return face.normal.y != 0; });
    for (ObjectFace& face : mesh.faces) {
        face.nt = stoneTexture;
        face.ref = 1;
    }
    WorldObjectState& state = scene.worldStates[pane];
    state.buffer =
        CreateVertexBufferFromObject(device, *DuplicateObjectFlipped(mesh), state.buffer->flags);
    EXPECT_TRUE(Draw({0, -2, 0}));
    const int dimmed = At(32, 32)[0];
    mesh.planes[0] = scene.worldObjects[water]->planes[0];
    mesh.planeCount = 1;
    EXPECT_TRUE(Draw({0, -2, 0}));
    EXPECT_EQ(At(32, 32)[0], dimmed);
    state.leftOut = true;
    EXPECT_TRUE(Draw({0, -2, 0}));
    EXPECT_GT(At(32, 32)[0], dimmed + 20);
}

// The picture lies where the view shows it, softened or not.
TEST_F(PlanarReflections, TargetHoldsThePicture) {
    scene.reflectionMode = true;
    for (const int count : {0, 4}) {
        scene.worldObjects[water]->planeReflectionCount[0] = count;
        scene.worldObjects[water]->planeReflectionStep[0] = 1;
        EXPECT_TRUE(Draw({0, -2, 0}));
        ImageBuffer picture;
        ASSERT_TRUE(ReadRenderTarget(device, scene.waterTarget, picture));
        const auto redAt = [&picture](float x, float y) {
            const int column = static_cast<int>(x * static_cast<float>(picture.width));
            const int row = static_cast<int>(y * static_cast<float>(picture.height));
            return picture.pixels[4 * (row * picture.width + column)];
        };
        EXPECT_GT(redAt(0.5f, 0.5f), 200);
        EXPECT_EQ(redAt(0.1f, 0.5f), 0);
    }
}
