// The methods Peek, Poke, Set and Blt of pixel variables. They belong to the language, so no table
// names them.

#include "engine/scene/secondary_scene.h"
#include "engine/scene/texture_pixels.h"
#include "engine/scriptapi/arguments/handlers.h"

namespace {

// Heights have no channel: the argument behind it moves up.
int32_t TexturePixelAccess(SceneRecord& scene, int32_t texture, std::span<const int32_t, 7> values,
                           PixelRequest request) {
    const PixelMap map = {texture, values[0] != 0};
    const int x = values[1], y = values[2];
    const PixelRectangle rectangle = {x, y, values[3], values[4]};
    switch (request) {
        case PixelRequest::Peek:
            return ReadTexturePixel(scene, map, x, y, values[3]);
        case PixelRequest::Poke:
            if (std::max(x, y) < INT32_MAX) {
                FillTexturePixels(scene, map, {x, y, x + 1, y + 1}, values[3],
                                  values[map.bump ? 3 : 4]);
            }
            break;
        case PixelRequest::Set:
            FillTexturePixels(scene, map, rectangle, values[5], values[map.bump ? 5 : 6]);
            break;
        case PixelRequest::Blt:
            CombineTexturePixels(scene, map, rectangle, values[5], PixelCombination{values[6]});
            break;
    }
    return -1;
}

} // namespace

void BindMemoryPixelFunctions(Session& session) {
    session.script->pixelOperation = [&session](int32_t texture, std::span<const int32_t, 7> values,
                                                PixelRequest request) {
        return TexturePixelAccess(*session.scenes->textureScene, texture, values, request);
    };
}
