#pragma once

// How a scene takes a project: in the place of its own contents, or beside them.
//
// What was read has the numbers of its file. A merge first adds to these what the scene has already
// (ProjectPlacement): objects, textures and lights, wherever they are named. Then each block has a
// function `void PlaceX(SceneRecord& scene, Project& project, const ProjectPlacement& placement)`
// that moves its share into the scene, behind what is there. For a plain load the scene was emptied
// before, and all shifts are 0.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/scene/projects/project_reader.h"

// Scripts and dialogs combine these, and those that make pictures smaller (picture_limits.h).
enum ProjectLoadFlag : unsigned {
    loadReliefMaps = 0x1,         // the scene's bumpMode is on
    keepSceneColours = 0x8,       // ambient light and daylight
    keepLightDirection = 0x40,    // of daylight
    keepEffectSet = 0x400,        // effects are not compiled
    loadSecondaryScene = 0x2000,  // without plants; lights stay out of the device
    forceFullShadowMaps = 0x4000, // shading method 2
    stopLoadBehindTextures = 0x8000,
    withoutTextures = 0x10000,
    loadPreview = 0x20000,         // without lights
    keepTextureNumbers = 0x40000,  // of objects that come without their textures
    decodeTexturesLater = 0x80000, // while the scene is shown
};

struct ProjectLoadOptions {
    unsigned flags = 0;
    bool merge = false;       // the project joins what the scene has
    bool objectsOnly = false; // without textures; those of the scene stay, and are used
    std::function<void(std::string_view text, float fraction)> progress; // see ProjectReadOptions
    const JobControl* control = nullptr;                                 // ends reading; or null
};

// Number n of the project is n + these in the scene: what the scene had of each before.
struct ProjectPlacement {
    int worldObjects = 0;
    int addedObjects = 0;
    int textures = 0; // behind the last used slot; bump maps have the same numbers
    int lights = 0;
    int vegetals = 0;

    // Where the scene has the textures of a merge that brings none: equal pictures; -1: it hasn't.
    std::vector<int> sharedTextures = {};
    std::vector<std::string_view> leftInFile = {}; // what a merge leaves there, for the user

    ProjectLoadOptions options;
    bool bakedLight = false; // the scene shows the one of the project
};

// The number that a texture of the project has in the scene. No value: the scene hasn't got it.
std::optional<int> FindPlacedTexture(int texture, const ProjectPlacement& placement);
// The same, with the first one in the place of those.
int PlacedTexture(int texture, const ProjectPlacement& placement);

// Reads a project and shows it in the scene. On failure the scene is as it was.
struct ProjectLoadResult {
    std::optional<ProjectPlacement> placement; // none: it failed
    std::string error;
};
ProjectLoadResult LoadProjectFile(SceneRecord& scene, std::string_view path,
                                  const ProjectLoadOptions& options);
// The same with bytes, of a project that is packed into another one.
ProjectLoadResult LoadProject(SceneRecord& scene, std::vector<uint8_t> bytes,
                              const ProjectLoadOptions& options);

// ---- The second half of it, for those who read on another thread. Needs the interface thread if
// the scene has a device.

ProjectReadOptions ReadOptionsOf(const ProjectLoadOptions& options);
// False: there is no room for the project, the error says of what, and the scene is as it was.
[[nodiscard]] bool PlaceProject(SceneRecord& scene, Project project,
                                const ProjectLoadOptions& options, ProjectPlacement& placement,
                                std::string& error);
