#pragma once

// What a project holds of its objects behind the objects themselves, and its lights. Numbers of
// objects that don't exist are stepped over.

#include "engine/scene/projects/project_loading.h"
#include "engine/scene/projects/project_writer.h"

// Larger lists are among the objects' fields.
constexpr int maximumListedBones = 256;

[[nodiscard]] bool ReadTagTable(ProjectReader& reader);
[[nodiscard]] bool WriteTagTable(ProjectWriter& writer);

[[nodiscard]] bool ReadLights(ProjectReader& reader);
[[nodiscard]] bool WriteLights(ProjectWriter& writer);

[[nodiscard]] bool ReadSkeletons(ProjectReader& reader);
[[nodiscard]] bool WriteSkeletons(ProjectWriter& writer);

[[nodiscard]] bool ReadBoneLists(ProjectReader& reader);
[[nodiscard]] bool WriteBoneLists(ProjectWriter& writer);

[[nodiscard]] bool ReadVertexKeys(ProjectReader& reader);
[[nodiscard]] bool WriteVertexKeys(ProjectWriter& writer);

[[nodiscard]] bool ReadLodObjects(ProjectReader& reader);
[[nodiscard]] bool WriteLodObjects(ProjectWriter& writer);

[[nodiscard]] bool ReadBoneWeights(ProjectReader& reader);
[[nodiscard]] bool WriteBoneWeights(ProjectWriter& writer);

// Onto the device, unless it is a secondary scene.
void PlaceLights(SceneRecord& scene, Project& project, const ProjectPlacement& placement);
