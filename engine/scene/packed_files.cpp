#include "engine/scene/packed_files.h"

#include <algorithm>

#include "platform/basics/utf8.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

const PackedFile* FindPackedFile(const SceneProject& scene, std::string_view name) {
    const std::string wanted = ToUtf8(name);
    const std::vector<PackedFile>& files = scene.packedFiles;
    auto found = std::ranges::find(files, wanted, &PackedFile::path);
    if (found == files.end()) {
        const auto fileName = [](const PackedFile& file) { return FileNameOfPath(file.path); };
        found = std::ranges::find(files, FileNameOfPath(wanted), fileName);
    }
    return found != files.end() ? &*found : nullptr;
}

std::string ExtractPackedFile(SceneProject& scene, std::string_view name, std::string_view folder) {
    const PackedFile* found = FindPackedFile(scene, name);
    if (found == nullptr) {
        return {};
    }
    PackedFile& file = scene.packedFiles[found - scene.packedFiles.data()];
    // Projects name their files as they like: only the last name counts, and never leads out.
    const std::string path = ResolvePathInside(folder, FileNameOfPath(file.path));
    if (path.empty() || !SaveWholeFile(path, file.data, Durability::Scratch)) {
        return {};
    }
    for (PackedFile& other : scene.packedFiles) {
        if (other.extracted.path == path) { // it had the same name, in another folder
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
        auto bytes = copy.path.empty() ? std::nullopt : ReadWholeFile(copy.path);
        if (bytes && !std::ranges::equal(*bytes, copy.bytes)) {
            file.data = copy.bytes = std::move(*bytes);
            isAnyChanged = true;
        }
    }
    return isAnyChanged;
}

int PackQuotedFiles(SceneProject& scene, std::string_view text, std::string_view projectFolder) {
    int packed = 0;
    for (std::string& name : QuotedNames(text)) {
        if (FileNameOfPath(name).empty() || FindPackedFile(scene, name) != nullptr) {
            continue;
        }
        const std::string path = ResolvePathInside(projectFolder, name);
        if (auto data = path.empty() ? std::nullopt : ReadWholeFile(path)) {
            scene.packedFiles.push_back({std::move(name), std::move(*data)});
            packed++;
        }
    }
    return packed;
}

std::vector<std::string> QuotedNames(std::string_view text) {
    std::vector<std::string> names;
    size_t end = 0;
    for (size_t quote = text.find('"'); quote != text.npos; quote = text.find('"', end + 1)) {
        end = text.find_first_of("\"\n", quote + 1);
        if (end == text.npos) {
            break;
        }
        if (text[end] == '"') {
            names.push_back(ToUtf8(text.substr(quote + 1, end - quote - 1)));
        }
    }
    return names;
}
