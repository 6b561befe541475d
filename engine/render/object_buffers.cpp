#include "engine/render/object_buffers.h"
