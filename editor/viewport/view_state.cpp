#include "editor/viewport/view_state.h"

#include "engine/session/game_run.h"

bool IsGameShown(EditorProgram& program) {
    return CurrentSession(program).game->gameRunActive;
}
