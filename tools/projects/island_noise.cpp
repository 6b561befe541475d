#include "tools/projects/island_noise.h"

#include <algorithm>
#include <cmath>

namespace {

// A fixed number from 0 to 1 for each point of a grid.
float GridNoise(int x, int z) {
    uint32_t bits = static_cast<uint32_t>(x) * 374761393U + static_cast<uint32_t>(z) * 668265263U;
    bits = (bits ^ (bits >> 13)) * 1274126177U;
    return static_cast<float>((bits ^ (bits >> 16)) & 0xffff) / 0xffff;
}

} // namespace

float Smooth(float from, float to, float value) {
    const float t = std::clamp((value - from) / (to - from), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

float SoftNoise(float x, float z) {
    const float left = std::floor(x), low = std::floor(z);
    const int column = static_cast<int>(left), row = static_cast<int>(low);
    const float u = Smooth(0, 1, x - left), v = Smooth(0, 1, z - low);
    return std::lerp(std::lerp(GridNoise(column, row), GridNoise(column + 1, row), u),
                     std::lerp(GridNoise(column, row + 1), GridNoise(column + 1, row + 1), u), v);
}

float Spots(float x, float z) {
    return 0.5f * SoftNoise(x, z) + 0.3f * SoftNoise(2.1f * x + 7, 2.1f * z) +
           0.2f * SoftNoise(4.3f * x, 4.3f * z + 3);
}

Vec3 Mix(const Vec3& a, const Vec3& b, float part) {
    return a + (b - a) * part;
}

void PaintPixel(uint8_t* pixel, const Vec3& colour) {
    pixel[0] = static_cast<uint8_t>(std::clamp(colour.x, 0.0f, 255.0f));
    pixel[1] = static_cast<uint8_t>(std::clamp(colour.y, 0.0f, 255.0f));
    pixel[2] = static_cast<uint8_t>(std::clamp(colour.z, 0.0f, 255.0f));
    pixel[3] = 255;
}
