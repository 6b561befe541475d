// Choosers of files in dialogs.

#include "engine/runtime/toolkit/file_control.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/widgets/script_toolkit.h"
#include "engine/session/open_project.h"
#include "platform/basics/utf8.h"
#include "platform/files/path_names.h"

namespace {

int32_t ShowFolder(const ScriptCall& call, const std::string& folder) {
    if (OwnOfItem<FileControl>(call) == nullptr) {
        return -1;
    }
    FileBrowserChangeDir(*DialogItemAt(call), folder);
    return 0;
}

int32_t ShowGivenFolder(ScriptCall& call) {
    return ShowFolder(call, ScriptPath(call, 2).path);
}

int32_t ShowWorkFolder(ScriptCall& call) {
    return ShowFolder(call, WorkFolder(call.session->project));
}

int32_t ShowProjectFolder(ScriptCall& call) {
    return ShowFolder(call, ProjectFolder(call.session->project));
}

int32_t ShowTextureFolder(ScriptCall& call) {
    const std::string folder = SessionShare<WindowingHost>(call).textureFolder();
    return ShowFolder(call, folder.empty() ? ProjectFolder(call.session->project) : folder);
}

int32_t SetFilter(ScriptCall& call) {
    if (OwnOfItem<FileControl>(call) == nullptr) {
        return -1;
    }
    SetFileControlFilter(*DialogItemAt(call), call.Text(2));
    return 0;
}

template <std::string FileControl::*text>
int32_t GetPath(ScriptCall& call) {
    const auto* control = OwnOfItem<FileControl>(call);
    if (control == nullptr) {
        return -1;
    }
    call.SetText(2, ToScriptText(control->*text));
    return 0;
}

int32_t GetSelectedCount(ScriptCall& call) {
    return OwnOfItem<FileControl>(call) != nullptr
               ? static_cast<int32_t>(CollectSelectedFiles(*DialogItemAt(call)).size())
               : -1;
}

int32_t GetSelectedFile(ScriptCall& call) {
    const auto* control = OwnOfItem<FileControl>(call);
    const std::vector<std::string> names =
        control != nullptr ? CollectSelectedFiles(*DialogItemAt(call)) : std::vector<std::string>();
    const std::string* name = ElementAt(call, 2, names);
    if (name == nullptr) {
        return -1;
    }
    call.SetText(3, ToScriptText(JoinPath(control->folder, *name)));
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setDirectory", ShowGivenFolder},
    {"setDirectoryModels", ShowWorkFolder},
    {"setDirectoryTextures", ShowTextureFolder},
    {"setDirectoryOVQ", ShowProjectFolder},
    {"getDirectory", GetPath<&FileControl::folder>},
    {"getFilename", GetPath<&FileControl::chosenPath>},
    {"setWildCard", SetFilter},
    {"getFileCtrlNumber", GetSelectedCount},
    {"getFileCtrlItem", GetSelectedFile},
};

} // namespace

void BindWidgetsFileControlFunctions(Session& session) {
    BindHandlers(session, handlers);
}
