#include "platform/gpu/gpu_checks.h"

#include <algorithm>
#include <bit>

GpuRect LevelArea(const GpuTexture& texture, int level) {
    return {0, 0, std::max(texture.width >> level, 1), std::max(texture.height >> level, 1)};
}

bool IsTextureSize(const GpuDevice& device, int width, int height, int levels) {
    return width >= 1 && height >= 1 && width <= device.maxTextureSize &&
           height <= device.maxTextureSize && levels >= 1 &&
           levels <=
               static_cast<int>(std::bit_width(static_cast<unsigned>(std::max(width, height))));
}

bool FitsTexture(const GpuTexture& texture, int level, const GpuRect& area,
                 std::span<const uint8_t> pixels) {
    if (level < 0 || level >= texture.levels) {
        return false;
    }
    const GpuRect whole = LevelArea(texture, level);
    return area.x >= 0 && area.y >= 0 && area.width >= 0 && area.height >= 0 &&
           area.width <= whole.width - area.x && area.height <= whole.height - area.y &&
           pixels.size() == size_t{4} * area.width * area.height;
}

bool FitsBuffer(const GpuBuffer& buffer, uint32_t offset, std::span<const std::byte> data) {
    return offset <= buffer.size && data.size() <= buffer.size - offset;
}
