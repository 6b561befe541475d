#include "platform/gpu/picture_levels.h"

#include <algorithm>
#include <bit>

std::shared_ptr<const GpuTexture> WithAllLevels(GpuDevice& device,
                                                const std::shared_ptr<const GpuTexture>& picture) {
    auto* maker = dynamic_cast<LevelMaker*>(&device);
    const std::shared_ptr<const GpuTexture> copy =
        maker != nullptr && picture != nullptr ? maker->CopyWithLevels(*picture) : nullptr;
    return copy != nullptr ? copy : picture;
}

int CountLevels(const GpuTexture& picture) {
    return std::bit_width(static_cast<unsigned>(std::max(picture.width, picture.height)));
}
