#include "engine/edit/core/tests/edit_fixture.h"

#include <algorithm>
#include <cmath>

#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_textures.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

constexpr int pictureSide = 64;

Mesh MakeBox(float size) {
    auto mesh = std::make_unique<Object3D>();
    CreateBoxMesh(*mesh, size, size, size);
    return mesh;
}

Mesh MakeBall(float radius) {
    auto mesh = std::make_unique<Object3D>();
    CreateSphereMeshClosed(*mesh, radius, 8);
    return mesh;
}

Mesh MakeGrid(float size) {
    auto mesh = std::make_unique<Object3D>();
    CreateGridMesh(*mesh, size, size, 4);
    return mesh;
}

Mesh Dressed(Mesh mesh, const char* name, const Vec3& position, int status, int texture = 0) {
    mesh->name = name;
    mesh->x = position.x;
    mesh->y = position.y;
    mesh->z = position.z;
    mesh->status = status;
    for (int i = 0; i < FaceCount(*mesh); i++) {
        mesh->faces[i].nt = static_cast<int16_t>(texture);
        mesh->faces[i].tag = 0;
        mesh->faces[i].mark = i < 2 ? 1 : 0;
    }
    for (int i = 0; i < VertexCount(*mesh); i++) {
        mesh->vertices[i].tag = 0;
        mesh->vertices[i].keyFlag = i < 4 ? 1 : 0;
    }
    return mesh;
}

// World objects that aren't rooms are stored with their faces turned round.
Mesh Turned(Mesh mesh) {
    InvertFaceOrientationAndNormals(*mesh);
    return mesh;
}

Mesh WithKeys(Mesh mesh) {
    mesh->keys = {{.name = "rest"}, {.name = "tall"}};
    for (const ObjectVertex& vertex : mesh->vertices) {
        mesh->keys[0].vertices.push_back({Position(vertex), vertex.normal});
        mesh->keys[1].vertices.push_back({{vertex.x, 2 * vertex.y, vertex.z}, vertex.normal});
    }
    return mesh;
}

void AddFigure(SceneRecord& scene) {
    std::unique_ptr<Skeleton> skeleton = MakeUprightBones();
    EditKeyPose(*skeleton, 1, 1).euler = {0, 0, 30};
    Mesh mesh = Dressed(Turned(MakeBall(1)), "FIGURE", {-6, 0, 4}, exteriorStatus);
    for (ObjectVertex& vertex : mesh->vertices) {
        vertex.bones = {static_cast<uint16_t>(vertex.y < 0 ? 1 : 0), 0, 0, 0};
        vertex.weights = {1, 0, 0, 0};
    }
    AddWorldObject(scene, std::move(mesh), std::move(skeleton));
}

Mesh MakeCloud() {
    Mesh cloud = MakeBall(1.5f);
    cloud->faces.clear();
    for (ObjectVertex& vertex : cloud->vertices) {
        SetVertexColour(vertex, {vertex.u, vertex.v, 0.5f, 1});
    }
    return cloud;
}

void AddWorldObjects(SceneRecord& scene) {
    Mesh ball = Dressed(Turned(MakeBall(2)), "BALL", {1, 0, 0.5f}, solidStatus, 1);
    ball->ry = 20;
    AddWorldObject(scene, Dressed(Turned(MakeBox(24)), "ROOM", {0, -4, 0}, roomStatus));
    AddWorldObject(scene, std::move(ball));
    AddWorldObject(scene, Dressed(Turned(MakeBox(3)), "BLOCK", {3, 0.4f, 1.2f}, solidStatus));
    AddWorldObject(scene, Dressed(MakeGrid(16), "GROUND", {0, 4, 0}, exteriorStatus));
    AddWorldObject(scene,
                   Dressed(WithKeys(Turned(MakeBox(1))), "MORPH", {-6, 0, 0}, exteriorStatus));
    AddFigure(scene);
    AddWorldObject(scene, Dressed(MakeCloud(), "CLOUD", {0, -5, -6}, exteriorStatus));
}

void AddAddedObjects(SceneRecord& scene) {
    Mesh crate = Dressed(MakeBall(1), "CRATE", {6, 0, -4}, 0);
    crate->lod = Dressed(MakeBox(1.5f), "CRATE", {}, 0);
    Mesh instance = Dressed(MakeBox(1), "INSTANCE", {6, 0, -7}, 0);
    instance->objectText = "IMPOSTOR 0\r\n";
    AddAddedObject(scene, std::move(crate));
    AddAddedObject(scene, std::move(instance));
    AddAddedObject(scene, Dressed(MakeBox(1), "FOLLOWER", {6, -2, -4}, 0));
    AddAddedObject(scene, Dressed(WithKeys(MakeBox(1)), "FLAG", {6, 0, 6}, 0));
    AddAddedObject(scene, Dressed(MakeBox(1), "TAG", {0, 0, 6}, 0, noTexture));
    AddAddedObjectLink(scene, Sample::crate.index, Sample::follower.index, {0, -2, 0});
    ParseAllNameTags(scene);
}

void AddTextures(SceneRecord& scene) {
    for (int slot = 0; slot < 2; slot++) {
        ImageBuffer picture;
        ASSERT_TRUE(CreateImage(picture, pictureSide, pictureSide));
        for (int i = 0; i < pictureSide * pictureSide; i++) {
            const int x = i % pictureSide, y = i / pictureSide;
            const int alpha = slot == 1 && x < pictureSide / 4 ? 0 : 255;
            const int pixel[] = {4 * x, 4 * y, (x / 8 + y / 8) % 2 * 200, alpha};
            std::ranges::copy(pixel, &picture.pixels[size_t{4} * i]);
        }
        picture.hasAlpha = true;
        ASSERT_TRUE(TextureImageSet(scene, slot, picture, {}));
    }
    std::vector<uint8_t> heights(size_t{pictureSide} * pictureSide);
    for (size_t i = 0; i < heights.size(); i++) {
        heights[i] = static_cast<uint8_t>(i % pictureSide * 3);
    }
    ASSERT_TRUE(SetBumpSlotPixels(scene, 0, heights, pictureSide, pictureSide));
    ShowChangedSlots(scene);
}

void AddLamps(SceneRecord& scene) {
    for (const Vec3& position : {Vec3{2, -8, 4}, Vec3{-5, -6, -3}}) {
        scene.lights[scene.lightCount++].fixed = {.position = position,
                                                  .color = {0.6f, 0.5f, 0.4f},
                                                  .attenuation = 0.05f,
                                                  .range = 30,
                                                  .active = true};
    }
}

void Select(SceneRecord& scene, ObjectRef second, ObjectRef current) {
    MakeCurrent(scene, second);
    MakeCurrent(scene, current);
}

void Mark(SceneRecord& scene, ObjectRef second, ObjectRef current) {
    Select(scene, second, current);
    scene.multiSelectMode = true;
    StateOf(scene, second).selected = StateOf(scene, current).selected = true;
}

constexpr SampleSelection selections[] = {
    {"two solids", [](SceneRecord&) {}},
    {"faces", [](SceneRecord& scene) { scene.faceSelectMode = true; }},
    {"vertices", [](SceneRecord& scene) { scene.vertexSelectMode = true; }},
    {"an open mesh", [](SceneRecord& scene) { MakeCurrent(scene, Sample::ground); }},
    {"keys", [](SceneRecord& scene) { MakeCurrent(scene, Sample::morph); }},
    {"bones", [](SceneRecord& scene) { MakeCurrent(scene, Sample::figure); }},
    {"a point cloud", [](SceneRecord& scene) { MakeCurrent(scene, Sample::cloud); }},
    {"several world objects", [](SceneRecord& scene) { Mark(scene, Sample::block, Sample::ball); }},
    {"added objects", [](SceneRecord& scene) { Select(scene, Sample::follower, Sample::crate); }},
    {"several added objects",
     [](SceneRecord& scene) { Mark(scene, Sample::flag, Sample::instance); }},
    {"a lamp",
     [](SceneRecord& scene) {
         scene.lightEditMode = true;
         scene.selectedLightIndex = 0;
     }},
};

const char* FaultOfMesh(const Object3D& mesh) {
    const auto isVertex = [&](int n) { return n >= 0 && n < VertexCount(mesh); };
    for (const ObjectFace& face : mesh.faces) {
        if (!isVertex(face.n0) || !isVertex(face.n1) || !isVertex(face.n2)) {
            return "a corner is no vertex";
        }
    }
    for (const ObjectVertex& vertex : mesh.vertices) {
        if (!std::isfinite(vertex.x + vertex.y + vertex.z + vertex.u + vertex.v)) {
            return "a vertex is no number";
        }
    }
    for (const VertexKey& key : mesh.keys) {
        if (key.vertices.size() != mesh.vertices.size()) {
            return "a key has other vertices than the mesh";
        }
    }
    return mesh.lod != nullptr ? FaultOfMesh(*mesh.lod) : nullptr;
}

bool NamesOnlyItsBones(const Object3D& mesh, const Skeleton& skeleton) {
    return std::ranges::all_of(mesh.vertices, [&](const ObjectVertex& vertex) {
        for (size_t i = 0; i < vertex.bones.size(); i++) {
            if (vertex.weights[i] > 0 && vertex.bones[i] >= CountBones(skeleton)) {
                return false;
            }
        }
        return true;
    });
}

} // namespace

std::unique_ptr<Skeleton> MakeUprightBones() {
    auto skeleton = std::make_unique<Skeleton>();
    skeleton->root = 0;
    for (int id = 0; id < 3; id++) {
        InitBone(*skeleton, id - 1, id).pivot = {0, 1 - static_cast<float>(id), 0};
        if (id > 0) {
            AddChildBone(skeleton->bones[id - 1], id);
        }
    }
    return skeleton;
}

void FillSampleScene(SceneRecord& scene) {
    AddTextures(scene);
    AddWorldObjects(scene);
    AddAddedObjects(scene);
    AddLamps(scene);
    ASSERT_TRUE(ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), 2));
    scene.sceneLoaded = true;
    scene.orbitAngles = {512, -280, 11};
    Select(scene, Sample::block, Sample::ball);
}

void FillSampleWorkbench(Workbench& bench) {
    for (Mesh& object : bench.banks->bankObjects) {
        object = Dressed(MakeBox(0.5f), "BANK", {}, 0);
    }
    bench.banks->replicateObject = Dressed(MakeBox(0.5f), "REPLICATE", {}, 0);
    bench.shapePath = {{-4, 0, -4}, {-2, -1, -3}, {1, -1, -4}, {4, 0, -2}};
    bench.shapePathSelection = {0, 1, 1, 0};
}

std::span<const SampleSelection> SampleSelections() {
    return selections;
}

std::string FindSceneFaults(const SceneRecord& scene) {
    std::string faults;
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            const Object3D& mesh = ObjectOf(scene, object);
            const Skeleton* skeleton = added ? nullptr : scene.worldSkeletons[object.index].get();
            const char* fault = FaultOfMesh(mesh);
            if (skeleton != nullptr && skeleton->root >= 0 && !NamesOnlyItsBones(mesh, *skeleton)) {
                fault = "a vertex follows a bone that doesn't exist";
            } else if (added && mesh.impostorIndex >= AddedObjectCount(scene)) {
                fault = "it is an instance of an object that doesn't exist";
            }
            faults += fault != nullptr ? mesh.name + ": " + fault + "\n" : "";
        }
    }
    for (const ObjectLink& link : scene.addedLinks) {
        if (!IsAddedObject(scene, link.parent) || !IsAddedObject(scene, link.child)) {
            faults += "A link names an object that doesn't exist\n";
        }
    }
    return faults;
}

EditTest::EditTest() {
    FillSampleScene(scene);
    FillSampleWorkbench(bench);
}

void EditTest::TearDown() {
    EXPECT_EQ(FindSceneFaults(scene), "");
}
