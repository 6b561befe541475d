#include "engine/render/textures.h"
