#include "editor/projects/game_commands.h"

#include <algorithm>

#include "editor/projects/scene_tabs.h"
#include "engine/scene/secondary_scene.h"
#include "engine/game/game_playing.h"
#include "engine/session/game_run.h"
#include "platform/ui/messages.h"

namespace {

void ShowScriptError(const Session& session) {
    ShowMessage({.title = ProjectName(session.project), .text = session.game->error});
}

void PlayFrame(Session& session) {
    if (!RunGameFrame(session)) {
        ShowScriptError(session);
    }
}

bool HasTemporaryNodes(const SceneRecord& scene) {
    return std::ranges::any_of(scene.worldStates, [](const WorldObjectState& state) {
        return state.boneList != nullptr && !state.boneList->bones.empty();
    });
}

} // namespace

void DoPlayGame(EditorProgram& program) {
    Session& session = CurrentSession(program);
    const SceneRecord& scene = *session.scenes->mainScene;
    if (session.game->gameRunActive) {
        StopGame(program);
    } else if (HasTemporaryNodes(scene)) {
        ShowMessage({.text = "You cannot run animation with Temporary Nodes active."});
    } else if (scene.sceneLoaded && !StartGameRun(session)) {
        ShowScriptError(session);
    }
}

void StopGame(EditorProgram& program) {
    Session& session = CurrentSession(program);
    if (!StopGameRun(session)) {
        ShowScriptError(session);
    }
}

void StopAllGames(EditorProgram& program) {
    StepBackgroundGames(program, [](Session& session) { StopGameRun(session); });
    StopGameRun(CurrentSession(program));
}

void PlayGames(EditorProgram& program) {
    if (!CurrentSession(program).game->gameRunActive) {
        return;
    }
    PlayFrame(CurrentSession(program));
    if (CurrentTab(program).borrowedTabs.empty()) {
        StepBackgroundGames(program, PlayFrame);
    }
}
