#include "engine/render/render_device.h"
