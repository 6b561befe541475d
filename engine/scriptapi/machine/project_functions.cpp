// The project that is played: its name, requests for another one, and how it is played.

#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "platform/basics/utf8.h"

namespace {

// A run share. A game answers requests for projects itself, in its handler.
struct ProjectRequests {
    ScriptCallback handler;
    std::string currentName, previousName;
};

void StartRequests(Session& session) {
    RunShare<ProjectRequests>(session) = {
        .currentName = ToScriptText(ProjectName(session.project)),
        .previousName = ToScriptText(session.project.previousName)};
}

int32_t SetRequestHandler(ScriptCall& call) {
    RunShare<ProjectRequests>(call).handler = NamedFunction(call, 0);
    return 0;
}

int32_t RequestProject(ScriptCall& call) {
    ProjectRequests& requests = RunShare<ProjectRequests>(call);
    if (requests.handler) {
        requests.previousName = std::exchange(requests.currentName, call.Text(0));
        RunCallback(*call.session, requests.handler);
    } else if (HostOf(call).openProject) {
        HostOf(call).openProject(ToUtf8(call.Text(0)));
    }
    return 0;
}

int32_t IsRequested(ScriptCall& call) {
    return RunShare<ProjectRequests>(call).currentName == call.Text(0);
}

int32_t GetName(ScriptCall& call) {
    call.SetText(0, ToScriptText(ProjectName(call.session->project)));
    return 0;
}

int32_t GetPreviousName(ScriptCall& call) {
    call.SetText(0, RunShare<ProjectRequests>(call).previousName);
    return 0;
}

int32_t IsBase(ScriptCall& call) {
    const Session& session = *call.session;
    return session.project.isBase && &CurrentScene(call) == session.scenes->mainScene.get();
}

int32_t GetLoop(ScriptCall& call) {
    return call.session->scenes->mainScene->keyframeTrack.loopCount;
}

int32_t SetParam(ScriptCall& call) {
    constexpr std::array options = {&PlayOptions::showEnvironment,   &PlayOptions::cameraAnimation,
                                    &PlayOptions::showAnimationInfo, &PlayOptions::drawGrid,
                                    &PlayOptions::executeScript,     &PlayOptions::singlePlay,
                                    &PlayOptions::showLights,        &PlayOptions::showObjectInfo};
    if (const int number = call.Int(0); number >= 1 && number <= std::ssize(options)) {
        call.session->game->options.*options[number - 1] = call.Int(1) != 0;
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setExecuteOVQ", SetRequestHandler},
    {"executeOVQ", RequestProject},
    {"cmpExecuteOVQ", IsRequested},
    {"getNameOVQ", GetName},
    {"getNamePreviousOVQ", GetPreviousName},
    {"isBaseOVQ", IsBase},
    {"getLoop", GetLoop},
    {"setParam", SetParam},
    {"restartEnable", Answer<0>, Gate::Free}, // nothing depends on its switch
    {"isRecentPlatform", Answer<1>, Gate::Free},
};

} // namespace

void BindMachineProjectFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::Start, StartRequests);
}
