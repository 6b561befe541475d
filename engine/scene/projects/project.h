#pragma once

// A project as its file holds it: a scene that no device shows yet, and what the scene that takes
// it may get besides.

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/mesh/object3d.h"
#include "engine/scene/projects/project_header.h"
#include "engine/scene/scene_record.h"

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

inline bool HasBakedLight(const Project& project) {
    return project.header.worldPrecalcVersion != 0;
}

// How much of a project's baked light has to be computed when it is opened.
enum class LightToBake {
    None,
    Lightmaps, // they weren't saved
    All,       // it may not fit any more, and nobody saw that: it was saved in the working view
};
inline LightToBake FindLightToBake(const Project& project) {
    if (!HasBakedLight(project)) {
        return LightToBake::None;
    }
    return !project.scene->superRender && project.header.lightAge != lightUpToDate
               ? LightToBake::All
           : project.header.lightmapsVersion == 0 ? LightToBake::Lightmaps
                                                  : LightToBake::None;
}
