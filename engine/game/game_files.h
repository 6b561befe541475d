#pragma once

// The files that a game reads: what it has written itself comes first, then what is packed into its
// project, then what lies on disk. So a game works the same beside its files and as a single one.

#include <optional>
#include <string>
#include <string_view>

#include "engine/io/shared_bytes.h"

struct PackedFile;
struct SceneRecord;
struct Session;

struct GameFile {
    const PackedFile* packed = nullptr; // until packed files or scenes change; null: read the path
    std::string path;                   // on disk, whether it exists or not; empty: it has none
};

// For a script of this scene. The name is as the script has it, the path where it leads on disk.
// The scene's own packed files come first, then those of the main one and of the projects that the
// game came from.
GameFile FindGameFile(Session& session, const SceneRecord& scene, std::string_view name,
                      std::string path);

bool GameFileExists(const GameFile& file);
// No value: it can't be read.
std::optional<SharedBytes> ReadGameFile(const GameFile& file);

// Before a game goes on with another project, which may need what the present one has packed.
void KeepPackedFiles(Session& session);
// Before the user opens another one.
void ForgetPackedFiles(Session& session);
