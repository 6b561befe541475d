#pragma once

// Files that travel inside the project.

#include <string_view>
#include <vector>

#include "engine/scene/scene_project.h"

// Stored projects keep the names of files without their folders, so these are ignored; but a file
// with the very same path comes first. The name may be the text of a script. Null: there is none.
const PackedFile* FindPackedFile(const SceneProject& scene, std::string_view name);

// Writes the packed file of this name into the folder, for programs and people that need it there,
// and returns its path. Empty: there is none, or it can't be written.
std::string ExtractPackedFile(SceneProject& scene, std::string_view name, std::string_view folder);
// The files that were changed there since are packed as they are now. False: there are none.
bool TakeBackExtractedFiles(SceneProject& scene);

// Packs the files that a script names between double quotes, as far as they lie in the project's
// folder and none of the name is packed already. Returns how many there were.
int PackQuotedFiles(SceneProject& scene, std::string_view text, std::string_view projectFolder);

// What a script has between double quotes, which is where it names files; in UTF-8. A single quote,
// as in a comment, ends with its line.
std::vector<std::string> QuotedNames(std::string_view text);
