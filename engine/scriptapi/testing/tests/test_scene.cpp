#include "engine/scriptapi/testing/tests/test_scene.h"

#include <gtest/gtest.h>

#include "engine/animation/bone_pose.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr int whiteSlot = 0, redSlot = 1;

void AddTexture(SceneRecord& scene, int slot, const std::array<uint8_t, 4>& colour) {
    constexpr int side = 128;
    std::vector<uint8_t> pixels(size_t{4} * side * side);
    for (size_t i = 0; i < pixels.size(); i++) {
        pixels[i] = colour[i % 4];
    }
    EXPECT_TRUE(TextureImageFromPixels(scene, slot, pixels, side, side, {}));
}

std::unique_ptr<Object3D> MakeBox(std::string name, const Vec3& size, const Vec3& position,
                                  int texture) {
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, size.x, size.y, size.z);
    SetAllFaceTextures(*box, static_cast<int16_t>(texture));
    box->name = std::move(name);
    box->x = position.x;
    box->y = position.y;
    box->z = position.z;
    TransformObjectVertices(*box);
    return box;
}

void AddRoom(SceneRecord& scene) {
    std::unique_ptr<Object3D> room = MakeBox("ROOM", {20, 10, 20}, {}, whiteSlot);
    InvertFaceOrientationAndNormals(*room);
    TransformObjectVertices(*room);
    AddWorldObject(scene, std::move(room));
}

void AddGround(SceneRecord& scene) {
    auto ground = std::make_unique<Object3D>();
    CreateGridMesh(*ground, 30, 30, 8);
    TransformObjectVertices(*ground);
    AddWorldObject(scene, std::move(ground));
}

// The lower vertices follow the root, the upper ones the spine.
void AddFigure(SceneRecord& scene, float floor) {
    std::unique_ptr<Object3D> figure = MakeBox("FIGURE", {1, 2, 1}, {-4, floor - 1, 0}, whiteSlot);
    figure->status = solidStatus;
    for (ObjectVertex& vertex : figure->vertices) {
        vertex.bones[0] = vertex.y > 0 ? 0 : 1;
        vertex.weights = {1, 0, 0, 0};
    }
    auto skeleton = std::make_unique<Skeleton>();
    skeleton->root = 0;
    for (int id = 0; const char* name : {"root", "spine", "head"}) {
        Bone& bone = InitBone(*skeleton, id - 1, id);
        bone.name = name;
        bone.pivot.y = static_cast<float>(1 - id);
        if (id > 0) {
            AddChildBone(skeleton->bones[id - 1], id);
        }
        id++;
    }
    ComputeRestPose(*skeleton);
    AddWorldObject(scene, std::move(figure), std::move(skeleton));
}

void AddClones(SceneRecord& scene) {
    scene.clones = {{.source = 0, .kind = CloneKind::AddedObject},
                    {.source = 1, .kind = CloneKind::AddedObject},
                    {.source = 1, .kind = CloneKind::SkinnedWorldObject},
                    {}};
    for (float x = 0; Clone & clone : scene.clones) {
        clone.position = {x++, 0, 4};
    }
}

void AddLamp(SceneRecord& scene) {
    RenderDevice& device = *scene.device;
    SetLight(device, 0, {0, -4, -4}, 1, 1, 1, 0.05f, 40);
    EnableLight(device, 0);
    scene.lights[0].fixed = device.lights[0];
    scene.lightCount = device.lightCount = 1;
}

} // namespace

void FillTestScene(SceneRecord& scene, TestScene kind) {
    if (kind == TestScene::Empty) {
        return;
    }
    if (kind == TestScene::Ground) {
        AddGround(scene);
        AddFigure(scene, 0);
        RebuildObjectBuffersAll(scene);
        PrepareSceneView(scene);
        return;
    }
    AddTexture(scene, whiteSlot, {255, 255, 255, 255});
    AddTexture(scene, redSlot, {255, 0, 0, 255});
    AddRoom(scene);
    AddFigure(scene, 5);
    for (int i = 0; i < 3; i++) {
        AddAddedObject(scene, MakeBox("BOX" + std::to_string(i), {1, 1, 1},
                                      {3 * static_cast<float>(i), 0, 0}, redSlot));
    }
    AddClones(scene);
    AddLamp(scene);
    scene.packedFiles.push_back({"packed.txt", std::vector<uint8_t>{'p', 'a', 'c', 'k', 'e', 'd'}});
    scene.orbitAngles = {0, 0, 8};
    scene.selectedObjectIndex[0] = 0;
    scene.sceneLoaded = true;
    RebuildObjectBuffersAll(scene);
    PrepareSceneView(scene);
}
