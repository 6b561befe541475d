#include "editor/dialog_kit/file_browser.h"
#include "editor/dialogs/model_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/files/vector_frames.h"
#include "engine/game/game_playing.h"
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

// This is no edit, as the project's game may run beside the frames.
void ExportVectorFile(EditorProgram& program, ExportType type, const std::string& path) {
    Session& session = CurrentSession(program);
    GameRun& game = *session.game;
    SceneRecord& scene = CurrentScene(program);
    if (game.gameRunActive) {
        ShowMessageText(program, animationPlayingMessage);
        return;
    }
    SetWaitCursor(program);
    VectorView view = ViewOfEditor(program);
    const bool playsGame = game.options.executeScript && HasKeys(scene.keyframeTrack) &&
                           game.scripts.programs[0] != nullptr;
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
        {FileNameOfPath(path),
         (type == ExportType::Tri ? WriteTriFile : WriteSwfFile)(scene, view)}};
    std::erase_if(files, [](const ModelFile& file) { return file.bytes.empty(); });
    isSound = StopGameRun(session) && isSound;

    const Outcome outcome =
        isSound ? SaveExportedFiles(FolderOfPath(path), files) : Refused(game.error);
    if (IsDone(outcome)) {
        ShowStatusText(program, outcome.tip);
    } else {
        ShowMessageText(program, outcome.message);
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
    options.path = CompletedExportPath(type, answer.paths.front());

    // The browser has asked only about the name that was typed.
    const std::string mainFile = MainExportFile(type, options.path);
    if (mainFile != answer.paths.front() && FileExists(mainFile)) {
        if (!co_await AskToOverwrite(mainFile)) {
            co_return;
        }
    }
    if (type == ExportType::Tri || type == ExportType::Swf) {
        ExportVectorFile(program, type, options.path);
    } else {
        RunEdit(program, id, [options](Edit& edit) { return ExportModelFile(edit, options); });
    }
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
