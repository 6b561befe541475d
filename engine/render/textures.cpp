#include "engine/render/textures.h"

#include "engine/render/render_device.h"

void RestoreTextures(RenderDevice& device) {
    for (TextureManager* table : {device.textures.get(), device.lightmaps.get()}) {
        for (TextureSlot& slot : table->slots) {
            slot.texture = nullptr;
        }
    }
}
