#include "editor/projects/game_commands.h"

#include <algorithm>

#include "editor/projects/scene_tabs.h"
#include "engine/game/game_playing.h"
#include "engine/render/program_fonts.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "engine/sound/mixer.h"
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

GameHost& UpdateGameHost(EditorProgram& program) {
    GameHost& host = *program.host;
    host.device = &program.device;
    host.fonts = &*program.fonts;
    if (host.mixer == nullptr) {
        host.mixer = std::make_shared<Mixer>(std::make_unique<AudioDevice>());
    }
    host.viewportWidth = program.layout.viewportWidth;
    host.viewportHeight = std::max(program.layout.viewportHeight - program.layout.viewTop, 0);

    const EditorInput& input = program.input;
    host.input.keys = &Keys(program);
    host.input.mouseX = input.mouseX;
    host.input.mouseY = input.mouseY - program.layout.viewTop;
    for (const int button : {leftButton, rightButton}) {
        // A click that a script has taken stays taken, and a quick one lasts a frame.
        int& state = host.input.mouseButtons[button];
        state = input.pressed[button] || (state != 0 && input.mouseButtons[button]) ? 1 : 0;
    }
    return host;
}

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
    GameHost& host = UpdateGameHost(program);
    if (!CurrentSession(program).game->gameRunActive) {
        return;
    }
    PlayFrame(CurrentSession(program));
    if (CurrentTab(program).borrowedTabs.empty()) {
        const ScopedValue foreground(host.input.foregroundInput, false);
        StepBackgroundGames(program, PlayFrame);
    }
}
