#pragma once

// The first blocks of a project: its description, thumbnail and scripts, how smooth world objects
// are, and links between objects.

#include "engine/scene/projects/project_loading.h"
#include "engine/scene/projects/project_writer.h"

[[nodiscard]] bool ReadDescription(ProjectReader& reader);
[[nodiscard]] bool WriteDescription(ProjectWriter& writer);

[[nodiscard]] bool ReadThumbnail(ProjectReader& reader);
[[nodiscard]] bool WriteThumbnail(ProjectWriter& writer);

[[nodiscard]] bool ReadScripts(ProjectReader& reader);
[[nodiscard]] bool WriteScripts(ProjectWriter& writer);

// Into project.smoothing, as the objects come later.
[[nodiscard]] bool ReadSmoothing(ProjectReader& reader);
[[nodiscard]] bool WriteSmoothing(ProjectWriter& writer);

[[nodiscard]] bool ReadLinks(ProjectReader& reader);
[[nodiscard]] bool WriteLinks(ProjectWriter& writer);

// What has no room in these blocks stands at the end, where older programs don't read.
[[nodiscard]] bool ReadRest(ProjectReader& reader);
[[nodiscard]] bool WriteRest(ProjectWriter& writer);
// Behind that, if it isn't the usual one.
[[nodiscard]] bool ReadStoredShapePath(ProjectReader& reader);
[[nodiscard]] bool WriteStoredShapePath(ProjectWriter& writer);

// Description, thumbnail, scripts, journal and shape path. A merge leaves those of the scene as
// they are.
void PlaceTexts(SceneRecord& scene, Project& project, const ProjectPlacement& placement);
// Numbers of objects are shifted before.
void PlaceLinks(SceneRecord& scene, Project& project, const ProjectPlacement& placement);
