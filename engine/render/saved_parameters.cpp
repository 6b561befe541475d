#include "engine/render/saved_parameters.h"
