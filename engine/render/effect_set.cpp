#include "engine/render/effect_set.h"
