#include "engine/scene/packed_files.h"

#include <algorithm>
#include <limits>

#include "engine/io/checksum.h"
#include "platform/basics/utf8.h"
#include "platform/files/file_marks.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr const char* writtenByGame = "written-by-game";

// "first/map.txt" of "\\first\\map.txt" and "./first/map.txt".
std::string PlainPath(std::string_view name) {
    std::string path = ToUtf8(name);
    std::ranges::replace(path, '\\', '/');
    while (path.starts_with("./")) {
        path.erase(0, 2);
    }
    path.erase(0, path.find_first_not_of('/'));
    return path;
}

// The first file that fits as it is spelt, else the first one that does in another letter case.
template <class Fits>
const PackedFile* FindInAnyCase(const SceneProject& scene, std::string_view name, Fits fits) {
    const std::string wanted = PlainPath(name), folded = FoldCase(wanted);
    const PackedFile* found = nullptr;
    for (const PackedFile& file : scene.packedFiles) {
        const std::string stored = PlainPath(file.path);
        if (fits(file, stored, wanted)) {
            return &file;
        }
        if (found == nullptr && fits(file, FoldCase(stored), folded)) {
            found = &file;
        }
    }
    return found;
}

} // namespace

const PackedFile* FindPackedPath(const SceneProject& scene, std::string_view path) {
    const auto plainPath = [](const PackedFile& file) { return PlainPath(file.path); };
    const auto found = std::ranges::find(scene.packedFiles, PlainPath(path), plainPath);
    return found != scene.packedFiles.end() ? &*found : nullptr;
}

const PackedFile* FindPackedPathInAnyCase(const SceneProject& scene, std::string_view path) {
    return FindInAnyCase(
        scene, path, [](const PackedFile&, const std::string& stored, const std::string& wanted) {
            return stored == wanted;
        });
}

const PackedFile* FindPackedFile(const SceneProject& scene, std::string_view name) {
    if (name.empty()) {
        return nullptr;
    }
    if (const PackedFile* same = FindPackedPathInAnyCase(scene, name)) {
        return same;
    }
    const auto isItsEnd = [](const PackedFile&, const std::string& stored,
                             const std::string& wanted) { return stored.ends_with("/" + wanted); };
    if (const PackedFile* below = FindInAnyCase(scene, name, isItsEnd)) {
        return below;
    }
    return FindInAnyCase(
        scene, name,
        [](const PackedFile& file, const std::string& stored, const std::string& wanted) {
            return file.fromAnyFolder && wanted.ends_with("/" + stored);
        });
}

std::string NameInFolder(const std::string& folder, const std::string& path) {
    return !folder.empty() && path.starts_with(folder + "/") ? path.substr(folder.size() + 1)
                                                             : FileNameOfPath(path);
}

std::string StoredPathOf(const PackedFile& file) {
    const std::string path = PlainPath(file.path);
    const bool leadsOut = file.path.find_first_of("/\\") == 0 || path.find(':') != path.npos ||
                          ("/" + path).find("/../") != path.npos;
    return leadsOut ? FileNameOfPath(path) : path;
}

bool IsTooLargeToPack(std::string_view path) {
    constexpr int64_t roomForName = 1 << 16;
    return FileSize(path).value_or(0) > std::numeric_limits<int32_t>::max() - roomForName;
}

std::optional<SharedBytes> ReadFileToPack(std::string_view path) {
    return IsTooLargeToPack(path) ? std::nullopt : ReadLargeFile(path);
}

void NoteFileBeside(PackedFile& file, std::string_view folder) {
    file.checksumBeside = ChecksumOfFile(ResolvePathInside(folder, StoredPathOf(file)));
    if (!file.checksumBeside) {
        file.checksumBeside = ChecksumOf(file.data);
    }
}

std::string ExtractPackedFile(SceneProject& scene, std::string_view name, std::string_view folder) {
    const PackedFile* found = FindPackedFile(scene, name);
    if (found == nullptr) {
        return {};
    }
    PackedFile& file = scene.packedFiles[found - scene.packedFiles.data()];
    const std::string path = ResolvePathInside(folder, StoredPathOf(file));
    if (path.empty() || !MakeFolder(FolderOfPath(path)) ||
        !SaveWholeFile(path, file.data, Durability::Scratch)) {
        return {};
    }
    for (PackedFile& other : scene.packedFiles) {
        if (other.extracted.path == path) { // both came from folders that aren't stored
            other.extracted = {};
        }
    }
    file.extracted = {path, file.data};
    return path;
}

bool TakeBackExtractedFiles(SceneProject& scene) {
    bool isAnyChanged = false;
    for (PackedFile& file : scene.packedFiles) {
        ExtractedCopy& copy = file.extracted;
        const auto bytes = copy.path.empty() ? std::nullopt : ReadFileToPack(copy.path);
        if (bytes && *bytes != copy.bytes) {
            file.data = copy.bytes = *bytes;
            isAnyChanged = true;
        }
    }
    return isAnyChanged;
}

void MarkAsWrittenByGame(std::string_view path) {
    MarkFile(path, writtenByGame);
}

bool IsWrittenByGame(std::string_view path) {
    return HasFileMark(path, writtenByGame);
}
