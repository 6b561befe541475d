#pragma once

// What a frame does for the session's scenes beside drawing them.

#include <memory>
#include <string_view>

struct SceneRecord;
struct Session;

// Shows the textures that were decoded meanwhile, in all scenes, and lets go of their pixels at the
// end. Never waits. True: another frame has to follow, since some have come or are still to come.
bool PollSceneLoading(Session& session);
