#include "engine/render/shadow_volumes.h"
