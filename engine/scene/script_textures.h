#pragma once

// Textures that the text of a script names.

#include <string_view>

#include "engine/scene/texture_use.h"

struct SceneRecord;

struct ScriptTextures {
    TextureFlags named = {}; // by a number in a call that takes a texture
    bool isComplete = true;  // false: another call takes a variable, which may hold any texture
};

void FindScriptTextures(std::string_view script, ScriptTextures& textures);
// Of all scripts of the project.
ScriptTextures FindScriptTextures(const SceneRecord& scene);
