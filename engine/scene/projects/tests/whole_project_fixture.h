#pragma once

// A project that uses every block of a file.

#include <gtest/gtest.h>

#include "engine/image/png.h"
#include "engine/mesh/normals.h"
#include "engine/scene/projects/project.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/scene/vegetation_object.h"

inline std::unique_ptr<Skeleton> MakeChain(int count) {
    auto chain = std::make_unique<Skeleton>();
    for (int i = 0; i < count; i++) {
        InitBone(*chain, i - 1, i).pivot.y = static_cast<float>(i);
        if (i > 0) {
            AddChildBone(chain->bones[i - 1], i);
        }
    }
    chain->root = 0;
    return chain;
}

inline void AddKeys(Object3D& object) {
    object.keys = {{"shut", {}}, {"open", {}}};
    for (const ObjectVertex& vertex : object.vertices) {
        object.keys[0].vertices.push_back({Position(vertex), {}});
        object.keys[1].vertices.push_back({Position(vertex) * 2.0f, {}});
    }
}

// Two lit rooms, a figure and a mesh with keys.
inline void AddWorld(SceneRecord& scene) {
    for (int i = 0; i < 4; i++) {
        AddBox(scene, {static_cast<float>(i * 4), 1, 2}, {4, 5, 6});
        scene.worldObjects[i]->name = "room " + std::to_string(i);
        scene.worldObjects[i]->booleanValue = i;
        scene.worldStates[i].smoothing = static_cast<uint8_t>(i);
    }
    for (int i = 0; i < 2; i++) {
        WorldObjectState& state = scene.worldStates[i];
        state.precalculated = DuplicateObject3D(*scene.worldObjects[i]);
        for (ObjectFace& face : state.precalculated->faces) {
            face.index = face.index2 = 6 + i;
        }
    }
    scene.worldSkeletons[2] = MakeChain(3);
    scene.worldSkeletons[2]->takes = {{"walk", 1, 5, 0.5f}, {"", 6, 1, 0}};
    scene.worldStates[2].boneList = MakeChain(4);
    scene.worldStates[2].envMappingFactor = 120;
    scene.worldStates[2].secondTexture = 7;
    scene.worldStates[2].textureGroupNormals = true;
    for (ObjectVertex& vertex : scene.worldObjects[2]->vertices) {
        vertex.bones = {2, 1, 0, 0};
        vertex.weights = {0.5f, 0.5f, 0, 0};
    }
    AddKeys(*scene.worldObjects[3]);
}

inline void AddThings(SceneRecord& scene) {
    for (int i = 0; i < 3; i++) {
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, 1, 2, 3);
        box->name = "lamp " + std::to_string(i);
        box->objectText = "LIGHT";
        box->y = 5;
        AddAddedObject(scene, std::move(box));
    }
    scene.addedObjects[1]->lod = DuplicateObject3D(*scene.addedObjects[0]);
    AddKeys(*scene.addedObjects[2]);
    // Two have normals that readers can't compute.
    for (const int i : {0, 2}) {
        ComputeVertexNormals(*scene.addedObjects[i]);
    }
    scene.addedObjects[0]->vertices[3].normal = {0.6f, 0.8f, 0};
    scene.addedObjects[2]->keys[1].vertices[3].normal = {0.6f, 0.8f, 0};
    scene.addedStates[0].transformSlots[2] = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}};
    scene.addedStates[0].scriptTag = 9;
    scene.addedLinks = {{0, 1, {1, 2, 3}}};
    scene.worldLinks = {{{0, 1, {1, 2, 3}}, -1}};
    scene.lightCount = 1;
    scene.lights[0].fixed = {
        .position = {1, 2, 3}, .color = {1, 1, 0}, .range = 9, .active = true, .shadowSetting = 0};
    VegetationObject plant;
    plant.position = {3, 2, 1};
    scene.vegetals = {
        {std::make_shared<VegetationObject>(plant), std::make_shared<VegetationObject>(plant)}};
}

inline ImageBuffer MakePicture(int side, bool grey) {
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, side, side, grey));
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        picture.pixels[i] = static_cast<uint8_t>(!grey && i % 4 == 3 ? 255 : i / 9);
    }
    return picture;
}

inline Project MakeProject() {
    Project project;
    SceneRecord& scene = *project.scene;
    scene.description = "Rooms";
    scene.thumbnailPng = EncodePngRgb(MakePicture(16, false), 1);
    scene.scripts = {"void OPEN() {}", "second", "", "fourth"};
    scene.scriptParameters[3] = 4;
    AddWorld(scene);
    AddThings(scene);
    EXPECT_TRUE(ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), 3));
    for (const int slot : {2, 7}) {
        scene.textureSlots[slot].picture = MakePicture(40 + slot, false);
        scene.textureSlots[slot].used = true;
        scene.bumpSlots[slot].picture = MakePicture(64, true);
        scene.bumpSlots[slot].used = true;
    }
    scene.packedFiles = {{"a.txt", {1, 2, 3}}};
    scene.ambient = {0.25f, 0.5f, 0.75f, 1};
    scene.orbitAngles = {100, 200, 30};

    scene.shadersMethod.fill(2);
    scene.precisionMode = scene.runFlags = scene.bumpFromTexture = scene.vegetalSunShadows = 1;
    scene.keepTexturePixels = keepAllPixels;
    scene.glowTextures = true;

    project.lightmaps.tileSize = 8;
    for (int i = 0; i < 20; i++) {
        project.lightmaps.tiles.push_back(
            {.cells = 4, .pixels = std::vector<uint8_t>(8 * 8 * 3, static_cast<uint8_t>(i))});
    }
    return project;
}
