#include "engine/render/device_effects.h"
