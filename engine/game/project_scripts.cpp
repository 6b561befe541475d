#include "engine/game/project_scripts.h"

#include "engine/scene/packed_files.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/context.h"
#include "engine/script/script_file.h"
#include "engine/session/game_run.h"
#include "engine/session/session.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

bool CompileText(Session& session, int index) {
    ProjectScripts& scripts = session.game->scripts;
    const std::string& text = session.scenes->mainScene->scripts[index];
    if (text.empty()) {
        return true;
    }
    scripts.programs[index].reset();
    scripts.programs[index] = CompileScriptTextWithBackup(session, text);
    if (scripts.programs[index] == nullptr) {
        return false;
    }
    const ScriptProgram& program = *scripts.programs[index];
    scripts.compileStatus = std::to_string(program.globals.size()) + " Variables, " +
                            std::to_string(program.structs.size()) + " Structures and " +
                            std::to_string(program.functions.size()) + " Functions";
    return true;
}

} // namespace

bool CompileProjectScript(Session& session, int mode) {
    ProjectScripts& scripts = session.game->scripts;
    const auto& texts = session.scenes->mainScene->scripts;
    scripts.errors.clear();
    scripts.usesSingleEyeDrawing = texts[scripts.shown].find("setVRSingleEye") != std::string::npos;
    if (mode == freeScriptProgram) {
        scripts.programs[scripts.shown].reset();
        scripts.compileStatus = "...";
        return true;
    }
    bool isCompiled = CompileText(session, scripts.shown);
    for (int i = 0; mode == compileAllScripts && i < static_cast<int>(texts.size()); i++) {
        isCompiled &= i == scripts.shown || CompileText(session, i);
    }
    return isCompiled;
}

ScriptCompiler MakeSceneCompiler(Session& session, const SceneRecord& scene,
                                 std::string_view folder) {
    ScriptCompiler compiler = MakeScriptCompiler(*session.script, folder);
    compiler.readInclude = [&scene, fromDisk = compiler.readInclude](std::string_view name) {
        const PackedFile* packed = FindPackedFile(scene, name);
        return packed != nullptr ? DecodeScriptFile({packed->data.begin(), packed->data.end()})
                                 : fromDisk(name);
    };
    return compiler;
}

void FreeProjectScripts(Session& session) {
    session.game->scripts = {};
}

std::unique_ptr<ScriptProgram> CompileScriptTextWithBackup(Session& session,
                                                           std::string_view text) {
    if (!session.folders.backups.empty()) {
        // Without a copy, the script can still be compiled.
        static_cast<void>(SaveTextFile(
            JoinPath(session.folders.backups, ProjectName(session.project) + ".backup.script.txt"),
            text, Durability::Scratch));
    }
    ScriptCompiler compiler =
        MakeSceneCompiler(session, *session.scenes->mainScene, ProjectFolder(session.project));
    std::unique_ptr<ScriptProgram> program =
        CompileScript(compiler, *session.script, WrapScriptText(text));
    std::vector<std::string>& errors = session.game->scripts.errors;
    errors.insert(errors.end(), compiler.scriptCompileErrors.begin(),
                  compiler.scriptCompileErrors.end());
    return program;
}
