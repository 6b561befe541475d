#include "editor/state/requests.h"

#include <algorithm>
#include <utility>

#include "editor/state/editor_program.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/scene/scene_record.h"
#include "engine/session/game_run.h"
#include "platform/ui/application.h"
#include "platform/ui/main_window.h"
#include "platform/ui/messages.h"

namespace {

// No name of a command, such as "O.E.F.", and no lines that tell of objects.
bool IsSentence(std::string_view tip) {
    return tip.ends_with('.') && tip.find(' ') != tip.npos && tip.find('\n') == tip.npos;
}

// Sentences take longer to read. What tells of objects has lines, and is glanced at.
float FramesOfTip(std::string_view text) {
    constexpr size_t shortText = 40;
    if (text.find('\n') != text.npos) {
        return statusTipFrames;
    }
    constexpr float framesOfLetter = 3;
    const size_t more = std::max(text.size(), shortText) - shortText;
    return statusTipFrames + framesOfLetter * static_cast<float>(more);
}

// Many commands take a single object, which that message alone doesn't tell.
std::string WithReason(EditorProgram& program, std::string_view text) {
    const bool isSeveral = text == nothingToDoMessage && CurrentScene(program).multiSelectMode;
    return std::string(text) + (isSeveral ? " Several objects can be selected: click the four "
                                            "squares to work on a single one."
                                          : "");
}

} // namespace

void RequestFrame(EditorProgram& program) {
    if (program.window != nullptr) {
        program.window->RequestFrame();
    }
}

void PostCommand(EditorProgram& program, int id) {
    PostCommand(program, id, HeldKeysOf(Keys(program)));
}

void PostCommand(EditorProgram& program, int id, HeldKeys keys) {
    program.postedCommands.push_back({id, keys, program.input.press});
    RequestFrame(program);
}

void ShowStatusText(EditorProgram& program, std::string_view text) {
    StatusTip& tip = program.statusTip;
    // The window takes its tip away by itself, also while no frames are drawn.
    if (program.window != nullptr && !program.window->TipShown() && !tip.isNew) {
        tip.statusTipCountdown = 0;
    }
    // A long one makes way for the next as soon as a short one.
    const float extraFrames = FramesOfTip(tip.statusTipText) - statusTipFrames;
    const bool isMoreThanName = IsSentence(text) && !IsSentence(tip.statusTipText);
    if (text.empty() || (tip.statusTipCountdown > extraFrames && !isMoreThanName)) {
        return;
    }
    tip.statusTipText = text;
    tip.statusTipCountdown = FramesOfTip(text);
    tip.isNew = true;
    RequestFrame(program);
}

void HideStatusTip(EditorProgram& program) {
    program.statusTip.statusTipCountdown = 0;
    if (program.window != nullptr) {
        program.window->HideTip();
    }
}

void UpdateStatusTip(EditorProgram& program) {
    StatusTip& tip = program.statusTip;
    tip.statusTipHold = std::max(tip.statusTipHold - program.input.frameStepFactor, 0.0f);
    if (tip.statusTipCountdown <= 0) {
        return;
    }
    // The first frame may follow a long pause, which must not use the tip's time up.
    const bool isNew = std::exchange(tip.isNew, false);
    tip.statusTipCountdown -= isNew ? 1 : program.input.frameStepFactor;
    const bool waits = IsSentence(tip.statusTipText);
    if ((tip.statusTipCountdown <= 0 && !waits) || CurrentSession(program).game->gameRunActive) {
        HideStatusTip(program);
    } else if (isNew && program.window != nullptr) {
        constexpr int untilNextInput = 0;
        program.window->ShowTip(tip.statusTipText,
                                waits ? untilNextInput : static_cast<int>(tip.statusTipCountdown));
    }
}

void ShowMessageText(EditorProgram& program, std::string_view text) {
    const std::string message = WithReason(program, text);
    if (program.window == nullptr) {
        program.unseenMessages.push_back(message);
        return;
    }
    HideStatusTip(program);
    ShowMessage({.text = message});
}

void ShowLongMessage(EditorProgram& program, std::string_view text) {
    if (program.window == nullptr) {
        program.unseenMessages.emplace_back(text);
    } else {
        ShowMessage({.text = text, .isLong = true});
    }
}

void SetArrowCursor(EditorProgram& program) {
    if (program.window != nullptr) {
        program.window->SetPointer(PointerShape::Arrow);
    }
}

void SetWaitCursor(EditorProgram& program) {
    if (program.window != nullptr) {
        program.window->SetPointer(PointerShape::Wait);
        RunOnInterfaceThread([&program] { SetArrowCursor(program); });
    }
}

void ShowEditorCursor(EditorProgram& program, bool show) {
    if (program.window != nullptr) {
        program.window->ShowPointer(show);
    }
}
