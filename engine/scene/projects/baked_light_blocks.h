#pragma once

// Baked light: a copy of each world object with numbers of lightmap tiles, and the tiles.

#include "engine/scene/projects/project_loading.h"
#include "engine/scene/projects/project_writer.h"

// Into project.precalculated and, for a scene with bumpMode, also into precalculatedBump: the
// objects come later. Objects without a copy are unlit.
[[nodiscard]] bool ReadWorldPrecalc(ProjectReader& reader);
[[nodiscard]] bool WriteWorldPrecalc(ProjectWriter& writer);

[[nodiscard]] bool ReadLightmaps(ProjectReader& reader);
[[nodiscard]] bool WriteLightmaps(ProjectWriter& writer);

// As if the project had been saved without it.
void ForgetBakedLight(Project& project);

// Into the scene and onto its device, if placement.bakedLight is set.
void PlaceLightmaps(SceneRecord& scene, Project& project, const ProjectPlacement& placement);
