#pragma once

#include "engine/runtime/physics/deformables.h"

// A thread share: how the next deformables are made.
struct DeformableSettings {
    DeformableRules rules;
};
