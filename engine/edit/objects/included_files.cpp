#include "engine/edit/objects/included_files.h"

#include <algorithm>

#include "engine/edit/core/workbench.h"
#include "engine/scene/packed_files.h"
#include "engine/scene/projects/referenced_files.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

bool IsAmong(const std::vector<std::string>& names, const PackedFile& file) {
    return std::ranges::find(names, file.path) != names.end();
}

// In the folder under its whole path, or under its name alone. No value: it isn't there.
std::optional<SharedBytes> ReadFileAnew(const PackedFile& file, const std::string& folder) {
    for (const std::string& name : {StoredPathOf(file), FileNameOfPath(file.path)}) {
        if (const std::string path = ResolvePathInside(folder, name); FileExists(path)) {
            return ReadFileToPack(path);
        }
    }
    return std::nullopt;
}

} // namespace

Outcome ClearIncludedFiles(Edit& edit) {
    std::vector<PackedFile>& files = edit.scene.packedFiles;
    if (files.empty()) {
        return Done("NO DATA FILES");
    }
    const std::optional<int> answer = TakeAnswer(edit);
    if (!answer) {
        return Question(
            "Remove all data files (" + std::to_string(files.size()) + ") from the project ?",
            {"Remove", "Forget"});
    }
    if (*answer != 0) {
        return Cancelled();
    }
    files.clear();
    return Done();
}

Outcome IncludeScriptDataFiles(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::string& folder = edit.bench.projectFolder;
    SceneProject earlier;
    earlier.packedFiles = scene.packedFiles;
    std::erase_if(scene.packedFiles, [&](const PackedFile& file) {
        return FileExists(ResolvePathInside(folder, file.path));
    });
    const std::vector<std::string> unreadable =
        PackQuotedFiles(scene, FindReferencedFiles(AllScripts(scene), {.folders = {folder}}));
    for (PackedFile& file : scene.packedFiles) {
        if (const PackedFile* old = FindPackedPath(earlier, file.path)) {
            file.extracted = old->extracted; // still open in the effect editor
        }
    }
    std::string failures;
    for (const std::string& name : unreadable) {
        if (const PackedFile* old = FindPackedPath(earlier, name)) {
            scene.packedFiles.push_back(*old);
        }
        failures += "\n" + name;
    }
    return DoneWithMessage(Joined(
        scene.packedFiles.size(), " Files Included in OVQ File.",
        failures.empty() ? ""
                         : "\nThese can't be read or are larger than 2 GB, and stay as they were:",
        failures));
}

Outcome IncludeFiles(Edit& edit, const std::vector<std::string>& paths) {
    std::string unreadable;
    bool wasIncluded = false;
    const std::string folder = ResolvePath(edit.bench.projectFolder);
    const std::vector<std::string> written =
        FindReferencedFiles(AllScripts(edit.scene), {.folders = {folder}}).written;
    for (const std::string& path : paths) {
        const std::string name = NameInFolder(folder, path);
        // What the game also writes would be taken for a score that an earlier version has packed.
        const bool fromAnyFolder =
            path != JoinPath(folder, name) && std::ranges::count(written, name) == 0;
        if (FindPackedPath(edit.scene, name) != nullptr) {
            wasIncluded = true;
        } else if (std::optional<SharedBytes> data = ReadFileToPack(path)) {
            edit.scene.packedFiles.push_back(
                {.path = name, .data = std::move(*data), .fromAnyFolder = fromAnyFolder});
            NoteFileBeside(edit.scene.packedFiles.back(), folder);
        } else {
            unreadable += "\n" + name;
        }
    }
    return DoneWithMessage(
        Joined(wasIncluded ? "Some files are already in the list." : "",
               unreadable.empty() ? "" : "These files can't be read or are larger than 2 GB:",
               unreadable));
}

Outcome RemoveIncludedFiles(Edit& edit, const std::vector<std::string>& names) {
    const size_t removed = std::erase_if(
        edit.scene.packedFiles, [&](const PackedFile& file) { return IsAmong(names, file); });
    return removed > 0 ? Done() : Refused("You must selected Files.");
}

Outcome UpdateIncludedFiles(Edit& edit, const std::vector<std::string>& names,
                            const std::string& folder) {
    if (names.empty()) {
        return Refused("You must selected Files.");
    }
    int updated = 0;
    for (PackedFile& file : edit.scene.packedFiles) {
        std::optional<SharedBytes> data =
            IsAmong(names, file) ? ReadFileAnew(file, folder) : std::nullopt;
        if (data) {
            file.data = std::move(*data);
            NoteFileBeside(file, edit.bench.projectFolder);
            updated++;
        }
    }
    return DoneWithMessage(Joined(updated, " files of ", names.size(), " updated."));
}
