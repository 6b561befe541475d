#pragma once

// Files that travel inside the project.

#include <optional>
#include <string>
#include <string_view>

#include "engine/scene/scene_project.h"

// They are stored under their paths in the project's folder. The name may be the end of such a
// path, so that "map.txt" finds "first/map.txt", but "second/map.txt" doesn't; a file with the very
// same path comes first. Of a file that is fromAnyFolder only the last name counts. It may be the
// text of a script. Letter case doesn't matter unless several fit. Null: there is none.
const PackedFile* FindPackedFile(const SceneProject& scene, std::string_view name);
// With the very same path only.
const PackedFile* FindPackedPath(const SceneProject& scene, std::string_view path);
const PackedFile* FindPackedPathInAnyCase(const SceneProject& scene, std::string_view path);

// How a project in this folder names a file: "sounds/a.wav", or "a.wav" if it lies elsewhere.
std::string NameInFolder(const std::string& folder, const std::string& path);
// How a project names a packed file: without the folders of this machine.
std::string StoredPathOf(const PackedFile& file);

// Projects store files of up to 2 GB. One that had a larger one could never be saved.
bool IsTooLargeToPack(std::string_view path);
// No value: it is too large, or can't be read.
std::optional<SharedBytes> ReadFileToPack(std::string_view path);

// Remembers what lies under the file's name in the project's folder, so that only another content
// counts as a change. If nothing does, that is what is packed.
void NoteFileBeside(PackedFile& file, std::string_view folder);

// Writes the packed file of this name below the folder, for programs and people that need it there,
// and returns its path, which ends with StoredPathOf. Empty: there is none, or it can't be written.
std::string ExtractPackedFile(SceneProject& scene, std::string_view name, std::string_view folder);
// The files that were changed there since are packed as they are now. False: there are none.
bool TakeBackExtractedFiles(SceneProject& scene);

// ---- What a game has written itself, such as a best score, is never packed, and read before what
// is. The file carries a mark that stays until another program replaces it.

void MarkAsWrittenByGame(std::string_view path);
bool IsWrittenByGame(std::string_view path);
