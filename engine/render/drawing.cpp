#include "engine/render/drawing.h"
