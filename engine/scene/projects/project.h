#pragma once

// A project as its file holds it: a scene that no device shows yet, and what render devices keep
// for a scene.

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/scene/projects/project_header.h"
#include "engine/scene/scene_record.h"

struct StoredLightmap {
    int cells = 4;               // a side: 1, 2 or 4; a whole tile has 4
    std::vector<uint8_t> pixels; // RGB; its side is cells * tileSize / 4
};

struct ProjectLightmaps {
    int tileSize = 16; // texels a side of a whole tile
    std::vector<StoredLightmap> tiles;
};

// Settings that a file may lack: the scene that takes the project keeps its own then.
struct StoredSettings {
    bool yaw = false, pitch = false, distance = false; // of the orbit
    bool staticFrames = false;
    bool pointCloudSize = false;
};

struct Project {
    ProjectHeader header;
    std::unique_ptr<SceneRecord> scene = std::make_unique<SceneRecord>();
    ProjectLightmaps lightmaps;

    // What the file holds of world objects before the objects themselves. They get it as soon as
    // they are read.
    std::vector<uint8_t> smoothing;
    std::vector<std::unique_ptr<Object3D>> precalculated, precalculatedBump;

    StoredSettings storedSettings;
};

// The project was saved with its baked light. Lightmaps may be missing: they are computed then.
inline bool HasBakedLight(const Project& project) {
    return project.header.worldPrecalcVersion != 0;
}
