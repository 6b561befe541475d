// Lines of the editor's operation language, which a script collects and runs on the current scene.

#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/operation_lines.h"
#include "engine/game/game_playing.h"
#include "engine/game/object_pack_jobs.h"
#include "engine/scene/updating/scene_update.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "platform/basics/text_scan.h"
#include "platform/basics/utf8.h"

namespace {

constexpr size_t maximumLines = 512;

// A run share.
struct GeneratedScript {
    std::vector<std::string> lines;
};

int32_t AddLines(ScriptCall& call) {
    std::vector<std::string>& lines = RunShare<GeneratedScript>(call).lines;
    const std::string text = ToUtf8(call.Text(0));
    size_t position = 0;
    while (const std::optional<std::string_view> line = NextTextLine(text, position)) {
        const size_t start = line->find_first_not_of(" \t\r");
        if (start == std::string_view::npos) {
            continue;
        }
        if (lines.size() == maximumLines) {
            return call.Fail("More than " + std::to_string(maximumLines) + " lines.");
        }
        lines.emplace_back(line->substr(start, line->find_last_not_of('\r') + 1 - start));
    }
    return 0;
}

int32_t ClearLines(ScriptCall& call) {
    RunShare<GeneratedScript>(call).lines.clear();
    return 0;
}

int32_t RunLines(ScriptCall& call) {
    Session& session = *call.session;
    SceneRecord& scene = CurrentScene(call);
    session.workbench->projectFolder = ProjectFolder(session.project);
    AwakeAllObjects(scene); // operations change any object
    Edit edit = {scene, *session.workbench};
    for (const std::string& refusal :
         RunOperationLines(edit, RunShare<GeneratedScript>(call).lines)) {
        PrintScriptDebug(call.context.state, refusal);
    }
    UpdateScene(scene);
    RestartFrameTimer(session);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"GenScriptAdd", AddLines},
    {"GenScriptClean", ClearLines},
    {"GenScriptDo", RunLines, Gate::Device},
};

} // namespace

void BindOperationsOperationLineFunctions(Session& session) {
    BindHandlers(session, handlers);
}
