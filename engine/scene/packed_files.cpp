#include "engine/scene/packed_files.h"

#include <algorithm>

#include "platform/files/files.h"
#include "platform/files/path_names.h"

const PackedFile* FindPackedFile(const SceneProject& scene, std::string_view name) {
    const std::vector<PackedFile>& files = scene.packedFiles;
    auto found = std::ranges::find(files, name, &PackedFile::path);
    if (found == files.end()) {
        const auto fileName = [](const PackedFile& file) { return FileNameOfPath(file.path); };
        found = std::ranges::find(files, FileNameOfPath(name), fileName);
    }
    return found != files.end() ? &*found : nullptr;
}

int PackQuotedFiles(SceneProject& scene, std::string_view text, std::string_view projectFolder) {
    int packed = 0;
    size_t end = 0;
    for (size_t quote = text.find('"'); quote != text.npos; quote = text.find('"', end + 1)) {
        end = text.find('"', quote + 1);
        if (end == text.npos) {
            break;
        }
        const std::string_view name = text.substr(quote + 1, end - quote - 1);
        if (FileNameOfPath(name).empty() || FindPackedFile(scene, name) != nullptr) {
            continue;
        }
        const std::string path = ResolvePathInside(projectFolder, name);
        if (auto data = path.empty() ? std::nullopt : ReadWholeFile(path)) {
            scene.packedFiles.push_back({std::string(name), std::move(*data)});
            packed++;
        }
    }
    return packed;
}
