#include "engine/render/render_targets.h"
