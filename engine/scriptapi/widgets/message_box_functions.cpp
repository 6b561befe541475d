// A dialog with a text and an "Ok".

#include "engine/script/api.h"
#include "engine/scriptapi/widgets/script_toolkit.h"
#include "engine/session/game_host.h"

namespace {

int32_t NewMessageBox(ScriptCall& call) {
    constexpr float textPart = 0.9f, largerThanTexts = 1.2f;
    constexpr int margin = 20, narrowest = 160;
    Toolkit& toolkit = ToolkitOf(call);
    const WindowingContext& windowing = toolkit.windowing;
    const float scale = std::max(HostOf(call).screen.displayScale, 0.1f) * largerThanTexts;
    const std::string_view message = call.Text(1);

    // As wide as its texts; from half of the view on the message goes over several lines.
    const auto textWidth = static_cast<int>(
        std::max(ToolkitTextWidth(toolkit, message, windowing.textScale * textPart),
                 ToolkitTextWidth(toolkit, call.Text(0), windowing.textScale)));
    const int half = windowing.viewWidth / 2;
    const int shownWidth = std::max(std::min(textWidth, half) + margin, narrowest);
    const auto lines = static_cast<float>(
        WrapText(toolkit, message, static_cast<float>(shownWidth), windowing.textScale * textPart)
            .size());
    const int width = static_cast<int>(static_cast<float>(shownWidth) / scale) + 1;
    const int height =
        static_cast<int>(LineHeight(toolkit, windowing.textScale) * lines / scale) + 1;
    const int buttonHeight =
        static_cast<int>(LineHeight(toolkit, windowing.textScale) / scale) + margin / 4;
    const int place = AddDialog(toolkit, call.Text(0),
                                {0, 0, width + 2 * margin, height + buttonHeight + 3 * margin});
    if (place < 0) {
        return -1;
    }
    bwDialog& dialog = *toolkit.scriptDialogs[place];
    AddDialogItem(toolkit, dialog,
                  {.kind = ItemKind::StaticText,
                   .text = std::string(message),
                   .box = {margin, margin / 2, width, height}});
    AddDialogItem(
        toolkit, dialog,
        {.kind = ItemKind::Button,
         .id = messageBoxButton,
         .text = "Ok",
         .box = {margin + 5, height + 2 * margin - margin / 4, width - 10, buttonHeight}});
    ScaleDialogItems(dialog, scale);
    CenterDialog(dialog, windowing.viewWidth, windowing.viewHeight);
    dialog.isMessage = true;
    const ScriptProgram& program = call.Program();
    const ScriptFunction* function =
        FunctionAt(program, FindScriptFunction(program, "MessageBoxHandlingEvents"));
    const bool isOwn = function != nullptr && function->program != nullptr;
    RunShare<ScriptToolkit>(call).messageBoxFunction = isOwn ? function : nullptr;
    NamedInt(call.session->script->names, "MESSAGE_ID") = -1;
    return place;
}

// The button closes the box by itself; scripts that do it in its place are served, too.
int32_t CloseAnsweredBox(ScriptCall& call) {
    const int box = MessageBoxDialog(ToolkitOf(call));
    if (box < 0 || NamedInt(call.session->script->names, "MESSAGE_ID") != messageBoxButton) {
        return 0;
    }
    CloseMessageBox(*call.session, box);
    return 1;
}

int32_t IsBoxOpen(ScriptCall& call) {
    return MessageBoxDialog(ToolkitOf(call)) >= 0;
}

constexpr ScriptHandler handlers[] = {
    {"newMessageBox", NewMessageBox},
    {"MessageBoxHandlingEvents", CloseAnsweredBox},
    {"MessageBoxActive", IsBoxOpen},
};

} // namespace

void BindWidgetsMessageBoxFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
