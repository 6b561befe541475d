#include "engine/mesh/region_atlas.h"
