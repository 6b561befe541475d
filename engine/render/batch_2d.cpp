#include "engine/render/batch_2d.h"

void CreateBatch2D(RenderDevice&) {}

void Flush2DBatch(RenderDevice&) {}

void FlushLineBatch(RenderDevice&) {}
