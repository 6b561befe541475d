#pragma once

// Files that travel inside the project.

#include <string_view>

#include "engine/scene/scene_project.h"

// Stored projects keep the names of files without their folders, so these are ignored; but a file
// with the very same path comes first. Null: there is none.
const PackedFile* FindPackedFile(const SceneProject& scene, std::string_view name);

// Packs the files that a script names between double quotes, as far as they lie in the project's
// folder and none of the name is packed already. Returns how many there were.
int PackQuotedFiles(SceneProject& scene, std::string_view text, std::string_view projectFolder);
