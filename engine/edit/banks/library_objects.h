#pragma once

// Takes objects out of the projects of the bank browser.

#include <optional>

#include "engine/edit/core/edit.h"

struct SceneRecord;

// The added object becomes the replicate, with its textures: those that the scene has already, or
// copies in free slots. A chosen texture takes the place of the object's own, if it has only one.
Outcome TakeLibraryObject(Edit& edit, const SceneRecord& library, int object,
                          std::optional<int> chosenTexture);
