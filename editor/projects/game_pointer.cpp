#include "editor/projects/game_pointer.h"

#include <utility>

#include "engine/game/run_shares.h"
#include "engine/session/game_host.h"
#include "platform/ui/dialog.h"
#include "platform/ui/main_window.h"

namespace {

GamePointer& PointerOf(EditorProgram& program) {
    return RunShare<GamePointer>(CurrentSession(program));
}

// Dialogs and other programs have the pointer for themselves.
bool MayHoldPointer(const EditorProgram& program) {
    return program.window == nullptr || (program.window->Active() && !IsModalDialogOpen());
}

void ShowHiddenPointer(EditorProgram& program) {
    if (program.window != nullptr && program.window->IsPointerHidden()) {
        ShowEditorCursor(program, true);
    }
}

} // namespace

void SetPointerCallbacks(EditorProgram& program, GameHost& host) {
    host.movePointer = [&program](int x, int y) {
        // The next frame may come before the window has heard of the move.
        program.input.mouseX = x;
        program.input.mouseY = y + program.layout.viewTop;
        PointerUse& use = PointerOf(program).use;
        use = use == PointerUse::Away ? use : PointerUse::Steered;
        if (program.window != nullptr && MayHoldPointer(program)) {
            program.window->MovePointer(program.input.mouseX, program.input.mouseY);
        }
    };
    host.showPointer = [&program](bool isShown) {
        PointerOf(program).isHidden = !isShown;               // with the next frame
        if (isShown && program.host->input.foregroundInput) { // after a game there may be none
            ShowHiddenPointer(program);
        }
    };
}

void ShareGamePointer(EditorProgram& program) {
    GamePointer& pointer = PointerOf(program);
    GameHost& host = *program.host;
    GameInput& input = host.input;
    input.pointerCaptured = pointer.isCaptured;
    const bool isCovered = input.codeEditorShown || input.pointerCaptured;
    const bool mayHold = MayHoldPointer(program);
    const PointerUse last = std::exchange(pointer.use, PointerUse::Watched);
    const bool isLost = last != PointerUse::Watched && input.mouseCentred && !mayHold;
    if (isCovered || isLost) {
        pointer.use = PointerUse::Away;
    }

    // What a game steers by may leave its view for a frame.
    const bool isOverGame =
        last == PointerUse::Steered || program.input.cursorRegion == CursorRegion::Viewport;
    if (pointer.isHidden && !isCovered && mayHold && isOverGame) {
        ShowEditorCursor(program, false); // anew in each frame, as waiting ends with an arrow
    } else {
        ShowHiddenPointer(program);
    }

    // A game that steers by the pointer measures its way from the middle of the view. There it sees
    // the pointer while that is lost, and in the first frame after it was away.
    if (isLost || (last == PointerUse::Away && pointer.use != PointerUse::Away)) {
        input.mouseX = host.viewportWidth / 2;
        input.mouseY = host.viewportHeight / 2;
    } else if (last == PointerUse::Steered && input.mouseCentred && program.window != nullptr) {
        // What the window was told last may be older than the game's move.
        program.window->PointerPosition(input.mouseX, input.mouseY);
        input.mouseY -= program.layout.viewTop;
    }
}

void LeaveGamePointer(EditorProgram& program) {
    PointerOf(program).use = PointerUse::Away;
    ShowHiddenPointer(program);
}
