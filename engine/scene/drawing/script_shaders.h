#pragma once

// The effects that scripts load into a scene's scriptShaders. Objects, textures and clones can have
// them in the place of built-in ones.

#include "engine/scene/drawing/scene_pass.h"

// Gives those that light objects what the pass and its light have to tell, at the start of each
// light: scripts may draw with them in their hooks. The others keep what scripts gave them.
void UpdateScriptShaders(ScenePass& pass);

// The first one, among those that light added objects, that still names its constants AMBIENT or
// COLOR; null: there is none. Games with one don't start.
const ScriptShader* FindScriptShaderWithOldConstantNames(const SceneRecord& scene);
