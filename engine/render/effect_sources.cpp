#include "engine/render/effect_sources.h"
