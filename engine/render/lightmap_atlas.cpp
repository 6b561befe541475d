#include "engine/render/lightmap_atlas.h"

void FreeLightmapTiles(RenderDevice&) {}
