#include "editor/dialog_kit/file_browser.h"
#include "editor/dialogs/model_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/projects/game_commands.h"
#include "editor/state/editor_program.h"
#include "engine/edit/files/vector_frames.h"
#include "engine/game/game_playing.h"
#include "engine/scene/scene_record.h"
#include "engine/session/game_run.h"
#include "engine/session/session.h"
#include "platform/files/files.h"

namespace {

// The program's share.
struct ExportMemory {
    std::string folder; // of the last export; empty: the project's
};

FileQuestion QuestionFor(EditorProgram& program, FileDirection direction, std::string patterns) {
    const bool exports = direction == FileDirection::Export;
    const std::string& last = program.shares.Get<ExportMemory>().folder;
    return {.choice = exports ? FileChoice::Save : FileChoice::Open,
            .title = exports ? "Export" : "Import",
            .folder = last.empty() ? WorkFolder(CurrentSession(program).project) : last,
            .patterns = std::move(patterns),
            .buttons = {exports ? "Export" : "Import"}};
}

std::vector<Field> OptionFields(ModelExportOptions& options) {
    using enum ExportType;
    const ExportType type = options.exportFormatType;
    const bool hasBoth = type == OwnMesh || type == Asc || type == Pcb || type == CHeader;
    std::vector<Field> fields;
    if (hasBoth || type == Studio || type == Xml3d || type == BinaryMesh) {
        fields.push_back(CheckField("Export Texture Names", options.exportTextureNames));
    }
    if (hasBoth) {
        fields.push_back(CheckField("Do not inverse mapping coo.", options.exportKeepMapping));
    }
    return fields;
}

VectorView ViewOfEditor(EditorProgram& program) {
    const EditorCamera& camera = CurrentEditor(program).camera;
    const RenderDevice& device = program.device;
    return {.width = program.settings.captureWidth,
            .height = program.settings.captureHeight,
            .eye = camera.cameraEye,
            .target = camera.cameraTarget,
            .focalLength = 2 * device.projectionDistance / static_cast<float>(device.screenHeight),
            .cameraAnimation = CurrentSession(program).game->options.cameraAnimation};
}

// The browser has asked only about the file itself, not about the materials, pictures and data
// beside it. "Forget" leaves all files as they are.
DialogFlow AskAndSave(EditorProgram& program, std::string typedPath, std::vector<ModelFile> files,
                      std::string remark = {}) {
    const std::string folder = FolderOfPath(typedPath);
    std::vector<std::string> lost = FilesLostBySaving(folder, files);
    std::erase(lost, typedPath);
    if (!co_await AskToOverwrite(lost)) {
        co_return;
    }
    const Outcome outcome = SaveExportedFiles(folder, files, remark);
    if (IsDone(outcome)) {
        ShowStatusText(program, outcome.tip);
    } else {
        ShowMessageText(program, outcome.message);
    }
    RequestFrame(program);
}

// This is no edit, as the project's game may run beside the frames.
void ExportVectorFile(EditorProgram& program, ExportType type, const std::string& typedPath) {
    Session& session = CurrentSession(program);
    GameRun& game = *session.game;
    SceneRecord& scene = CurrentScene(program);
    if (game.gameRunActive) {
        ShowMessageText(program, animationPlayingMessage);
        return;
    }
    SetWaitCursor(program);
    VectorView view = ViewOfEditor(program);
    const bool hasGame = game.options.executeScript && HasKeys(scene.keyframeTrack);
    if (hasGame && !CompileForGame(program)) {
        return;
    }
    const bool playsGame = hasGame && game.scripts.programs[0] != nullptr;
    bool isSound = !playsGame || StartGameRun(session);
    if (playsGame) {
        view.runGameStep = [&](float frameStep) {
            const ScopedValue fixedStep(game.fixedFrameStep, frameStep);
            BeginFrame(program.device);
            isSound = RunGameFrame(session) && isSound;
            PresentFrame(program.device);
        };
    }
    std::vector<ModelFile> files = {
        {FileNameOfPath(CompletedExportPath(type, typedPath)),
         (type == ExportType::Tri ? WriteTriFile : WriteSwfFile)(scene, view)}};
    std::erase_if(files, [](const ModelFile& file) { return file.bytes.empty(); });
    isSound = StopGameRun(session) && isSound;

    if (isSound) {
        AskAndSave(program, typedPath, std::move(files));
    } else {
        ShowMessageText(program, game.error);
    }
    RequestFrame(program);
}

} // namespace

DialogFlow ExportDialog(EditorProgram& program, int id, ExportType type) {
    if (const std::string refusal = ExportRefusal(CurrentScene(program), type); !refusal.empty()) {
        ShowMessageText(program, refusal);
        co_return;
    }
    ModelExportOptions options = {type};
    FileQuestion question =
        QuestionFor(program, FileDirection::Export, "*." + std::string(ExportExtensionWord(type)));
    question.options = OptionFields(options);
    const FileAnswer answer = co_await Ask(question);
    if (!answer) {
        co_return;
    }
    program.shares.Get<ExportMemory>().folder = answer.folder;
    options.path = answer.paths.front();
    if (type == ExportType::Tri || type == ExportType::Swf) {
        ExportVectorFile(program, type, options.path);
        co_return;
    }
    options.unsavedFiles = std::make_shared<UnsavedExport>();
    const auto save = [&program, options](const Outcome& outcome) {
        if (IsDone(outcome)) {
            AskAndSave(program, options.path, std::move(options.unsavedFiles->files),
                       options.unsavedFiles->remark);
        }
    };
    RunEdit(program, id, [options](Edit& edit) { return ExportModelFile(edit, options); },
            {.ended = save});
}

DialogFlow AnimationPathFileDialog(EditorProgram& program, int id, FileDirection direction) {
    FileQuestion question = QuestionFor(program, direction, "*.anim");
    if (const FileAnswer answer = co_await Ask(question)) {
        program.shares.Get<ExportMemory>().folder = answer.folder;
        const auto run =
            direction == FileDirection::Export ? ExportAnimationPath : ImportKeyPositions;
        RunEdit(program, id, [run, answer](Edit& edit) { return run(edit, answer.paths.front()); });
    }
}

DialogFlow BoneAnimationFileDialog(EditorProgram& program, int id, FileDirection direction,
                                   BoneFileOptions options) {
    FileQuestion question =
        QuestionFor(program, direction, options.isBinary ? "*.dataanim" : "*.xml *.xanm");
    // The user's collection of animations.
    const std::string collection = JoinPath(program.folders.data, "Mixamo");
    if (options.isBinary && MakeFolder(collection)) {
        question.folder = collection;
    }
    if (const FileAnswer answer = co_await Ask(question)) {
        RunEdit(program, id, [direction, options, path = answer.paths.front()](Edit& edit) {
            return direction == FileDirection::Export ? ExportBoneFile(edit, path, options)
                                                      : ImportBoneFile(edit, path, options);
        });
    }
}
