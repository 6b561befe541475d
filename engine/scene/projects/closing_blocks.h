#pragma once

// The last blocks of a project: the journal of older ones, packed files, and mean colours of
// textures with the normals of point clouds, and others that readers can't compute.

#include "engine/scene/projects/project_loading.h"
#include "engine/scene/projects/project_writer.h"

[[nodiscard]] bool ReadLegacyBuffer(ProjectReader& reader);

[[nodiscard]] bool ReadPackedFiles(ProjectReader& reader);
[[nodiscard]] bool WritePackedFiles(ProjectWriter& writer);

// May be missing in old files.
[[nodiscard]] bool ReadColourTail(ProjectReader& reader);
[[nodiscard]] bool WriteColourTail(ProjectWriter& writer);

void PlacePackedFiles(SceneRecord& scene, Project& project, const ProjectPlacement& placement);
