#include "editor/viewport/view_text.h"

#include <cmath>

#include "platform/ui/text_pictures.h"

namespace {

void MakeTexture(RenderDevice& device, ShownText& shown) {
    const RgbaPicture picture = MakeTextPicture(shown.text, shown.height, shown.maximumWidth);
    shown.width = picture.width;
    if (picture.width > 0) {
        // Smaller versions would only blur it.
        const int mipmaps = GetRenderState(device, cachedNewMipmaps);
        SetRenderState(device, renderNewTextures, withoutMipmaps);
        CreateTexture(device, shown.texture, picture.width, picture.height, picture.pixels,
                      picture.width, picture.height, 0);
        SetRenderState(device, renderNewTextures, mipmaps == 1 ? withMipmaps : withoutMipmaps);
    }
}

} // namespace

void DrawViewText(RenderDevice& device, ShownText& shown, std::string_view text, float x, float y,
                  int height, int maximumWidth, const Vec3& colour) {
    if (shown.text != text || shown.height != height || shown.maximumWidth != maximumWidth) {
        shown.text = text;
        shown.height = height;
        shown.maximumWidth = maximumWidth;
        MakeTexture(device, shown);
    }
    if (shown.width > 0) {
        const auto width = static_cast<float>(shown.width);
        SetCurrentTexture(device, shown.texture);
        // On whole pixels, or the letters blur.
        DrawQuad2DAlpha(device, std::round(x - width / 2), std::round(y), width,
                        static_cast<float>(height), 0, 0, 1, 1, colour.x, colour.y, colour.z, 1);
    }
}
