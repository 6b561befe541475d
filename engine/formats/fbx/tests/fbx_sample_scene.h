#pragma once

// A small scene with all that an FBX file can take.

#include "engine/formats/model/model_scene.h"
#include "engine/formats/model/model_skin.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/shapes/primitives.h"

constexpr int sampleLastKey = 3;

// Its upper left quarter has the colour; the rest is white.
inline void AddSamplePicture(ModelScene& scene, int id, std::array<uint8_t, 3> colour) {
    constexpr int size = 16;
    ImageBuffer& picture = ModelSceneAddTexture(scene, id, "").picture;
    picture = {std::vector<uint8_t>(size * size * 4, 255), size, size};
    for (int i = 0; i < size * size; i++) {
        if (i % size < size / 2 && i / size < size / 2) {
            std::copy(colour.begin(), colour.end(), &picture.pixels[4 * i]);
        }
    }
}

inline Object3D& AddSampleObject(ModelScene& scene, const char* name, Object3D object, int material,
                                 const Vec3& place) {
    for (ObjectFace& face : object.faces) {
        face.nt = static_cast<int16_t>(material);
    }
    Object3D& added = *ModelSceneAddObject(scene, name, std::move(object)).object;
    added.x = place.x;
    added.y = place.y;
    added.z = place.z;
    return added;
}

// A turned column of three boxes on three bones, a turned crate, and a box without a picture.
inline ModelScene SampleScene() {
    ModelScene scene;
    AddSamplePicture(scene, 3, {255, 0, 0});
    AddSamplePicture(scene, 5, {0, 255, 0}); // no face shows it
    AddSamplePicture(scene, 7, {0, 0, 255});

    MeshMerger column;
    std::vector<ModelJoint> joints;
    for (int bone = 0; bone < 3; bone++) {
        Object3D box;
        CreateBoxMesh(box, 0.6f, 1, 0.4f);
        for (ObjectVertex& vertex : box.vertices) {
            BoneWeight weights[] = {{bone, 0.6f}, {(bone + 1) % 3, 0.3f}, {0, 0.1f}};
            BindVertex(vertex, std::span(weights, vertex.y < 0 ? 3 : 1), 0);
            vertex.y -= bone + 0.5f;
        }
        MeshMergerAddObject(column, box);
        joints.push_back({"joint" + std::to_string(bone), bone - 1, {0, -1.0f * bone, 0}});
    }
    AddSampleObject(scene, "column", std::move(*MeshMergerToObject(column)), 3, {1, -0.5f, 2}).ry =
        30;
    Skeleton skeleton = BuildModelSkeleton(joints);
    for (int key = 1; key <= sampleLastKey; key++) {
        EditKeyPose(skeleton, key, 0).translation = {0.2f * key, 0, -0.1f * key};
        EditKeyPose(skeleton, key, 1).euler = {10.0f * key, 0, 15.0f * key};
        // The last key looks straight along the file's y axis, where two of its angles are one.
        QuatFromAxisAngle(EditKeyPose(skeleton, key, 2).orientation, {0, 0, 1},
                          rightAngleRadians * key / sampleLastKey);
        EditKeyPose(skeleton, key, 2).scale = Vec3{1, 1, 1} * (1 + 0.1f * key);
    }
    scene.nodes[0].skeleton = std::make_unique<Skeleton>(std::move(skeleton));

    Object3D crate, bare;
    CreateBoxMesh(crate, 1, 2, 3);
    AddSampleObject(scene, "crate", std::move(crate), 7, {-2, -1, 3}).rx = 20;
    CreateBoxMesh(bare, 1, 1, 1);
    AddSampleObject(scene, "bare", std::move(bare), 0, {4, -0.5f, 0});
    return scene;
}
