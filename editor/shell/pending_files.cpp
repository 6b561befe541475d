#include "editor/shell/pending_files.h"

#include <algorithm>

#include "editor/dialogs/model_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/projects/modules.h"
#include "editor/projects/project_commands.h"
#include "engine/formats/all/model_import.h"
#include "engine/image/picture_files.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/texture_use.h"
#include "platform/files/files.h"

namespace {

constexpr int loadTextureCommand = 40082; // names the undo step

bool IsProjectWithBank(const std::vector<std::string>& paths) {
    const std::string endings =
        FileExtensionUpper(paths.front()) + " " + FileExtensionUpper(paths.back());
    return endings == "OVQ BANK" || endings == "BANK OVQ";
}

Outcome AddTextureFile(Edit& edit, const std::string& path) {
    const int slot = FindFreeSlot(edit.scene);
    if (!IsTextureSlot(slot)) {
        return Refused("All " + std::to_string(textureSlotCount) + " textures are in use.");
    }
    if (!TextureImageLoad(edit.scene, slot, path, {})) {
        return Refused("The picture can't be read: " + path);
    }
    return Done("TEXTURE " + std::to_string(slot));
}

void OpenPendingFile(EditorProgram& program, const std::string& path) {
    if (IsProjectFile(path)) {
        DoOpenDroppedFiles(program, {path});
    } else if (IsModelFile(path)) {
        ImportDroppedModels(program, {path});
    } else if (IsPictureExtension(path)) {
        SetWaitCursor(program);
        RunEdit(program, loadTextureCommand,
                [path](Edit& edit) { return AddTextureFile(edit, path); });
    } else {
        const bool exists = FileExists(path) || FolderExists(path);
        ShowMessageText(
            program, (exists ? "Files of this kind can't be opened: " : "There is no such file: ") +
                         FileNameOfPath(path));
    }
}

} // namespace

void ProcessPendingFiles(EditorProgram& program, const std::vector<std::string>& paths) {
    if (paths.empty() || RefuseInModuleMode(program)) {
        return;
    }
    if (!program.workerDone || program.opening != nullptr) {
        ShowStatusText(program, workInProgressTip);
    } else if (std::ranges::all_of(paths, IsModelFile)) {
        ImportDroppedModels(program, paths);
    } else if (paths.size() > 2) {
        ShowMessageText(program, "Drop one file at a time, or a project with its bank.");
    } else if (IsProjectWithBank(paths)) {
        DoOpenDroppedFiles(program, paths);
    } else {
        if (paths.size() > 1) {
            ShowMessageText(program, "Only " + FileNameOfPath(paths.front()) + " is opened, not " +
                                         FileNameOfPath(paths.back()) +
                                         ": drop one file at a time.");
        }
        OpenPendingFile(program, paths.front());
    }
}
