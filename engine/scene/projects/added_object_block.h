#pragma once

// The added objects of a project.

#include "engine/scene/projects/project_loading.h"
#include "engine/scene/projects/project_writer.h"

[[nodiscard]] bool ReadAddedObjects(ProjectReader& reader);
[[nodiscard]] bool WriteAddedObjects(ProjectWriter& writer);
