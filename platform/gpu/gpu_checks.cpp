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

GpuRect ClipToTarget(const std::optional<GpuRect>& area, const GpuTarget& target) {
    const GpuRect whole{0, 0, target.color->width, target.color->height};
    if (!area) {
        return whole;
    }
    const int64_t left = std::max(area->x, 0);
    const int64_t top = std::max(area->y, 0);
    const int64_t right = std::min<int64_t>(int64_t{area->x} + area->width, whole.width);
    const int64_t bottom = std::min<int64_t>(int64_t{area->y} + area->height, whole.height);
    return {static_cast<int>(left), static_cast<int>(top),
            static_cast<int>(std::max<int64_t>(right - left, 0)),
            static_cast<int>(std::max<int64_t>(bottom - top, 0))};
}

bool HasItsData(const GpuDraw& draw, const std::array<bool, 2>& readsStream) {
    for (size_t i = 0; i < draw.vertices.size(); i++) {
        if (readsStream[i] && draw.vertices[i].buffer == nullptr) {
            return false;
        }
    }
    if (draw.indices.buffer == nullptr) {
        return true;
    }
    const uint64_t end = draw.indices.offset + (uint64_t{draw.first} + draw.count) * 4;
    return end <= draw.indices.buffer->size;
}
