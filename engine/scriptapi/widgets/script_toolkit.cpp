#include "engine/scriptapi/widgets/script_toolkit.h"

#include "engine/game/game_camera.h"
#include "engine/game/game_pointer.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/api.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "platform/basics/utf8.h"

namespace {

constexpr size_t mostEvents = 4096;

void RunToolEvents(Session& session, int id) {
    const auto count = std::ranges::count(RunShare<ScriptToolkit>(session).toolEvents, id);
    for (int64_t i = 0; i < count && !HasScriptFailed(session); i++) {
        const ScriptCallback function = RunShare<ScriptToolkit>(session).toolbarFunction;
        if (function) {
            NamedInt(session.script->names, "MESSAGE_ID") = id;
            RunCallback(session, function);
        }
    }
}

// The script's own function can have closed the box, and opened another one.
void AnswerMessageBox(Session& session, int box) {
    ScriptToolkit& share = RunShare<ScriptToolkit>(session);
    const int64_t serial = share.toolkit.scriptDialogs[box]->serial;
    const ScriptCallback function = share.messageBoxFunction;
    NamedInt(session.script->names, "MESSAGE_ID") = messageBoxButton;
    RunCallback(session, function);
    if (FindDialog(share.toolkit, box, serial) != nullptr) {
        CloseMessageBox(session, box);
    }
}

} // namespace

Toolkit& ToolkitOf(Session& session) {
    Toolkit& toolkit = RunShare<ScriptToolkit>(session).toolkit;
    GameHost& host = *session.host;
    toolkit.device = host.device;
    toolkit.input = &host.input;
    toolkit.pointer = MouseInTarget(session);
    if (toolkit.lastSerial == 0) {
        toolkit.lastSerial = 1;
        toolkit.clipboard = {
            [&host] { return host.clipboardText(); },
            [&host](std::string_view text) { host.setClipboardText(Utf8FromWindows1252(text)); }};
    }
    toolkit.windowing.viewWidth = ViewportWidth(session);
    toolkit.windowing.viewHeight = ViewportHeight(session);
    toolkit.windowing.frameUnits = session.game->frameStepFactor;
    return toolkit;
}

Toolkit& ToolkitOf(const ScriptCall& call) {
    return ToolkitOf(*call.session);
}

bool HasNativeWindows(Session& session) {
    return SessionShare<WindowingHost>(session).showsModuleWindows &&
           session.scenes->currentModuleScene != nullptr;
}

void RunWindowingEvents(Session& session, WindowingSource source, int owner, int id) {
    if (source == WindowingSource::Toolbar) {
        RunToolEvents(session, id);
        return;
    }
    const ScriptToolkit& share = RunShare<ScriptToolkit>(session);
    if (source == WindowingSource::Dialog && id == messageBoxButton &&
        share.toolkit.scriptDialogs[owner]->isMessage) {
        AnswerMessageBox(session, owner);
        return;
    }
    const auto findEvents = [&](bool ofAnyOwner) {
        std::vector<int64_t> serials;
        for (const WindowingEvent& event : share.events) {
            if (event.source == source && event.id == id && (ofAnyOwner || event.owner == owner)) {
                serials.push_back(event.serial);
            }
        }
        return serials;
    };
    std::vector<int64_t> matching = findEvents(false);
    if (matching.empty() && source == WindowingSource::ContextualMenu &&
        HasNativeWindows(session)) {
        matching = findEvents(true); // modules set events for the menu below that has the entry
    }
    for (const int64_t serial : matching) {
        const auto event = std::ranges::find(share.events, serial, &WindowingEvent::serial);
        if (event != share.events.end() && !HasScriptFailed(session)) {
            const ScriptCallback function = event->function;
            NamedInt(session.script->names, "MESSAGE_ID") = id;
            RunCallback(session, function);
        }
    }
}

void AddWindowingEvent(Session& session, WindowingEvent event) {
    ScriptToolkit& share = RunShare<ScriptToolkit>(session);
    if (share.events.size() < mostEvents) {
        event.serial = ++share.lastEvent;
        share.events.push_back(std::move(event));
    }
}

void SetMessageOption(Session& session, int resultCode) {
    NamedInt(session.script->names, "MESSAGE_OPTION") = resultCode;
}

void CloseDialog(Session& session, int dialog) {
    ScriptToolkit& share = RunShare<ScriptToolkit>(session);
    std::erase_if(share.events, [dialog](const WindowingEvent& event) {
        return event.source == WindowingSource::Dialog && event.owner == dialog;
    });
    if (share.toolkit.scriptDialogs[dialog] != nullptr) {
        FreeDialog(share.toolkit, dialog);
    }
}

void CloseMessageBox(Session& session, int dialog) {
    CloseDialog(session, dialog);
    if (MessageBoxDialog(RunShare<ScriptToolkit>(session).toolkit) >= 0) {
        NamedInt(session.script->names, "MESSAGE_ID") = -1;
    }
}

int PixelFrom(const ScriptCall& call, int argument) {
    return std::clamp(call.Int(argument), -farthestPixel, farthestPixel);
}

ItemBox BoxFrom(const ScriptCall& call, int first) {
    return {PixelFrom(call, first), PixelFrom(call, first + 1), PixelFrom(call, first + 2),
            PixelFrom(call, first + 3)};
}

bwDialog* DialogAt(const ScriptCall& call) {
    const auto* dialog = ElementAt(call, 0, RunShare<ScriptToolkit>(call).toolkit.scriptDialogs);
    return dialog != nullptr ? dialog->get() : nullptr;
}

DialogItem* DialogItemAt(const ScriptCall& call) {
    bwDialog* dialog = DialogAt(call);
    return dialog != nullptr ? ElementAt(call, 1, dialog->items) : nullptr;
}
