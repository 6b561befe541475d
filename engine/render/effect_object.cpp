#include "engine/render/effect_object.h"
