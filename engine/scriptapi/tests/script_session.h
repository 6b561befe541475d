#pragma once

// A session whose project has objects and a script, which logs with LOGi and LOGf.

#include <gmock/gmock.h>

#include "engine/scene/secondary_scene.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/script/context.h"
#include "engine/scriptapi/game_playing.h"
#include "engine/scriptapi/project_scripts.h"
#include "engine/scriptapi/script_functions.h"
#include "engine/session/game_run.h"
#include "engine/session/session.h"

class ScriptSession : public testing::Test {
protected:
    ScriptSession() {
        InitScriptState(*session.script);
        BindScriptFunctions(session.script->api);
        constexpr ScriptHandler logs[] = {{"LOGi", LogInt}, {"LOGf", LogFloat}};
        BindScriptHandlers(session.script->api, logs);
        session.script->log = [](std::string_view) {};
        AddNumberedObjects(scene, 2, 3);
        logged.clear();
    }

    void Compile(std::string_view text) {
        scene.scripts[0] = text;
        EXPECT_TRUE(CompileProjectScript(session, compileShownScript));
        EXPECT_THAT(session.game->scripts.errors, testing::IsEmpty());
    }

    static int32_t LogInt(ScriptCall& call) {
        logged.push_back(static_cast<float>(call.Int(0)));
        return 0;
    }
    static int32_t LogFloat(ScriptCall& call) {
        logged.push_back(call.Float(0));
        return 0;
    }

    Session session;
    SceneRecord& scene = *session.scenes->mainScene;
    static inline std::vector<float> logged;
};
