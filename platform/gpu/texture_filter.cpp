#include "platform/gpu/texture_filter.h"

#include <algorithm>

bool FilterLastTexture(GpuDevice& device, GpuFilter filter) {
    auto* filterer = dynamic_cast<TextureFilterer*>(&device);
    return filterer != nullptr && filterer->FilterLast(filter);
}

const GpuTexture* LastTextureOf(const GpuDraw& draw) {
    const auto& textures = draw.pixel.textures;
    const auto last = std::find_if(textures.rbegin(), textures.rend(),
                                   [](auto* each) { return each != nullptr; });
    return last != textures.rend() ? *last : nullptr;
}
