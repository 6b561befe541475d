#include "engine/render/effect_parameters.h"
