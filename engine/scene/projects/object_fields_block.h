#pragma once

// The last block of a project: what its objects have beyond the plain records of all other blocks.
// Behind a mark stand numbered blocks of engine/scene/object_fields.h; the numbers of added objects
// follow those of the world objects. Older projects end before it, and their lists are read by
// closing_blocks.h.

#include "engine/scene/projects/project_reader.h"
#include "engine/scene/projects/project_writer.h"

[[nodiscard]] bool ReadFieldsOfObjects(ProjectReader& reader);
[[nodiscard]] bool WriteFieldsOfObjects(ProjectWriter& writer);
