#pragma once

// The files that a game reads: what it has written itself comes first, then what is packed into its
// project, then what lies on disk. So a game works the same beside its files and as a single one.
// In the editor changes count: a file beside the project whose content is another one than when the
// project was saved comes before its packed copy, whatever its date. Projects of earlier versions
// don't know the content, so there it has to be newer than the project.

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/io/shared_bytes.h"

struct PackedFile;
struct SceneRecord;
struct Session;

// A session share, which the editor sets.
struct ProjectSaveTime {
    std::optional<int64_t> time; // see FileChangeTime; none: a player, or no file yet
};

// A session share: the files of other projects that its games have loaded since it was opened. Who
// gives the game away needs them, too. Absolute, by the names that scripts have for them: the
// project may have moved to another folder since.
struct PlayedLevels {
    std::map<std::string, std::string> paths;
};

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

// Names of packed files that have changed beside the project.
struct RenewedFiles {
    std::vector<std::string> renewed;
    std::vector<std::string> unpackable; // see ReadFileToPack: they are still packed as they were
};
// Packed copies take what games read instead of them, before the project is saved or given away.
RenewedFiles RenewPackedFiles(Session& session);
// It leaves out those that only their dates speak for: a copied folder may have any. The user is
// asked whether they are packed, and from then on their content counts.
std::vector<std::string> FindFilesThatSeemNewer(Session& session);
void SettleFilesThatSeemNewer(Session& session, bool packsThem);

// Before a game goes on with another project, which may need what the present one has packed.
void KeepPackedFiles(Session& session);
// Before the user opens another one.
void ForgetPackedFiles(Session& session);
