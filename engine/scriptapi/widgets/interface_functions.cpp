// Simple lists, check boxes, sliders and buttons behind one function.

#include "engine/render/program_fonts.h"
#include "engine/render/render_device.h"
#include "engine/runtime/toolkit/interface_elements.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/widgets/script_toolkit.h"
#include "engine/session/game_host.h"
#include "engine/session/open_project.h"

namespace {

int32_t DrawElements(const ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    Toolkit& toolkit = ToolkitOf(call);
    toolkit.windowing.inactive = false;
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderBlend, blendAlpha);
    DrawInterfaceElements(RunShare<InterfaceElements>(call),
                          {.toolkit = toolkit,
                           .font = HostOf(call).fonts->smallFont,
                           .frameUnits = toolkit.windowing.frameUnits});
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderBlend, blendOff);
    Flush2DBatch(device);
    return -1;
}

// The last argument can be missing.
int32_t RunInterface(ScriptCall& call) {
    const auto operation = static_cast<InterfaceOperation>(call.Int(2));
    const std::string_view text = call.count > 3 ? call.Text(3) : std::string_view();
    auto& elements = RunShare<InterfaceElements>(call);
    if (operation == InterfaceOperation::Draw) {
        return DrawElements(call);
    }
    if (operation == InterfaceOperation::GetText) {
        const std::string* row = InterfaceRowText(elements, call.Int(0), call.Int(1));
        if (row != nullptr && call.count > 3) {
            call.SetText(3, *row);
        }
        return -1;
    }
    InterfaceFiles files = {.workFolder = WorkFolder(call.session->project)};
    if (operation == InterfaceOperation::FillText) {
        const auto bytes = ReadScriptBytes(ScriptPathOf(call, text));
        files.text = bytes ? std::string(bytes->begin(), bytes->end()) : "";
    }
    return InterfaceCommand(elements, call.Int(0), call.Int(1), operation, text, files);
}

constexpr ScriptHandler handlers[] = {{"interface", RunInterface}};

} // namespace

void BindWidgetsInterfaceFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
