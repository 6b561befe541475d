#include "editor/projects/game_pointer.h"

#include <utility>

#include "engine/game/run_shares.h"
#include "engine/session/game_host.h"
#include "platform/ui/dialog.h"
#include "platform/ui/main_window.h"

namespace {

// Dialogs and other programs have the pointer for themselves.
bool MayHoldPointer(const EditorProgram& program) {
    return program.window == nullptr ||
           (program.window->Active() && !IsModalDialogOpen() && program.window->ReachesPointer());
}

std::array<int, 2> MiddleOfView(const EditorProgram& program) {
    return {program.host->viewportWidth / 2,
            program.host->viewportHeight / 2 + program.layout.viewTop};
}

} // namespace

void SetPointerCallbacks(EditorProgram& program) {
    program.host->movePointer = [&program](int x, int y) {
        // The next frame may come before the window has heard of the move.
        program.input.mouseX = x;
        program.input.mouseY = y + program.layout.viewTop;
        GamePointer& pointer = RunShare<GamePointer>(CurrentSession(program));
        pointer.use = pointer.use == PointerUse::Away ? pointer.use : PointerUse::Steered;
        pointer.viewMiddle = MiddleOfView(program);
        if (program.window != nullptr && MayHoldPointer(program)) {
            if (program.window->MovesHiddenPointerOnly()) {
                ShowEditorCursor(program, false); // until a frame in which the game leaves it alone
            }
            program.window->MovePointer(program.input.mouseX, program.input.mouseY);
        }
    };
    program.host->showPointer = [&program](bool isShown) {
        RunShare<GamePointer>(CurrentSession(program)).isHidden = !isShown; // with the next frame
        if (isShown && program.host->input.foregroundInput) { // after a game there may be none
            ShowEditorCursor(program, true);
        }
    };
}

void ShareGamePointer(EditorProgram& program) {
    GamePointer& pointer = RunShare<GamePointer>(CurrentSession(program));
    GameInput& input = program.host->input;
    input.pointerCaptured = pointer.isCaptured;
    const bool mayHold = MayHoldPointer(program);
    // A minimised window draws no frame that would see it.
    const bool hasLeft = std::exchange(program.input.hasLeftWindow, false);
    const PointerUse last = hasLeft && pointer.use == PointerUse::Steered && input.mouseCentred
                                ? PointerUse::Away
                                : pointer.use;
    const bool isSteered = last == PointerUse::Steered;
    const bool isLost = last != PointerUse::Watched && input.mouseCentred && !mayHold;
    const bool isAway = isLost || input.codeEditorShown || input.pointerCaptured;
    pointer.use = isAway ? PointerUse::Away : PointerUse::Watched;

    // What a game steers by may leave its view for a frame.
    const bool isOverGame = isSteered || program.input.cursorRegion == CursorRegion::Viewport;
    const bool isHidden = pointer.isHidden || (isSteered && program.window != nullptr &&
                                               program.window->MovesHiddenPointerOnly());
    ShowEditorCursor(program, !isHidden || isAway || !mayHold || !isOverGame);

    // A game that steers by the pointer measures its way from the middle of the view. There it sees
    // the pointer while that is lost, and in the first frame in which it has it back.
    if (isLost || (last == PointerUse::Away && !isAway)) {
        input.mouseX = program.host->viewportWidth / 2;
        input.mouseY = program.host->viewportHeight / 2;
    } else if (isSteered && input.mouseCentred) {
        if (program.window != nullptr) {
            // What the window was told last may be older than the game's move.
            program.window->SteeringPointerPosition(input.mouseX, input.mouseY);
            input.mouseY -= program.layout.viewTop;
        }
        // A view that gets another size has another middle.
        const auto [middleX, middleY] = MiddleOfView(program);
        input.mouseX += middleX - pointer.viewMiddle[0];
        input.mouseY += middleY - pointer.viewMiddle[1];
    }
}
