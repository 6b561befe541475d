#include "engine/scene/drawing/volume_draws.h"

#include "engine/mesh/normals.h"
#include "engine/mesh/weld.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include "engine/scene/scene_buffers.h"

namespace {

// A cube below a lamp that stands in the plane of one of its sides, 4 above the floor.
class VolumeDraws : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        UseMethod(0);
        scene.superRender = true;
        AddWorldCube(roomStatus, {0, 0, 0}, 10);
        cube = AddAddedCube({0, 0.5f, 0}, 1);
        AddLamp({0.5f, -4, 0}, {3, 3, 3}, 1, 100);
        scene.ambient2 = {0, 0, 0, 1};
    }

    // The picture in the lamp's light, with the cube's shadow if the stencil is asked.
    std::vector<uint8_t> DrawLit(const SceneContents& contents, ShadowTest test) {
        PrepareFrame();
        ClearTargetBlack(device);
        ScenePass pass(state, scene);
        PassLight lamp = LightOfScene(pass, 0);
        pass.light = &lamp;
        pass.purpose = DrawPurpose::Ambient;
        SetPassStates(pass);
        DrawSceneContents(pass, contents);
        if (test == ShadowTest::Stencil) {
            pass.purpose = DrawPurpose::ShadowVolume;
            SetPassStates(pass);
            EXPECT_TRUE(DrawAddedShadowVolume(pass, scene, cube, scene.addedStates[cube]));
        }
        lamp.shadowTest = test;
        pass.purpose = DrawPurpose::Light;
        SetPassStates(pass);
        DrawSceneContents(pass, contents);
        ImageBuffer picture;
        EXPECT_TRUE(ReadBackBuffer(device, picture));
        return picture.pixels;
    }

    // Of all pixels, those that are in the shadow.
    int CountShadowed() {
        const std::vector<uint8_t> pixels = DrawLit({.added = false}, ShadowTest::Stencil);
        int count = 0;
        for (size_t i = 0; i < pixels.size(); i += 4) {
            count += pixels[i] == 0;
        }
        return count;
    }

    int cube = -1;
};

} // namespace

TEST_F(VolumeDraws, ShadowsReachAsFarAsTheirVolumes) {
    CreateEdgeBuffers(scene, scene);
    struct Case {
        Vec3 eye, target;
        float extent;
        int least, most;
    };
    const Vec3 side = {-4, -4, -4}, below = {0, 2, 0};
    for (const Case& c :
         {Case{side, below, 10, 40, 200}, Case{side, below, 1, 0, 0},
          Case{{-4.5f, 0, 0}, below, 1, 0, 0},
          // The eye stands in the shadow and sees the floor, then a wall.
          Case{{0, 3, 0}, {0, 5, 0.1f}, 10, 1200, 1400}, Case{{0, 3, 0}, {5, 3, 0}, 10, 0, 0}}) {
        SCOPED_TRACE(testing::Message() << c.eye.x << ' ' << c.target.x << ' ' << c.extent);
        scene.shadowVolumeExtent = c.extent;
        LookAt(c.eye, c.target);
        const int count = CountShadowed();
        EXPECT_GE(count, c.least);
        EXPECT_LE(count, c.most);
    }
}

// An object with keys throws the same shadow as one without.
TEST_F(VolumeDraws, Keys) {
    scene.shadowVolumeExtent = 10;
    LookAt({-4, -4, -4}, {0, 2, 0});
    CreateEdgeBuffers(scene, scene);
    const int still = CountShadowed();
    Object3D& mesh = *scene.addedObjects[cube];
    for (const float size : {2.0f, 1.0f}) {
        VertexKey& key = mesh.keys.emplace_back();
        for (const ObjectVertex& vertex : mesh.vertices) {
            key.vertices.push_back({Position(vertex) * size, vertex.normal});
        }
    }
    CreateAddedVertexBufferDefault(scene, cube);
    AddedObjectState& object = scene.addedStates[cube];
    object.morphKey1 = object.morphKey2 = 1;
    LookAt({-4, -4, -4}, {0, 2, 0});
    object.shadowBuffer->firstMorphKey = object.shadowBuffer->secondMorphKey = 1;
    EXPECT_EQ(CountShadowed(), still);
    object.shadowBuffer->firstMorphKey = object.shadowBuffer->secondMorphKey = 0;
    EXPECT_GT(CountShadowed(), 2 * still);
}

// Fins within the cube make three faces meet at its edges, and change no shadow.
TEST_F(VolumeDraws, EdgesOfThreeFaces) {
    scene.shadowVolumeExtent = 10;
    LookAt({-4, -4, -4}, {0, 2, 0});
    Object3D& mesh = *scene.addedObjects[cube];
    mesh = std::move(*WeldVerticesKeepFaces(mesh, 1e-5f, 100));
    CreateEdgeBuffers(scene, scene);
    const int plain = CountShadowed();
    mesh.vertices.emplace_back(); // in the middle
    const int faceCount = FaceCount(mesh);
    for (int i = 0; i < faceCount; i++) {
        ObjectFace fin = mesh.faces[i];
        fin.n2 = VertexCount(mesh) - 1;
        ComputeFaceNormal(fin, mesh);
        mesh.faces.push_back(fin);
    }
    CreateAddedVertexBufferDefault(scene, cube);
    EXPECT_EQ(CountShadowed(), plain);
}

// A wide ground without a floor, which a low lamp lights: depths can't tell it from its volume.
TEST_F(VolumeDraws, FarOpenSurfacesLieInNoShadowOfTheirOwn) {
    AddWorldCube(roomStatus, {0, 0, 0}, 3000);
    SetLight(device, 0, {-880, -176, -88}, 1, 1, 1, 0.0001f, 100000);
    Object3D& ground = *scene.addedObjects[cube];
    std::erase_if(ground.faces, [](const ObjectFace& face) { return face.normal.y > -0.9f; });
    ASSERT_EQ(FaceCount(ground), 2);
    for (ObjectVertex& vertex : ground.vertices) {
        SetPosition(vertex, {600 * vertex.x, vertex.y, 600 * vertex.z});
    }
    CreateAddedVertexBufferDefault(scene, cube);
    CreateEdgeBuffers(scene, scene);
    LookAt({0, -20, -150}, {0, 0, 0});
    SetRenderState(device, renderShadowVolumes, shadowVolumesDepthFail);
    const auto lit = DrawLit({.world = false}, ShadowTest::None);
    EXPECT_GT(lit[4 * (40 * 64 + 32)], 100);
    EXPECT_EQ(DrawLit({.world = false}, ShadowTest::Stencil), lit);
}
