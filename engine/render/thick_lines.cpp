#include "engine/render/thick_lines.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "engine/render/builtin_textures.h"
#include "engine/render/quad_states.h"
#include "engine/render/render_device.h"
#include "platform/basics/convert.h"

namespace {

constexpr float pi = std::numbers::pi_v<float>;
constexpr OwnQuadStates overAll = {.blend = true, .leavesDepthOff = true};

// A part of a disc around the centre, from one angle to another. The axis says where the angle is
// 0, and how large the disc is.
void DrawFan(RenderDevice& device, Vec2 centre, Vec2 axis, float firstAngle, float lastAngle,
             int steps, const Vec4& color) {
    const auto point = [&](int step) {
        const float part = static_cast<float>(std::min(step, steps)) / static_cast<float>(steps);
        const float angle = firstAngle + (lastAngle - firstAngle) * part;
        const float c = std::cos(angle), s = std::sin(angle);
        return centre + Vec2{axis.x * c - axis.y * s, axis.y * c + axis.x * s};
    };
    for (int step = 0; step < steps; step += 2) {
        DrawQuad2DCorners(
            device,
            std::array<QuadCorner, 4>{
                {{centre, {}}, {point(step), {}}, {point(step + 1), {}}, {point(step + 2), {}}}},
            color);
    }
}

// Of a half-width. A point has a direction, too, so that it shows as a dot.
Vec2 DirectionOf(const ThickLine& line) {
    Vec2 direction = line.to - line.from;
    return Vec2Normalize(direction) > 0 ? direction : Vec2{1, 0};
}

std::array<Vec2, 4> CornersOf(const ThickLine& line, Vec2 direction) {
    const Vec2 across = {direction.y, -direction.x};
    return {line.from - across * line.fromHalfWidth, line.from + across * line.fromHalfWidth,
            line.to + across * line.toHalfWidth, line.to - across * line.toHalfWidth};
}

} // namespace

void DrawThickLine2D(RenderDevice& device, const ThickLine& line) {
    constexpr int fewestSteps = 4, mostSteps = 256;
    const Vec2 direction = DirectionOf(line);
    const float widest = std::max(line.fromHalfWidth, line.toHalfWidth);
    const int steps = TruncateToRange(widest / 8 + fewestSteps, fewestSteps, mostSteps);
    const auto [a, b, c, d] = CornersOf(line, direction);

    const QuadStatesScope scope(device, overAll);
    SetCurrentTexture(device, whiteTexture);
    DrawQuad2DCorners(device, std::array<QuadCorner, 4>{{{a, {}}, {b, {}}, {c, {}}, {d, {}}}},
                      line.color);
    DrawFan(device, line.to, direction * line.toHalfWidth, -pi / 2, pi / 2, steps, line.color);
    DrawFan(device, line.from, direction * -line.fromHalfWidth, -pi / 2, pi / 2, steps, line.color);
}

void DrawThickLine2DTextured(RenderDevice& device, const ThickLine& line,
                             const LineTexture& texture) {
    const Vec2 direction = DirectionOf(line);
    ThickLine longer = line;
    if (texture.hasSquareEnds) {
        longer.from -= direction * line.fromHalfWidth;
        longer.to += direction * line.fromHalfWidth;
    }
    const auto [a, b, c, d] = CornersOf(longer, direction);
    const Vec2 mapB = texture.isTurned ? Vec2{1, 0} : Vec2{0, 1};
    const Vec2 mapD = texture.isTurned ? Vec2{0, 1} : Vec2{1, 0};
    const QuadStatesScope scope(device, overAll);
    DrawQuad2DCorners(device,
                      std::array<QuadCorner, 4>{{{a, {0, 0}}, {b, mapB}, {c, {1, 1}}, {d, mapD}}},
                      line.color);
}

void DrawDisc2D(RenderDevice& device, Vec2 centre, float radius, const Vec4& color) {
    constexpr int steps = 64;
    const QuadStatesScope scope(device, overAll);
    SetCurrentTexture(device, whiteTexture);
    DrawFan(device, centre, {radius, 0}, 0, 2 * pi, steps, color);
}
