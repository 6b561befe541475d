#pragma once

// The world objects of a project. Their skeletons, keys and bones follow in blocks of their own.

#include "engine/scene/projects/project_loading.h"
#include "engine/scene/projects/project_writer.h"

[[nodiscard]] bool ReadWorldObjects(ProjectReader& reader);
[[nodiscard]] bool WriteWorldObjects(ProjectWriter& writer);
