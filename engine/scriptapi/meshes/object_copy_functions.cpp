// Objects on the clipboard, as the editor copies them.

#include "engine/edit/files/object_clipboard.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/session/game_host.h"

namespace {

template <bool added>
int32_t CopyToClipboard(ScriptCall& call) {
    if ((added ? FindAddedMesh : FindWorldMesh)(call, 0) != nullptr) {
        const ObjectRef objects[] = {{added, call.Int(0)}};
        const std::string text = CopyObjectsToText(CurrentScene(call), objects);
        if (!text.empty()) {
            HostOf(call).setClipboardText(text);
        }
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"addedCopyToClipboard", CopyToClipboard<true>},
    {"worldCopyToClipboard", CopyToClipboard<false>},
};

} // namespace

void BindMeshesObjectCopyFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
