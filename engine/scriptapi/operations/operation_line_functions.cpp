// Lines of the editor's operation language, which a script collects and runs on the current scene.

#include <optional>
#include <tuple>

#include "engine/edit/core/workbench.h"
#include "engine/edit/lines/operation_lines.h"
#include "engine/edit/textures/stock_textures.h"
#include "engine/game/game_playing.h"
#include "engine/game/object_pack_jobs.h"
#include "engine/scene/outdated_levels.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/updating/scene_update.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "platform/basics/text_scan.h"
#include "platform/basics/utf8.h"

namespace {

constexpr size_t maximumLines = 512;

// What lines change beside the scene and the banks.
auto BenchOptions(Workbench& bench) {
    return std::tie(bench.shapePath, bench.shapePathSelection, bench.shapeBackup, bench.ghostOption,
                    bench.fullBooleanOption);
}
using KeptOptions =
    std::tuple<std::vector<Vec3>, std::vector<uint8_t>, std::vector<Vec3>, bool, bool>;

// A thread share. The game's lines go on with its own options as long as the editor's, which stay,
// are those that they began with.
struct GeneratedScript {
    std::vector<std::string> lines;
    std::optional<KeptOptions> editorOptions, gameOptions;
};

int32_t AddLines(ScriptCall& call) {
    std::vector<std::string>& lines = ThreadShare<GeneratedScript>(call).lines;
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
    ThreadShare<GeneratedScript>(call).lines.clear();
    return 0;
}

int32_t RunLines(ScriptCall& call) {
    Session& session = *call.session;
    SceneRecord& scene = CurrentScene(call);
    session.workbench->projectFolder = ProjectFolder(session.project);
    AwakeAllObjects(scene); // operations change any object
    GeneratedScript& script = ThreadShare<GeneratedScript>(call);
    auto options = BenchOptions(*session.workbench);
    const KeptOptions editorOptions = options;
    if (script.editorOptions == editorOptions) {
        options = *script.gameOptions;
    }
    NoteDetailLevels(scene, SceneRunShare<LevelLooks>(scene));
    StockScope stock(scene, *session.workbench);
    Edit edit = {scene, *session.workbench};
    for (const std::string& refusal : RunOperationLines(edit, script.lines)) {
        PrintScriptDebug(call.context.state, refusal);
    }
    stock.PlaceTextures();
    script.editorOptions = editorOptions;
    script.gameOptions = options;
    options = editorOptions;
    DropOutdatedLevels(scene, SceneRunShare<LevelLooks>(scene));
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
