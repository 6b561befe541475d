#include "engine/game/game_files.h"

#include <algorithm>
#include <array>
#include <map>

#include "engine/game/run_shares.h"
#include "engine/io/checksum.h"
#include "engine/scene/packed_files.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/secondary_scene.h"
#include "platform/files/files.h"
#include "platform/files/growing_files.h"

namespace {

// A session share: of the projects that the game came from, the latest first.
struct EarlierPackedFiles {
    SceneProject files;
    std::string folder; // of the first one; empty: the game is still there
};

// "levels/one.txt" for a path below the game's folder, else the name itself.
std::string PackedNameOf(Session& session, std::string_view name, const std::string& path) {
    const std::string& first = SessionShare<EarlierPackedFiles>(session).folder;
    const std::string folder = ResolvePath(first.empty() ? ProjectFolder(session.project) : first);
    return !folder.empty() && path.starts_with(folder + "/") ? path.substr(folder.size() + 1)
                                                             : std::string(name);
}

// A session share: of files beside projects, since they were read last.
struct KnownChecksums {
    struct File {
        uint64_t stamp = 0; // see FileStamp
        uint32_t checksum = 0;
    };
    std::map<std::string, File> files; // by their paths
};

// No value: there is no such file.
std::optional<uint32_t> KnownChecksumOf(Session& session, const std::string& path) {
    const std::optional<uint64_t> stamp = FileStamp(path);
    if (!stamp) {
        return std::nullopt;
    }
    KnownChecksums::File& known = SessionShare<KnownChecksums>(session).files[path];
    if (known.stamp != *stamp) {
        const std::optional<uint32_t> checksum = ChecksumOfFile(path);
        if (!checksum) {
            return std::nullopt;
        }
        known = {*stamp, *checksum};
    }
    return known.checksum;
}

// The project that files are packed in.
struct SavedProject {
    std::string folder;
    int64_t time = 0; // see FileChangeTime
};

// No value: a player, or there is no file yet.
std::optional<SavedProject> FindSavedProject(Session& session, const SceneProject& project) {
    const std::optional<int64_t> time = SessionShare<ProjectSaveTime>(session).time;
    if (!time) {
        return std::nullopt;
    }
    for (const auto& level : session.scenes->secondaryScenes) {
        if (level != nullptr && level->scene.get() == &project) {
            return SavedProject{FolderOfPath(level->path),
                                FileChangeTime(level->path).value_or(*time)}; // it may be packed
        }
    }
    const EarlierPackedFiles& earlier = SessionShare<EarlierPackedFiles>(session);
    return SavedProject{
        &project == &earlier.files ? earlier.folder : ProjectFolder(session.project), *time};
}

bool IsNewerThan(const PackedFile& packed, int64_t saveTime, const std::string& path) {
    // Copies of a whole folder are written one after another, whatever their age.
    constexpr int64_t copyingTime = 1'000'000'000;
    const std::optional<int64_t> changeTime = FileChangeTime(path);
    return changeTime && *changeTime > saveTime + copyingTime &&
           *changeTime > FileChangeTime(packed.extracted.path).value_or(0);
}

bool HasChangedBeside(Session& session, const SceneProject& project, const PackedFile& packed,
                      const std::string& path) {
    const std::optional<SavedProject> saved = FindSavedProject(session, project);
    if (!saved || !packed.checksumBeside) {
        return saved && IsNewerThan(packed, saved->time, path);
    }
    // A file of the same name in the folder of another project is another file.
    const std::optional<uint32_t> checksum =
        ResolvePath(path) == ResolvePathInside(saved->folder, StoredPathOf(packed))
            ? KnownChecksumOf(session, path)
            : std::nullopt;
    return checksum && *checksum != *packed.checksumBeside;
}

// What games read instead of the packed copy. Empty: they read that.
std::string PathInsteadOf(Session& session, const PackedFile& packed) {
    const SceneRecord& scene = *session.scenes->mainScene;
    const std::string name = StoredPathOf(packed);
    const GameFile read =
        FindGameFile(session, scene, name, ResolvePathInside(ProjectFolder(session.project), name));
    return read.packed == nullptr ? read.path : std::string();
}

void Renew(PackedFile& packed, const SharedBytes& data) {
    packed.data = data;
    packed.checksumBeside = ChecksumOf(data);
}

// Then the user wants the packed copy, even if the game has written the other file and reads that.
bool IsAsWhenSaved(Session& session, const PackedFile& packed) {
    const std::string path =
        ResolvePathInside(ProjectFolder(session.project), StoredPathOf(packed));
    return packed.checksumBeside && KnownChecksumOf(session, path) == packed.checksumBeside;
}

// What the game has written itself is newer for sure.
bool OnlySeemsNewer(Session& session, const PackedFile& packed) {
    return !packed.checksumBeside && !IsWrittenByGame(ResolvePathInside(
                                         ProjectFolder(session.project), StoredPathOf(packed)));
}

} // namespace

GameFile FindGameFile(Session& session, const SceneRecord& scene, std::string_view name,
                      std::string path) {
    const std::array<const SceneProject*, 3> owners = {
        &scene, session.scenes->mainScene.get(), &SessionShare<EarlierPackedFiles>(session).files};
    const SceneProject* owner = nullptr;
    const auto find = [&](auto findIn, std::string_view wanted) {
        const PackedFile* found = nullptr;
        for (size_t i = 0; i < owners.size() && found == nullptr; i++) {
            owner = owners[i];
            found = findIn(*owner, wanted);
        }
        return found;
    };
    const PackedFile* packed = find(FindPackedFile, FileNameOfPath(name));
    if (packed == nullptr) { // as for most files
        return {nullptr, std::move(path)};
    }
    const std::string packedName = PackedNameOf(session, name, path);
    packed = find(FindPackedPath, packedName);
    const bool isOnDisk = packed == nullptr ? FileExists(path)
                                            : IsWrittenByGame(path) ||
                                                  HasChangedBeside(session, *owner, *packed, path);
    if (isOnDisk) {
        return {nullptr, std::move(path)};
    }
    packed = packed != nullptr ? packed : find(FindPackedPathInAnyCase, packedName);
    return {packed != nullptr ? packed : find(FindPackedFile, name), std::move(path)};
}

bool GameFileExists(const GameFile& file) {
    return file.packed != nullptr || FileExists(file.path);
}

std::optional<SharedBytes> ReadGameFile(const GameFile& file) {
    return file.packed != nullptr ? file.packed->data : ReadLargeFile(file.path);
}

RenewedFiles RenewPackedFiles(Session& session) {
    RenewedFiles found;
    for (PackedFile& file : session.scenes->mainScene->packedFiles) {
        const std::string path = OnlySeemsNewer(session, file) || IsAsWhenSaved(session, file)
                                     ? std::string()
                                     : PathInsteadOf(session, file);
        if (path.empty()) {
            continue;
        }
        const std::optional<SharedBytes> data = ReadFileToPack(path);
        if (!data || *data != file.data) {
            (data ? found.renewed : found.unpackable).push_back(StoredPathOf(file));
        }
        if (data) {
            Renew(file, *data);
        }
    }
    return found;
}

std::vector<std::string> FindFilesThatSeemNewer(Session& session) {
    std::vector<std::string> names;
    for (const PackedFile& file : session.scenes->mainScene->packedFiles) {
        const std::optional<SharedBytes> data = OnlySeemsNewer(session, file)
                                                    ? ReadFileToPack(PathInsteadOf(session, file))
                                                    : std::nullopt;
        if (data && *data != file.data) {
            names.push_back(StoredPathOf(file));
        }
    }
    return names;
}

void SettleFilesThatSeemNewer(Session& session, bool packsThem) {
    for (PackedFile& file : session.scenes->mainScene->packedFiles) {
        if (file.checksumBeside) {
            continue;
        }
        const std::optional<SharedBytes> data =
            packsThem ? ReadFileToPack(PathInsteadOf(session, file)) : std::nullopt;
        if (data) {
            Renew(file, *data);
        } else {
            NoteFileBeside(file, ProjectFolder(session.project));
        }
    }
}

void KeepPackedFiles(Session& session) {
    EarlierPackedFiles& earlier = SessionShare<EarlierPackedFiles>(session);
    if (earlier.folder.empty()) {
        earlier.folder = ProjectFolder(session.project);
    }
    std::vector<PackedFile>& kept = earlier.files.packedFiles;
    const std::vector<PackedFile>& files = session.scenes->mainScene->packedFiles;
    for (const PackedFile& file : files) {
        std::erase_if(kept, [&](const PackedFile& old) { return old.path == file.path; });
    }
    kept.insert(kept.begin(), files.begin(), files.end());
}

void ForgetPackedFiles(Session& session) {
    SessionShare<EarlierPackedFiles>(session) = {};
}
