#include "tools/projects/project_tool.h"

#include <algorithm>

#include "engine/scene/projects/project_reader.h"
#include "engine/scene/texture_loading.h"
#include "platform/files/files.h"
#include "platform/jobs/jobs.h"

namespace {

struct SaveOption {
    std::string_view name;
    bool ProjectSaveOptions::*field;
    bool value;
    std::string_view help;
};

constexpr SaveOption saveOptions[] = {
    {"--textures-only", &ProjectSaveOptions::textureBank, true, "a bank of textures"},
    {"--objects-only", &ProjectSaveOptions::objectsOnly, true, "without textures"},
    {"--no-light", &ProjectSaveOptions::bakedLight, false, "without baked light"},
    {"--no-lightmaps", &ProjectSaveOptions::lightmaps, false, "they are computed when it opens"},
    {"--no-keyframes", &ProjectSaveOptions::keyframes, false, "without animation"},
    {"--no-smoothing", &ProjectSaveOptions::smoothing, false, "without smooth world objects"},
    {"--smaller", &ProjectSaveOptions::smaller, true, "packs more slowly"},
    {"--unpacked", &ProjectSaveOptions::unpackedBlocks, true, "nothing is packed"},
    {"--16-bit", &ProjectSaveOptions::quantised16, true, "rounded coordinates of 16 bits"},
    {"--32-bit", &ProjectSaveOptions::quantised32, true, "the same, for meshes of any size"},
    {"--older-objects", &ProjectSaveOptions::olderObjectForms, true, "for older programs"},
    {"--packed-lightmaps", &ProjectSaveOptions::packedLightmaps, true, ""},
    {"--raw-textures", &ProjectSaveOptions::rawTextures, true, "pixels as they are"},
    {"--jpeg2000", &ProjectSaveOptions::jpeg2000, true, "smaller textures, with losses"},
};

void Append(std::string& text, size_t count, std::string_view one, std::string_view several) {
    if (count > 0) {
        text += text.ends_with(':') ? " " : ", ";
        text += std::to_string(count) + " " + std::string(count == 1 ? one : several);
    }
}

size_t CountFaces(const std::vector<std::unique_ptr<Object3D>>& objects) {
    size_t count = 0;
    for (const auto& object : objects) {
        count += object->faces.size();
    }
    return count;
}

// A line for each; empty: all are sound. Their slots hold their pixels then.
std::string NameDamagedPictures(SceneRecord& scene) {
    std::vector<std::string> problems(2 * textureSlotCount);
    ParallelFor(textureSlotCount, 1, [&](int i, int) {
        SceneTextureSlot& texture = scene.textureSlots[i];
        SceneTextureSlot& bump = scene.bumpSlots[i];
        if (texture.used && !DecodeTextureSlot(texture, 0, false)) {
            problems[i] = "Its texture " + std::to_string(i) + " is damaged.";
        }
        if (bump.used && !DecodeBumpSlot(bump, 0)) {
            problems[textureSlotCount + i] = "Its bump map " + std::to_string(i) + " is damaged.";
        }
    });
    std::string lines;
    for (const std::string& problem : problems) {
        lines += lines.empty() || problem.empty() ? problem : "\n" + problem;
    }
    return lines;
}

} // namespace

std::string DescribeProject(std::string_view name, const Project& project) {
    const SceneRecord& scene = *project.scene;
    const auto textures = std::ranges::count(scene.textureSlots, true, &SceneTextureSlot::used);
    const auto scripts =
        std::ranges::count_if(scene.scripts, [](const std::string& text) { return !text.empty(); });
    std::string text = std::string(name) + ":";
    Append(text, scene.worldObjects.size(), "world object", "world objects");
    Append(text, scene.addedObjects.size(), "added object", "added objects");
    Append(text, CountFaces(scene.worldObjects) + CountFaces(scene.addedObjects), "face", "faces");
    Append(text, textures, "texture", "textures");
    Append(text, scene.lightCount, "light", "lights");
    Append(text, scene.vegetals.size(), "plant", "plants");
    Append(text, project.lightmaps.tiles.size(), "lightmap", "lightmaps");
    Append(text, scene.keyframeTrack.cameraKeys.size(), "key", "keys");
    Append(text, scripts, "script", "scripts");
    Append(text, scene.packedFiles.size(), "packed file", "packed files");
    return text.ends_with(':') ? text + " empty" : text;
}

std::string CheckProjectFile(std::string_view path) {
    std::string error;
    const std::optional<Project> project = ReadProjectFile(path, {}, error);
    return project ? NameDamagedPictures(*project->scene) : error;
}

bool SetSaveOption(ProjectSaveOptions& options, std::string_view option) {
    const auto* found = std::ranges::find(saveOptions, option, &SaveOption::name);
    if (found == std::end(saveOptions)) {
        return false;
    }
    options.*found->field = found->value;
    return true;
}

std::string SaveOptionsHelp() {
    constexpr size_t nameWidth = 22;
    std::string text;
    for (const SaveOption& option : saveOptions) {
        std::string line = "    " + std::string(option.name);
        if (!option.help.empty()) {
            line.resize(nameWidth + 4, ' ');
            line += option.help;
        }
        text += line + "\n";
    }
    return text;
}

std::string ConvertProjectFile(std::string_view source, std::string_view target,
                               const ProjectSaveOptions& options, bool ignoreSeal) {
    std::optional<std::vector<uint8_t>> bytes = ReadWholeFile(source);
    if (!bytes) {
        return "The file " + std::string(source) + " can't be read.";
    }
    std::string error, lost;
    std::optional<Project> project = ignoreSeal ? RescueProject(std::move(*bytes), lost)
                                                : ReadProject(std::move(*bytes), {}, error);
    if (!project || !SaveProjectFile(*project, target, options, error)) {
        return project ? error : lost + error;
    }
    if (const std::string pictures = ignoreSeal ? NameDamagedPictures(*project->scene) : "";
        !pictures.empty()) {
        lost += (lost.empty() ? "" : "\n") + pictures;
    }
    return lost.empty() ? lost : "The new file has all that could be rescued.\n" + lost;
}
