#include "engine/scene/drawing/scene_frame.h"

#include "engine/image/png.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include "engine/scene/scene_bounds.h"

namespace {

class SceneFrames : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        device.renderTargetsEnabled = true;
        MakeTexture(2, {120, 160, 200, 80});
        MakeTexture(3, {255, 40, 40, 255});
        MakeTexture(4, {40, 255, 40, 255});
        scene.ambient2 = scene.ambient = {0.2f, 0.2f, 0.2f, 1};
    }

    void Paint(SceneObjectState& state, Object3D& mesh, int texture, int ref = 0) {
        for (ObjectFace& face : mesh.faces) {
            face.nt = texture;
            face.ref = ref;
        }
        Rebuild(state, mesh);
    }

    void Rebuild(SceneObjectState& state, const Object3D& mesh) {
        state.buffer = CreateVertexBufferFromObject(device, mesh, state.buffer->flags);
        for (DrawRange& range : state.buffer->drawRanges) {
            range.hookValue = 7;
        }
    }

    // 10 wide, around the origin. Its wall at z = 5 is a mirror.
    void AddMirrorRoom() {
        const int room = AddWorldCube(roomStatus, {0, 0, 0}, 10);
        Object3D& mesh = *scene.worldObjects[room];
        for (ObjectFace& face : mesh.faces) {
            const bool isMirror = mesh.vertices[face.n0].z > 4 && mesh.vertices[face.n1].z > 4 &&
                                  mesh.vertices[face.n2].z > 4;
            face.nt = isMirror ? 2 : 0;
            face.ref = isMirror ? 1 : 0;
        }
        mesh.planes[0] = {0, 0, -1, 5};
        mesh.planeCount = 1;
        Rebuild(scene.worldStates[room], mesh);
    }

    void AddPainted(const Vec3& place, float size, int texture) {
        const int object = AddAddedCube(place, size);
        Paint(scene.addedStates[object], *scene.addedObjects[object], texture);
    }

    void Draw(const SceneFrame& options) {
        PrepareFrame();
        ClearTarget(device, 0, 0, 0.3f, 1);
        SceneFrame frame = options;
        frame.eye = scene.camera;
        frame.target = scene.target;
        frame.width = device.screenWidth;
        frame.height = device.screenHeight;
        DrawScene(state, scene, frame);
    }

    void Save(const std::string& name) {
        ImageBuffer image;
        EXPECT_TRUE(ReadTarget(device, CurrentTarget(device), image));
        EXPECT_TRUE(SavePngRgba("/tmp/df-" + name + ".png", image, 1));
    }
};

} // namespace

TEST_F(SceneFrames, Look) {
    ASSERT_TRUE(CreateOrResizeDevice(device, 480, 360)) << device.error;
    BeginFrame(device);
    UseMethod(3);
    AddMirrorRoom();
    AddLamp({0, -4, 0}, {1, 0.9f, 0.7f}, 1, 20);
    AddPainted({-2, 3, 2}, 2, 3);
    AddPainted({2, 2, -3}, 2, 4); // behind the eye
    LookAt({0, -1, -1.5f}, {0, 0, 5});
    ASSERT_TRUE(CreateRenderTarget(device, 5, 512, 512));
    for (int method = 0; method < 4; method++) {
        for (int details = 0; details < 3; details++) {
            scene.shadersMethod = {method, method, method};
            scene.reflectionDetails = details;
            Draw({});
            Save(std::to_string(method) + "-" + std::to_string(details));
            if (details == 2) {
                ImageBuffer image;
                EXPECT_TRUE(ReadRenderTarget(device, 50043, image));
                EXPECT_TRUE(
                    SavePngRgba("/tmp/df-" + std::to_string(method) + "-3.png", image, 1));
            }
        }
    }
}
