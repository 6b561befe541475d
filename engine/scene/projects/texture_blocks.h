#pragma once

// Textures and bump maps, as they are encoded in their slots.

#include "engine/scene/projects/project_loading.h"
#include "engine/scene/projects/project_writer.h"

[[nodiscard]] bool ReadTextures(ProjectReader& reader);
[[nodiscard]] bool WriteTextures(ProjectWriter& writer);

[[nodiscard]] bool ReadBumpMaps(ProjectReader& reader);
[[nodiscard]] bool WriteBumpMaps(ProjectWriter& writer);

// Behind placement.textures, or nothing if only objects are loaded. They are decoded later.
void PlaceTextures(SceneRecord& scene, Project& project, const ProjectPlacement& placement);

// Before the header is made: faces without a texture get a white one, and each texture a bump map,
// its mean colour and a stored copy. Those that are still being decoded have theirs already. False:
// the error names a texture without any picture.
[[nodiscard]] bool PrepareTexturesForSaving(SceneRecord& scene, const ProjectSaveOptions& options,
                                            std::string& error);
