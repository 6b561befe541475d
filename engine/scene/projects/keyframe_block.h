#pragma once

// The keyframe animation of a project.

#include "engine/scene/projects/project_loading.h"
#include "engine/scene/projects/project_writer.h"

[[nodiscard]] bool ReadKeyframes(ProjectReader& reader);
[[nodiscard]] bool WriteKeyframes(ProjectWriter& writer);

// Before the objects: both tracks still have as many as their scenes. A merge joins them.
void PlaceKeyframes(SceneRecord& scene, Project& project, const ProjectPlacement& placement);
