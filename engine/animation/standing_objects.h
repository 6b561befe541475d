#pragma once

// Objects that stand still: their keys are all at one place. The animation doesn't move them, so
// they stay where the user puts them, whichever key is shown or played.
//
// In the first key the user arranges the scene: what he moved there stands there in all keys once
// he chooses another one. In a later key he may have opened a door that is closed in all others.
// Its keys stay as they are until he stores it.

#include <functional>

#include "engine/animation/animated_scene.h"
#include "engine/animation/keyframe_track.h"

bool StandsStill(const KeyframeTrack& track, bool added, int object);
// Since the user chose the current key.
bool WasMoved(const KeyframeTrack& track, const AnimatedScene& scene, bool added, int object);

// What the keys move, and the user has moved together with an object that stands still.
enum class GoesAlong {
    Linked, // what hangs on it, as a door on its post
    All,    // also what he moved as far, as a house and its door
};

// Takes up new objects. Those that stand still, and that isChosen(added, object), stand where they
// are in all keys. What goes along gets its whole way there.
void PutStandingObjects(KeyframeTrack& track, const AnimatedScene& scene, GoesAlong goesAlong,
                        const std::function<bool(bool added, int object)>& isChosen);
// Those that were moved in the first key, while it is the current one. Before another one is
// chosen, and before the keys are written to a file.
void KeepArrangement(KeyframeTrack& track, const AnimatedScene& scene);
