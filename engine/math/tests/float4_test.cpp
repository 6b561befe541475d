#include "engine/math/float4.h"
