#include "engine/edit/objects/included_files.h"

#include "engine/edit/core/workbench.h"
#include "engine/scene/packed_files.h"
#include "platform/files/files.h"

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
    std::erase_if(scene.packedFiles, [&](const PackedFile& file) {
        return FileExists(ResolvePathInside(folder, file.path));
    });
    PackQuotedFiles(scene, scene.scripts[0], folder);
    return DoneWithMessage(std::to_string(scene.packedFiles.size()) +
                           " Files Included in OVQ File.");
}
