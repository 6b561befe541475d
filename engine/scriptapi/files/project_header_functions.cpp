// The description and the thumbnail of another project, as a menu of levels shows them.

#include "engine/game/script_images.h"
#include "engine/image/png.h"
#include "engine/scene/projects/project_reader.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/files/file_handles.h"
#include "platform/basics/utf8.h"

namespace {

ImageBuffer ThumbnailOf(const SceneRecord& scene) {
    constexpr int emptySide = 16;
    ImageBuffer picture = {std::vector<uint8_t>(emptySide * emptySide * 4), emptySide, emptySide};
    static_cast<void>(LoadPngMemory(scene.thumbnailPng, picture)); // else it stays empty
    return picture;
}

template <FileFinder find>
int32_t LoadHeader(ScriptCall& call) {
    ImageBuffer* image = FindElement(call, 1, RunShare<ScriptImages>(call).scriptImages);
    if (image == nullptr || NamedVariable(call, 2).kind != ScriptKind::String) {
        return 0;
    }
    const GameFile file = find(call);
    std::string error;
    const std::optional<Project> summary = file.packed != nullptr
                                               ? ReadPackedProjectSummary(file.packed->data, error)
                                               : ReadProjectSummary(file.path, error);
    if (!summary) {
        return 0;
    }
    PutText(NamedText(call, 2), ToScriptText(summary->scene->description));
    *image = ThumbnailOf(*summary->scene);
    return 1;
}

GameFile FileInProjectFolder(const ScriptCall& call) {
    return ProjectFilePath(call, 0);
}

constexpr ScriptHandler handlers[] = {
    {"ovqLoadHeader", LoadHeader<FileInProjectFolder>},
    {"ovqLoadHeaderFullPath", LoadHeader<FileAtPath>},
};

} // namespace

void BindFilesProjectHeaderFunctions(Session& session) {
    BindHandlers(session, handlers);
}
