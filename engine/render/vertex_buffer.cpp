#include "engine/render/vertex_buffer.h"
