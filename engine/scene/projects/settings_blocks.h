#pragma once

// Settings of the editor, light and camera, and plants.

#include "engine/scene/projects/project_loading.h"
#include "engine/scene/projects/project_writer.h"

[[nodiscard]] bool ReadSettings(ProjectReader& reader);
[[nodiscard]] bool WriteSettings(ProjectWriter& writer);

// The focus of the view stands at the end, where older programs don't read.
[[nodiscard]] bool ReadFocus(ProjectReader& reader);
[[nodiscard]] bool WriteFocus(ProjectWriter& writer);

[[nodiscard]] bool ReadView(ProjectReader& reader);
[[nodiscard]] bool WriteView(ProjectWriter& writer);

[[nodiscard]] bool ReadVegetals(ProjectReader& reader);
[[nodiscard]] bool WriteVegetals(ProjectWriter& writer);

void PlaceSettings(SceneRecord& scene, Project& project, const ProjectPlacement& placement);
void PlaceView(SceneRecord& scene, Project& project, const ProjectPlacement& placement);
void PlaceVegetals(SceneRecord& scene, Project& project, const ProjectPlacement& placement);
