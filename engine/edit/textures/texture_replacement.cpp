#include "engine/edit/textures/texture_replacement.h"

#include "engine/scene/projects/project_reader.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_loading.h"

namespace {

struct Replacement {
    std::string path;
    // The scene's at first, and then the new ones; not `used`: that slot stays.
    std::vector<SceneTextureSlot> textures, bumps;
    std::string error = {};
};

// The stored copies come along: they are what the project saves.
SceneTextureSlot SlotWithPictureOf(const KeptTextureSlot& old, const SceneTextureSlot& source) {
    SceneTextureSlot slot = source;
    slot.used = old.used && source.used;
    slot.opacity = old.opacity;
    slot.glowMode = old.glowMode;
    slot.glowParam = old.glowParam;
    slot.storedFlags = old.storedFlags;
    return slot;
}

void ReadPictures(Replacement& data, JobControl& control) {
    ProjectReadOptions options;
    options.stopBehindTextures = true;
    options.control = &control;
    const std::optional<Project> project = ReadProjectFile(data.path, options, data.error);
    if (!project) {
        return;
    }
    ParallelFor(textureSlotCount, 1, [&](int i, int) {
        SceneTextureSlot &texture = data.textures[i], &bump = data.bumps[i];
        texture = SlotWithPictureOf(texture, project->scene->textureSlots[i]);
        texture.used = texture.used && !control.cancelled && DecodeTextureSlot(texture, 0, false);
        bump = SlotWithPictureOf(bump, project->scene->bumpSlots[i]);
        // Decoding empties the slot of heights that are too small to show anything.
        if (bump.used && (control.cancelled || !DecodeBumpSlot(bump, 0))) {
            bump.used = false;
        }
    });
}

bool TakeIfUsed(SceneTextureSlot& slot, SceneTextureSlot& replacement) {
    if (!replacement.used) {
        return false;
    }
    slot = std::move(replacement);
    return true;
}

Outcome PlacePictures(Edit& edit, Replacement& data) {
    if (!data.error.empty()) {
        return Refused(data.error);
    }
    int count = 0;
    for (int i = 0; i < textureSlotCount; i++) {
        const bool hasNewTexture = TakeIfUsed(edit.scene.textureSlots[i], data.textures[i]);
        const bool hasNewBump = TakeIfUsed(edit.scene.bumpSlots[i], data.bumps[i]);
        if (hasNewTexture || hasNewBump) {
            ReloadTextureSlot(edit.scene, i);
            count++;
        }
    }
    return count > 0 ? Done() : Refused("The two projects have no texture numbers in common.");
}

} // namespace

Outcome ReplaceTextures(Edit& edit, const std::string& projectPath) {
    return Later("Loading...",
                 Replacement{projectPath, edit.scene.textureSlots, edit.scene.bumpSlots},
                 ReadPictures, PlacePictures);
}
