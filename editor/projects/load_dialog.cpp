#include "editor/projects/load_dialog.h"

#include "editor/dialog_kit/pictures.h"
#include "editor/history/run_edit.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/project_commands.h"
#include "editor/projects/project_opening.h"
#include "editor/projects/project_saving.h"
#include "engine/edit/textures/texture_replacement.h"
#include "engine/image/png.h"
#include "engine/scene/projects/project_reader.h"

DialogFlow ShowLoadDialog(EditorProgram& program) {
    // Who has no projects yet looks at those that ship with the program.
    const bool beginsInFolder =
        program.settings.loadStyle && !program.settings.recentFiles.front().empty();
    ProjectOpenOptions options;
    bool replacesTextures = false;
    const auto opensProject = [&] { return !replacesTextures; };
    FileQuestion question = {
        .title = "Load OVQ",
        .folder = beginsInFolder ? ProjectFolder(CurrentSession(program).project)
                                 : JoinPath(program.folders.program, "projects"),
        .patterns = projectFilePatterns,
        .alsoLists = IsProjectFile, // those that were saved without an ending
        .options =
            {CheckField("Replace Textures", replacesTextures).OnChange([&] { options = {}; }),
             CheckField("Textures Downgrade", options.textureDowngrade).When(opensProject),
             CheckField("Objects only", options.objectsOnly).When(opensProject),
             CheckField("Load and add to scene", options.merge).When(opensProject).OnChange([&] {
                 options.objectsOnly |= options.merge;
             })},
        .preview = PreviewProjectFile,
        .informationLines = 5};
    const FileAnswer answer = co_await Ask(question);
    if (answer && replacesTextures) {
        StopGame(program);
        RunEdit(program, CommandId::Load,
                [path = answer.paths.front()](Edit& edit) { return ReplaceTextures(edit, path); });
    } else if (answer) {
        OpenProjectFiles(program, answer.paths, options);
    }
}

FilePreview PreviewProjectFile(const std::string& path, int longestSide) {
    std::string error;
    const std::optional<Project> summary = ReadProjectSummary(path, error);
    if (!summary) {
        return {.information = "Unknown file.\n" + error};
    }
    FilePreview preview = {.information = "File [.OVQ] : \"" + FileNameOfPath(path) + "\"\n" +
                                          summary->header.banner + summary->scene->description};
    std::erase(preview.information, '\r');
    ImageBuffer thumbnail;
    if (LoadPngMemory(summary->scene->thumbnailPng, thumbnail)) {
        preview.picture = PictureForDialog(thumbnail, longestSide);
    }
    return preview;
}
