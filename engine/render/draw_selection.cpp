#include "engine/render/draw_selection.h"
