#pragma once

// The device's textures, as the functions of this folder change them.

#include <memory>
#include <vector>

#include "engine/game/game_device.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

struct SceneRecord;

// For as long as it lives the device has the textures of this scene.
class TextureSceneScope {
public:
    TextureSceneScope(const ScriptCall& call, const SceneRecord& scene);
    ~TextureSceneScope();
    TextureSceneScope(const TextureSceneScope&) = delete;
    TextureSceneScope& operator=(const TextureSceneScope&) = delete;

private:
    RenderDevice& device;
    std::shared_ptr<TextureManager> textures, lightmaps;
};

// For the next draws. Stages that don't exist are left alone.
void ShowOnStage(RenderDevice& device, int stage, int texture);
