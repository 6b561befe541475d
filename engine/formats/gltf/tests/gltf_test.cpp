#include <cstring>

#include "engine/animation/bone_pose.h"
#include "engine/formats/gltf/gltf_files.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/tests/model_fixtures.h"
#include "engine/image/png.h"
#include "engine/mesh/transforms.h"

namespace {

// Accessors: 0 a triangle with gaps between its vertices, 1 the same with a vertex replaced, 2 to 4
// the times 0 and 1, 2 or 4, 5 two translations, 6 two cubic keys, 7 joints, 8 weights, 9 normals,
// 10 a strip of two faces with an edge between them.
ModelResult Read(const std::string& rest) {
    const float numbers[] = {0, 0, 0, 9, 3, 0, 0, 9, 0, 3, 0, 9, 0, 1, 0, 2, 0,
                             4, 0, 0, 0, 0, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                             0, 0, 0, 0, 8, 0, 0, 0, 3, 0, 4, 0, 0, 1, 0, 0, -1};
    const auto* first = reinterpret_cast<const uint8_t*>(numbers);
    const std::string text = R"({"asset": {"version": "2.0", "extras": {"title": "a,b"}},
    "buffers": [{"uri": "data:;base64,AP8AAAD/AAAA/wAA"}, {"uri": "my%20data.bin"}],
    "bufferViews": [{"buffer": 1, "byteLength": 48, "byteStride": 16}, {"buffer": 1, "byteOffset": 48, "byteLength": 1.2E+2},
                    {"buffer": 0, "byteLength": 12}, {"buffer": 1, "byteOffset": 168, "byteLength": 36}],
    "accessors": [{"bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3"},
      {"bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3", "sparse": {"count": 1,
       "indices": {"bufferView": 2, "componentType": 5121}, "values": {"bufferView": 1, "byteOffset": 36}}},
      {"bufferView": 1, "componentType": 5126, "count": 2, "type": "SCALAR"},
      {"bufferView": 1, "byteOffset": 8, "componentType": 5126, "count": 2, "type": "SCALAR"},
      {"bufferView": 1, "byteOffset": 16, "componentType": 5126, "count": 2, "type": "SCALAR"},
      {"bufferView": 1, "byteOffset": 24, "componentType": 5126, "count": 2, "type": "VEC3"},
      {"bufferView": 1, "byteOffset": 48, "componentType": 5126, "count": 6, "type": "VEC3"},
      {"componentType": 5121, "count": 3, "type": "VEC4"},
      {"bufferView": 2, "componentType": 5121, "count": 3, "type": "VEC4"},
      {"bufferView": 3, "componentType": 5126, "count": 3, "type": "VEC3"},
      {"bufferView": 1, "componentType": 5126, "count": 4, "type": "VEC3"}],
    "meshes": [{"primitives": [{"attributes": {"POSITION": 0, "NORMAL": 9, "JOINTS_0": 7, "WEIGHTS_0": 8}}]},
               {"primitives": [{"attributes": {"POSITION": 1}}]},
               {"primitives": [{"attributes": {"POSITION": 10}, "mode": 5}]}],)" +
                             rest + "}";
    return ImportGltfScene(
        SourceOf(BytesOfText(text), "a.gltf", {{"my data.bin", {first, first + sizeof(numbers)}}}));
}

std::string Moving(int times, int values, const std::string& interpolation) {
    return R"({"channels": [{"sampler": 0, "target": {"node": 0, "path": "translation"}}], "samplers": [{"input": )" +
           std::to_string(times) + ", \"output\": " + std::to_string(values) +
           R"(, "interpolation": ")" + interpolation + "\"}]}";
}

Vec3 Posed(const Object3D& object, Skeleton skeleton, int key, const ObjectVertex& vertex) {
    ReadBonesKey(skeleton, key);
    ComputeRestPose(skeleton);
    Vec3 sum;
    for (int i = 0; i < 4; i++) {
        sum += Transformed(Position(vertex), skeleton.boneMatrices[vertex.bones[i]]) *
               vertex.weights[i];
    }
    return Transformed(sum, StandingPlacement(object));
}

Vec3 Posed(const ModelNode& node, int key, int vertex) {
    return Posed(*node.object, *node.skeleton, key, node.object->vertices.at(vertex));
}

} // namespace

TEST(Gltf, EveryNodeOfAMeshGivesACopy) {
    const ModelScene scene =
        Read(R"("nodes": [{"mesh": 0}, {"children": [2], "translation": [10, 0, 0]},
                                     {"mesh": 0, "scale": [-1, 1, 1]}, {"mesh": 1}])")
            .scene;
    const ModelNode& node = scene.nodes.at(0);
    EXPECT_EQ(node.name, "FIXED");
    EXPECT_EQ(node.id, gltfFixedNodeId);
    ExpectNear({node.object->x, node.object->y, node.object->z}, {1, -1, 0});
    ExpectNear(MeasureModel(scene).low, {0, -3, -8});
    ExpectNear(MeasureModel(scene).high, {10, 0, 0});
    ExpectNear(node.object->faces.at(0).normal, {0, 0, -1});
    ExpectNear(node.object->faces.at(1).normal, {0, 0, -1});
    ExpectNear(node.object->vertices[0].normal, {0.6f, 0, -0.8f});
    ExpectNear(node.object->vertices[2].normal, {0, 0, -1}); // the file's points behind the face
    ExpectNear(node.object->vertices[3].normal, {-0.6f, 0, -0.8f});
}

TEST(Gltf, FacesWithoutNormalsAreFlat) {
    const ModelScene scene = Read(R"("nodes": [{"mesh": 2}])").scene;
    const Object3D& object = *scene.nodes.at(0).object;
    for (const ObjectFace& face : object.faces) {
        for (const int corner : {face.n0, face.n1, face.n2}) {
            ExpectNear(object.vertices[corner].normal, face.normal);
        }
    }
    EXPECT_EQ(object.faces.size(), 2u);
}

TEST(Gltf, NodesKeepTheirWayToEachOtherOnMaps) {
    const ModelScene scene =
        Read(R"("nodes": [{"mesh": 0, "translation": [457812.1, 0, -5428340.1]},
                          {"mesh": 0, "translation": [457812.2, 0, -5428340.4]}])")
            .scene;
    const std::vector<ObjectVertex>& vertices = scene.nodes.at(0).object->vertices;
    ExpectNear(Position(vertices.at(vertices.size() / 2)) - Position(vertices[0]), {0.1f, 0, 0.3f});
}

TEST(Gltf, MovedNodesBecomeBonesAndAnimationsFollowEachOther) {
    const ModelScene scene =
        Read(R"("nodes": [{"mesh": 0}], "animations": [)" + Moving(2, 5, "LINEAR") + "," +
             Moving(3, 5, "STEP") + "," + Moving(4, 6, "CUBICSPLINE") + "]")
            .scene;
    const ModelNode& node = scene.nodes.at(0);
    EXPECT_EQ(node.name, "SCENE(a,b_0)");
    EXPECT_EQ(node.skeleton->keys.size(), 16u + 32 + 64);
    for (const auto& [key, z] :
         {std::pair{3, 1.6f}, {15, 8}, {46, 0}, {47, 8}, {48 + 21, 8 * 7 / 27.0f}}) {
        ExpectNear(Posed(node, key, 1), {3, 0, -z});
    }
}

TEST(Gltf, ManyAnimationsShareTheKeysOfASkeleton) {
    std::string animations = Moving(4, 5, "LINEAR");
    for (int i = 1; i < 40; i++) {
        animations += "," + Moving(i % 2 == 0 ? 2 : 4, 5, "LINEAR");
    }
    const ModelScene scene =
        Read(R"("nodes": [{"mesh": 0}], "animations": [)" + animations + "]").scene;
    const std::vector<AnimationTake>& takes = scene.nodes.at(0).skeleton->takes;
    ASSERT_EQ(takes.size(), 40u);
    EXPECT_EQ(takes[1].keyCount / 4, takes[2].keyCount);
    EXPECT_GT(takes.back().firstKey + takes.back().keyCount, boneKeyCount * 9 / 10);
    ExpectNear(Posed(scene.nodes[0], takes.back().firstKey + takes.back().keyCount - 1, 1),
               {3, 0, -8});
}

TEST(Gltf, WhatHangsOnAJointMovesWithTheSkin) {
    const ModelScene scene = Read(R"("skins": [{"joints": [0]}],
        "nodes": [{"children": [1]}, {"mesh": 0, "translation": [0, 5, 0]}, {"mesh": 0, "skin": 0, "translation": [9, 9, 9]}],
        "animations": [)" + Moving(2, 5, "LINEAR") +
                                  "]")
                                 .scene;
    ASSERT_EQ(scene.nodes.size(), 1u);
    ExpectNear(Posed(scene.nodes[0], 1, 1), {3, -5, -8});
    ExpectNear(Posed(scene.nodes[0], 1, 4), {3, 0, -8});
    ExpectNear(scene.nodes[0].object->vertices[3].normal, {0.6f, 0, -0.8f});
}

TEST(Gltf, DamagedDocumentsAreRefused) {
    for (const char* rest :
         {R"("nodes": [{"mesh": 3}])", R"("nodes": [{"mesh": 0, "children": [0]}])",
          R"("nodes": [{"scale": [1, "2", 3]}])", R"("nodes": {})", R"("nodes": [)",
          R"("extensionsRequired": ["KHR_draco_mesh_compression"])"}) {
        EXPECT_TRUE(Read(rest).Refused()) << rest;
    }
}

// Each tint takes the memory of a whole picture.
TEST(Gltf, BeyondManyTintsMaterialsShareThePlainPicture) {
    std::string materials, primitives;
    for (int i = 100; i < 300; i++) {
        const std::string comma = i == 100 ? "" : ",";
        materials += comma + R"({"pbrMetallicRoughness": {"baseColorTexture": {"index": 0},
                                 "baseColorFactor": [1, 1, 0.)" +
                     std::to_string(i) + ", 1]}}";
        primitives += comma + R"({"attributes": {"POSITION": 0}, "material": )" +
                      std::to_string(i - 100) + "}";
    }
    const ModelScene scene =
        Read(R"("images": [{"uri": "a.png"}], "textures": [{"source": 0}],
        "nodes": [{"mesh": 0}], "materials": [)" +
             materials + R"(], "meshes": [{"primitives": [)" + primitives + "]}]")
            .scene;
    ASSERT_EQ(scene.textures.size(), 129u);
    EXPECT_NE(scene.textures[127].tint, (Vec3{1, 1, 1}));
    EXPECT_EQ(scene.textures[128].tint, (Vec3{1, 1, 1}));
    EXPECT_EQ(scene.nodes.at(0).object->faces.back().nt, 128);
}

TEST(Gltf, HolesAndGlassStayClear) {
    for (const auto& [alpha, mode] :
         {std::pair<uint8_t, const char*>{0, "MASK"}, {127, "BLEND"}, {255, nullptr}}) {
        ModelScene scene;
        const Object3D& object = *ModelSceneAddObject(scene, "pane", UnevenTetrahedron()).object;
        ImageBuffer& picture = ModelSceneAddTexture(scene, object.faces[0].nt, "").picture;
        ASSERT_TRUE(CreateImage(picture, 4, 4));
        std::ranges::fill(picture.pixels, uint8_t{255});
        picture.pixels[4 * 5 + 3] = alpha;
        picture.hasAlpha = true;
        const std::vector<ModelFile> files = ExportGltf({"pane", object, nullptr, scene.textures});
        const std::string document(files[0].bytes.begin(), files[0].bytes.end());
        EXPECT_EQ(document.find("alphaMode") != std::string::npos, mode != nullptr);
        EXPECT_TRUE(mode == nullptr || document.find(mode) != std::string::npos);
        ImageBuffer read;
        ASSERT_TRUE(LoadPngMemory(files.at(1).bytes, read));
        EXPECT_EQ(read.pixels[4 * 5 + 3], alpha);
    }
}

TEST(Gltf, SkinnedObjectComesBackInEveryPose) {
    ModelScene scene;
    Object3D& object = *ModelSceneAddObject(scene, "arm", UnevenTetrahedron()).object;
    object.x = 4;
    object.ry = 40;
    for (ObjectFace& face : object.faces) {
        face.nt = 3;
    }
    for (ObjectVertex& vertex : object.vertices) {
        vertex.bones = {1, 0, 1, 0};
        vertex.weights = {0.25f, vertex.z / 6, 0.75f - vertex.z / 6, 0};
    }
    ComputeMissingNormals(object);
    const ModelJoint joints[] = {{"\"hand\"", 1, {0, 1, 1}}, {"arm", -1, {0.5f, 0, 0}}};
    scene.nodes[0].skeleton = std::make_unique<Skeleton>(BuildModelSkeleton(joints));
    Skeleton& skeleton = *scene.nodes[0].skeleton;
    EditKeyPose(skeleton, 1, 0) = {.euler = {10, 180, 30}, .scale = {1, 2, 3}};
    EditKeyPose(skeleton, 2, 1) = {
        .euler = {0, 0, 20}, .translation = {1, 2, 3}, .orientation = {0.6f, 0.8f, 0, 0}};
    ModelSceneAddColour(scene, 3, {0, 1, 0});

    // Unturned, since a pose can't stretch along other axes than the object's.
    for (const int lastKey : {2, 0}) {
        object.ry = lastKey == 0 ? 40 : 0;
        skeleton.keys.resize(lastKey + 1);
        const std::vector<ModelClip> clips =
            ClipsOfKeys(scene, {gltfAnimationName, secondsOfGltfKey});
        std::vector<ModelFile> files =
            ExportGltf({"my arm", object, &skeleton, scene.textures, clips});
        EXPECT_EQ(files.at(1).name, "my arm/textures/diffuse0.png");
        files.at(2).name = "scene.bin";
        const ModelScene read =
            ImportGltfScene(SourceOf(files[0].bytes, "scene.gltf", files)).scene;
        ExpectSameModel(read, scene);
        const ModelNode& node = read.nodes.at(0);
        EXPECT_EQ(node.name, "SKIN(my arm_0)");
        EXPECT_EQ(VertexCount(*node.object), VertexCount(object)); // flat faces would need more
        EXPECT_EQ(node.skeleton->bones.at(1).name, "\"hand\"");
        EXPECT_EQ(read.textures.at(0).path, "textures/diffuse0.png");
        for (int i = 0; i < 4 * (lastKey + 1); i++) {
            ExpectNear(Posed(node, i / 4, i % 4),
                       Posed(object, skeleton, i / 4, object.vertices[i % 4]));
        }
    }
}

TEST(Gltf, MovingObjectsComeBackInEveryPlace) {
    ModelScene scene;
    Object3D& object = *ModelSceneAddObject(scene, "ball", UnevenTetrahedron()).object;
    ClipTrack ride = {.placed = true};
    for (const float turn : {0.0f, 0.5f, 1.5f}) {
        Quat rotation;
        QuatFromAxisAngle(rotation, {0, 1, 0}, turn);
        ride.frames.push_back(
            {.seconds = turn, .placement = ComposeMatrix({turn, 2, 3 * turn}, rotation)});
    }
    const ModelClip clip = {"ride", {{0, ride}}};
    std::vector<ModelFile> files = ExportGltf({"a", object, nullptr, {}, {&clip, 1}});
    files.back().name = "scene.bin";
    const ModelScene read = ImportGltfScene(SourceOf(files[0].bytes, "scene.gltf", files)).scene;
    const ModelNode& node = read.nodes.at(0);
    ASSERT_NE(node.skeleton, nullptr);
    EXPECT_EQ(node.skeleton->takes, (std::vector<AnimationTake>{{"ride", 0, 3, 1.5f}}));
    for (const auto& [key, frame] : {std::pair{0, 0}, {2, 2}}) {
        ExpectNear(Posed(node, key, 1),
                   Transformed(Position(object.vertices[1]), ride.frames[frame].placement));
    }
}

// Else viewers light all keys like the first one.
TEST(Gltf, ExportedKeysHaveNormalsOfTheirOwn) {
    Object3D object = UnevenTetrahedron();
    ComputeMissingNormals(object);
    object.keys.resize(2);
    for (const ObjectVertex& vertex : object.vertices) {
        object.keys[0].vertices.push_back({Position(vertex), vertex.normal});
        object.keys[1].vertices.push_back({Position(vertex), vertex.normal * -1});
    }
    const ModelClip clip = {"smile", {{0, {.frames = {{}, {.seconds = 1}}, .morphed = true}}}};
    const std::vector<ModelFile> files = ExportGltf({"a", object, nullptr, {}, {&clip, 1}});
    // The positions of the key come first.
    Vec3 change;
    std::memcpy(&change, &files.back().bytes.at(object.vertices.size() * sizeof(Vec3)),
                sizeof(Vec3));
    EXPECT_NEAR(Vec3Length(change), 2, 1e-5);
}

TEST(Gltf, ExportedNodesHaveNamesOfTheirOwn) {
    const ModelJoint joints[] = {{"Root", -1, {}}, {"Root", 0, {1, 0, 0}}, {"root", 1, {2, 0, 0}}};
    const Skeleton skeleton = BuildModelSkeleton(joints);
    const std::vector<ModelFile> files = ExportGltf({"arm", UnevenTetrahedron(), &skeleton, {}});
    const std::string document(files[0].bytes.begin(), files[0].bytes.end());
    for (const char* name : {"Root", "Root0", "root", "root0"}) {
        const std::string entry = "\"name\": \"" + std::string(name) + "\"";
        const size_t place = document.find(entry);
        EXPECT_NE(place, std::string::npos) << name;
        EXPECT_EQ(document.find(entry, place + 1), std::string::npos) << name;
    }
}
