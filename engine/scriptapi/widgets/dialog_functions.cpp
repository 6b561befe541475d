// Dialogs as wholes: windows with a title over the game's picture.

#include "engine/scriptapi/widgets/script_toolkit.h"

namespace {

int32_t NewDialog(ScriptCall& call) {
    return AddDialog(ToolkitOf(call), call.Text(0), BoxFrom(call, 1));
}

int32_t FreeOneDialog(ScriptCall& call) {
    if (DialogAt(call) == nullptr) {
        return -1;
    }
    CloseDialog(*call.session, call.Int(0));
    return 0;
}

// Their events stay, for games that set them once and build their dialogs anew.
int32_t FreeAllDialogs(ScriptCall& call) {
    Toolkit& toolkit = ToolkitOf(call);
    for (int i = 0; i < dialogLimit; i++) {
        if (toolkit.scriptDialogs[i] != nullptr) {
            FreeDialog(toolkit, i);
        }
    }
    return 0;
}

int32_t HasDialogs(ScriptCall& call) {
    return std::ranges::any_of(ToolkitOf(call).scriptDialogs,
                               [](const auto& dialog) { return dialog != nullptr; });
}

int32_t Center(ScriptCall& call) {
    const WindowingContext& windowing = ToolkitOf(call).windowing;
    bwDialog* dialog = DialogAt(call);
    if (dialog == nullptr) {
        return -1;
    }
    CenterDialog(*dialog, windowing.viewWidth, windowing.viewHeight);
    return 0;
}

int32_t Scale(ScriptCall& call) {
    if (HasNativeWindows(*call.session)) {
        return 0;
    }
    bwDialog* dialog = DialogAt(call);
    if (dialog == nullptr) {
        return -1;
    }
    ScaleDialogItems(*dialog, call.Float(1));
    return 0;
}

template <int ItemBox::*field>
int32_t GetDialogField(ScriptCall& call) {
    const bwDialog* dialog = DialogAt(call);
    return dialog != nullptr ? dialog->box.*field : -1;
}

template <int ItemBox::*first, int ItemBox::*second>
int32_t SetDialogFields(ScriptCall& call) {
    bwDialog* dialog = DialogAt(call);
    if (dialog == nullptr) {
        return -1;
    }
    dialog->box.*first = PixelFrom(call, 1);
    dialog->box.*second = PixelFrom(call, 2);
    return 0;
}

int32_t DrawSingleDialog(ScriptCall& call) {
    Session& session = *call.session;
    Toolkit& toolkit = ToolkitOf(call);
    if (DialogAt(call) != nullptr) {
        const int dialog = call.Int(0);
        const int64_t serial = DialogAt(call)->serial;
        std::vector<int> used = RunSingleDialog(toolkit, dialog, call.Int(1) != 0);
        if (used.empty()) {
            used.push_back(-1); // scripts can set an event for it
        }
        SetMessageOption(session, toolkit.windowing.resultCode);
        for (const int id : used) {
            if (FindDialog(toolkit, dialog, serial) != nullptr) {
                RunWindowingEvents(session, WindowingSource::Dialog, dialog, id);
            }
        }
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"newDialog", NewDialog},
    {"freeDialog", FreeOneDialog},
    {"freeAllDialog", FreeAllDialogs},
    {"isADialogDrawn", HasDialogs},
    {"centerDialog", Center},
    {"scaleDialog", Scale},
    {"getDialogX", GetDialogField<&ItemBox::x>},
    {"getDialogY", GetDialogField<&ItemBox::y>},
    {"getDialogW", GetDialogField<&ItemBox::w>},
    {"getDialogH", GetDialogField<&ItemBox::h>},
    {"setDialogXY", SetDialogFields<&ItemBox::x, &ItemBox::y>},
    {"setDialogWH", SetDialogFields<&ItemBox::w, &ItemBox::h>},
    {"drawSingleDialog", DrawSingleDialog},
};

} // namespace

void BindWidgetsDialogFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
