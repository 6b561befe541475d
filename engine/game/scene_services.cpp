#include "engine/game/scene_services.h"

#include "engine/game/game_files.h"
#include "engine/game/run_shares.h"
#include "engine/game/secondary_scenes.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"
#include "engine/scene/packed_files.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/texture_loading.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "engine/session/session.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/system/machine.h"

namespace {

bool TakeLoadedTextures(SceneRecord& scene) {
    const bool isLoading = LoadDeferredTextures(scene);
    if (isLoading && scene.textureLoading == nullptr) {
        ReleaseLoadData(scene);
    }
    return isLoading;
}

// A session share.
struct PackedFileWatch {
    double lastLook = 0; // on the machine's clock
};

// Like the function that has loaded it.
std::optional<std::string> ReadShaderText(Session& session, const SceneRecord& scene,
                                          const std::string& name) {
    const auto bytes = ReadGameFile(
        FindGameFile(session, scene, name, ResolvePath(name, ProjectFolder(session.project))));
    return bytes ? std::optional(std::string(bytes->begin(), bytes->end())) : std::nullopt;
}

void RecreateSceneShader(Session& session, SceneRecord& scene, int slot) {
    const auto& kinds = SceneRunShare<ScriptShaderKinds>(scene).ofSlot;
    const ShaderKind kind = kinds.contains(slot) ? kinds.at(slot) : shaderOwnFormat;
    VertexBuffer& buffer = *scene.scriptShaders[slot].buffer;
    const auto textureNames = buffer.textureNames;
    const std::optional<std::string> text =
        ReadShaderText(session, scene, scene.scriptShaders[slot].name);
    if (!text || SetEffectSource(buffer, ShaderSourceOfKind(kind, *text), kind)) {
        return;
    }
    FreeTextureNames(buffer);
    for (int i = 1; i < textureNameSlots; i++) {
        if (!textureNames[i].empty()) {
            SetEffectTextureName(buffer, textureNames[i], i);
        }
    }
    ApplySavedParameters(buffer);
}

void ReloadShaderInScene(Session& session, SceneRecord& scene, std::string_view path) {
    for (int slot = 0; slot < scriptShaderCount; slot++) {
        const ScriptShader& shader = scene.scriptShaders[slot];
        if (shader.buffer != nullptr && FileNameOfPath(shader.name) == FileNameOfPath(path)) {
            RecreateSceneShader(session, scene, slot);
        }
    }
}

} // namespace

bool PollSceneLoading(Session& session) {
    bool isLoading = TakeLoadedTextures(*session.scenes->mainScene);
    RenderDevice& device = *session.host->device;
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary == nullptr || secondary->scene == nullptr || secondary->fromText ||
            secondary->sharedTextures || secondary->scene->textureLoading == nullptr ||
            secondary->textureTable == nullptr) {
            continue;
        }
        Flush2DBatch(device);
        const std::shared_ptr<TextureManager> textures = device.textures;
        SetTextureTable(device, secondary->textureTable);
        isLoading |= TakeLoadedTextures(*secondary->scene);
        SetTextureTable(device, textures);
    }
    return isLoading;
}

void PropagateSceneSettings(Session& session) {
    const SceneRecord& main = *session.scenes->mainScene;
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            ShareEffectSet(main.effectSet, secondary->scene->effectSet);
        }
    }
}

void RefreshWatchedPackedFiles(Session& session) {
    constexpr double pauseSeconds = 0.25;
    double& lastLook = SessionShare<PackedFileWatch>(session).lastLook;
    if (const double now = ClockSeconds(); lastLook == 0 || now - lastLook >= pauseSeconds) {
        lastLook = now;
        session.project.hasChanges |= TakeBackExtractedFiles(*session.scenes->mainScene);
    }
}

std::shared_ptr<SceneRecord> KeepCurrentScene(Session& session) {
    return KeepScene(session, session.scenes->currentScene);
}

void ReloadShader(Session& session, std::string_view path) {
    session.project.hasChanges |= TakeBackExtractedFiles(*session.scenes->mainScene);
    ReloadShaderInScene(session, *session.scenes->mainScene, path);
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            ReloadShaderInScene(session, *secondary->scene, path);
        }
    }
}
