#include "engine/game/game_files.h"

#include <algorithm>
#include <array>

#include "engine/game/run_shares.h"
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

// Of the project that these files are packed in.
std::optional<int64_t> SaveTimeOf(Session& session, const SceneProject& project) {
    const std::optional<int64_t> time = SessionShare<ProjectSaveTime>(session).time;
    for (const auto& level : session.scenes->secondaryScenes) {
        if (time && level != nullptr && level->scene.get() == &project) {
            return FileChangeTime(level->path).value_or(*time); // it may be packed itself
        }
    }
    return time;
}

bool IsNewerThan(const PackedFile& packed, std::optional<int64_t> saveTime,
                 const std::string& path) {
    // Copies of a whole folder are written one after another, whatever their age.
    constexpr int64_t copyingTime = 1'000'000'000;
    const std::optional<int64_t> changeTime = saveTime ? FileChangeTime(path) : std::nullopt;
    return changeTime && *changeTime > *saveTime + copyingTime &&
           *changeTime > FileChangeTime(packed.extracted.path).value_or(0);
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
    packed = find(FindPackedPath, PackedNameOf(session, name, path));
    const bool isOnDisk =
        packed == nullptr
            ? FileExists(path)
            : IsWrittenByGame(path) || IsNewerThan(*packed, SaveTimeOf(session, *owner), path);
    if (isOnDisk) {
        return {nullptr, std::move(path)};
    }
    return {packed != nullptr ? packed : find(FindPackedFile, name), std::move(path)};
}

bool GameFileExists(const GameFile& file) {
    return file.packed != nullptr || FileExists(file.path);
}

std::optional<SharedBytes> ReadGameFile(const GameFile& file) {
    return file.packed != nullptr ? file.packed->data : ReadLargeFile(file.path);
}

std::vector<std::string> RenewPackedFiles(Session& session) {
    SceneRecord& scene = *session.scenes->mainScene;
    const std::string folder = ProjectFolder(session.project);
    std::vector<std::string> renewed;
    for (PackedFile& file : scene.packedFiles) {
        const std::string name = StoredPathOf(file);
        const GameFile read = FindGameFile(session, scene, name, ResolvePathInside(folder, name));
        std::optional<SharedBytes> data =
            read.packed == nullptr ? ReadGameFile(read) : std::nullopt;
        if (data && *data != file.data) {
            file.data = std::move(*data);
            renewed.push_back(name);
            session.project.hasChanges = true;
        }
    }
    return renewed;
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
