#pragma once

// What a frame does for the session's scenes beside drawing them.

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "engine/render/effect_sources.h"

struct SceneRecord;
struct Session;

// Shows the textures that were decoded meanwhile, in all scenes, and lets go of their pixels at the
// end. Never waits. True: another frame has to follow, since some have come or are still to come.
bool PollSceneLoading(Session& session);

// The secondary scenes draw with the effects of the main one.
void PropagateSceneSettings(Session& session);

// Packs anew the files that were written out for other programs and changed there. It looks a few
// times in a second, however often it is called.
void RefreshWatchedPackedFiles(Session& session);

// Scripts may end a secondary scene while they run within a draw. This keeps its record alive.
std::shared_ptr<SceneRecord> KeepCurrentScene(Session& session);

// ---- Effects of scripts

// A run share of each scene: of its scriptShaders, by their slot. Others have their own format.
struct ScriptShaderKinds {
    std::map<int, ShaderKind> ofSlot;
};

// After an effect file was saved: the effects of all scenes that were loaded from a file of its
// name are compiled anew, each from its own, and keep their users, textures and values. One that
// can't be read or has errors stays as it was.
void ReloadShader(Session& session, std::string_view path);
