#include "engine/render/device_matrices.h"
