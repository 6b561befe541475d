#include "engine/render/render_states.h"
