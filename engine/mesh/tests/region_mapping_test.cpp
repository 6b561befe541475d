#include "engine/mesh/region_mapping.h"
