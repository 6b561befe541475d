#pragma once

// Where clones stand now. A body moves its clone without touching the clone's position and
// rotation.

#include "engine/animation/keyframe_track.h"

struct Clone;
struct Prop;

// Null: the clone's own fields place it. Bodies move only clones that are seen by their distance.
const Prop* MovingBodyOf(const Clone& clone);
ObjectPlace PlaceOf(const Clone& clone);
