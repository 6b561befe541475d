#pragma once

// The editor's commands that rebuild the whole animation with another number of keys.
//
// They return the tip that tells the user what was done. An empty one: there are too few keys for
// it, or there would be more than maximumAnimationKeys, and nothing was changed.

#include <string_view>

#include "engine/animation/keyframe_track.h"

// Spreads the keys so that the added object that moves most between two keys always takes steps of
// about the same size. Nothing to do when no added object moves.
std::string_view LinearizeAnimation(KeyframeTrack& track);
// Appends keys that lead from the last one back to the first.
std::string_view LoopAnimation(KeyframeTrack& track);
// Cuts the corners of all ways, which gives twice as many keys. The camera's always closes.
std::string_view SmoothAnimation(KeyframeTrack& track);
// The same with the ways closed from the last key to the first.
std::string_view SmoothAnimationLoop(KeyframeTrack& track);
