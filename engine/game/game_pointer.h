#pragma once

// Where the pointer is for a game, in pixels of the target that it draws into at the moment.

#include "engine/math/vectors.h"

struct Session;

// The mouse alone.
Vec2 MouseInTarget(const Session& session);

// With what the pad's second stick adds. While the game doesn't have the mouse, that is taken to be
// in the middle of the view.
Vec2 GamePointerInTarget(const Session& session);
