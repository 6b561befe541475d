#pragma once

#include "engine/edit/core/edit.h"
#include "engine/modeller/rigging/cloth_keys.h"

// The second object, whose selected vertices hold it, becomes the cloth of the current figure: a
// new object with vertex keys for the poses. Long work.
Outcome AnimateSecondAsCloth(Edit& edit, const ClothOptions& options);
