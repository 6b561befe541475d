#pragma once

#include "engine/runtime/physics/deformables.h"

// A run share: how the next deformables are made.
struct DeformableSettings {
    DeformableRules rules;
};
