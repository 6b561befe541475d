// A row of tools below the menu bar.

#include "engine/image/png.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/widgets/script_toolkit.h"

namespace {

int32_t NewToolbar(ScriptCall& call) {
    const std::optional<std::vector<uint8_t>> bytes = ReadScriptBytes(ScriptPath(call, 0));
    ImageBuffer picture;
    if (bytes && LoadPngFileBytes(*bytes, picture)) {
        Toolkit& toolkit = ToolkitOf(call);
        SetToolbarPicture(toolkit, std::move(picture));
        toolkit.toolbar.cellW = call.Int(1);
    }
    return 0;
}

int32_t FreeToolbar(ScriptCall& call) {
    Toolkit& toolkit = ToolkitOf(call);
    FreeTextureSlot(*toolkit.textures, toolsTexture);
    FreeTextureSlot(*toolkit.textures, greyToolsTexture);
    toolkit.toolbar.shown = false;
    RunShare<ScriptToolkit>(call).toolEvents.clear();
    return 0;
}

int32_t AddTool(ScriptCall& call) {
    ScriptToolbar& toolbar = ToolkitOf(call).toolbar;
    if (toolbar.tools.size() < toolLimit) {
        AddToolbarTool(toolbar, call.Int(0), call.Int(1) != 0);
        RunShare<ScriptToolkit>(call).toolEvents.push_back(call.Int(0));
    }
    return 0;
}

int32_t SetToolbarFunction(ScriptCall& call) {
    if (const ScriptFunction* function = NamedFunction(call, 0)) {
        RunShare<ScriptToolkit>(call).toolbarFunction = function;
    }
    return 0;
}

template <bool ToolbarTool::*flag>
int32_t SetToolFlag(ScriptCall& call) {
    if (ToolbarTool* tool = FindTool(ToolkitOf(call).toolbar, call.Int(0))) {
        tool->*flag = call.Int(1) != 0;
    }
    return 0;
}

template <bool ToolbarTool::*flag>
int32_t GetToolFlag(ScriptCall& call) {
    const ToolbarTool* tool = FindTool(ToolkitOf(call).toolbar, call.Int(0));
    return tool != nullptr && tool->*flag;
}

constexpr ScriptHandler handlers[] = {
    {"newToolbar", NewToolbar},
    {"freeToolbar", FreeToolbar},
    {"setTool", AddTool},
    {"functionToolbar", SetToolbarFunction},
    {"enableTool", SetToolFlag<&ToolbarTool::enabled>},
    {"toggleTool", SetToolFlag<&ToolbarTool::checked>},
    {"isToolEnabled", GetToolFlag<&ToolbarTool::enabled>},
    {"isToolChecked", GetToolFlag<&ToolbarTool::checked>},
};

} // namespace

void BindWidgetsToolbarFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
