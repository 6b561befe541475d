#pragma once

// Estimates of what a scene takes, in bytes.

struct SceneRecord;

struct MeshMemory {
    double world = 0, added = 0, lods = 0; // in the main memory
    double video = 0;                      // of world objects and added ones
};
MeshMemory EstimateSceneMeshMemory(const SceneRecord& scene);

struct TextureMemory {
    double system = 0, video = 0;
};
TextureMemory EstimateSceneTextureMemory(const SceneRecord& scene);
