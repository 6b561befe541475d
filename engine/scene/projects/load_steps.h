#pragma once

// What is computed after a scene has taken a project, so that it can be drawn.

#include "engine/scene/projects/project_loading.h"

// Bounds and rooms, effects, textures, baked light and buffers. Only for the objects that are new,
// as far as the others don't depend on them. The project is what reading left of it.
//
// A scene without baked light gets no buffers here: who shows it decides how.
void FinishLoadedProject(SceneRecord& scene, const Project& project,
                         const ProjectPlacement& placement);
