// Lines, discs and single shapes, flat on the target or in the scene.

#include <numbers>

#include "engine/game/fog_layers.h"
#include "engine/mesh/object3d.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/render_device.h"
#include "engine/render/thick_lines.h"
#include "engine/scene/drawing/screen_points.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/view_culling.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/stroke_buffer.h"

namespace {

Vec4 ColorFrom(const ScriptCall& call, int first) {
    return {call.Float(first), call.Float(first + 1), call.Float(first + 2), call.Float(first + 3)};
}

// ---- Thin lines

template <bool hasAlpha>
int32_t DrawLine(ScriptCall& call) {
    DrawLine2DAlpha(DeviceOf(call), call.Float(0), call.Float(1), call.Float(2), call.Float(3),
                    call.Float(4), call.Float(5), call.Float(6), hasAlpha ? call.Float(7) : 1);
    return 0;
}

int32_t DrawLineInScene(ScriptCall& call) {
    DrawLine3D(DeviceOf(call), call.Vector(0), call.Vector(1), call.Float(2), call.Float(3),
               call.Float(4));
    return 0;
}

void BlendOverAll(RenderDevice& device) {
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderBlend, blendAlpha);
}

int32_t DrawCircle(ScriptCall& call) {
    constexpr int sides = 64;
    RenderDevice& device = DeviceOf(call);
    const Vec2 centre = {call.Float(0), call.Float(1)};
    const Vec3 color = VectorFrom(call, 3);
    const auto point = [&](int i) {
        const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(i) / sides;
        return centre + Vec2{std::cos(angle), std::sin(angle)} * call.Float(2);
    };
    BlendOverAll(device);
    for (int i = 0; i < sides; i++) {
        const Vec2 from = point(i), to = point(i + 1);
        DrawLine2D(device, from.x, from.y, to.x, to.y, color.x, color.y, color.z);
    }
    SetRenderState(device, renderBlend, blendOff);
    return 0;
}

// ---- Thick ones

// The arguments: both ends, one or two half-widths, the colour.
ThickLine LineFrom(const ScriptCall& call, bool hasTwoWidths) {
    return {.from = {call.Float(0), call.Float(1)},
            .to = {call.Float(2), call.Float(3)},
            .fromHalfWidth = call.Float(4),
            .toHalfWidth = call.Float(hasTwoWidths ? 5 : 4),
            .color = ColorFrom(call, hasTwoWidths ? 6 : 5)};
}

template <bool hasTwoWidths>
int32_t DrawThickLine(ScriptCall& call) {
    DrawThickLine2D(DeviceOf(call), LineFrom(call, hasTwoWidths));
    return 0;
}

template <bool isTurned, bool hasSquareEnds>
int32_t DrawTexturedLine(ScriptCall& call) {
    DrawThickLine2DTextured(DeviceOf(call), LineFrom(call, false), {isTurned, hasSquareEnds});
    return 0;
}

// The drawing that was recognised last. Its places are parts of half the target.
int32_t DrawStrokes(ScriptCall& call) {
    constexpr float halfWidth = 5;
    RenderDevice& device = DeviceOf(call);
    const auto width = static_cast<float>(CurrentTargetWidth(device) / 2);
    const auto height = static_cast<float>(CurrentTargetHeight(device) / 2);
    for (const auto& [start, end] : ThreadShare<StrokeBuffer>(call).strokeBuffer) {
        DrawThickLine2D(device, {.from = {width * start.x, height * start.y},
                                 .to = {width * end.x, height * end.y},
                                 .fromHalfWidth = halfWidth,
                                 .toHalfWidth = halfWidth,
                                 .color = {0, 0, 0, 1}});
    }
    return 0;
}

int32_t DrawDisc(ScriptCall& call) {
    DrawDisc2D(DeviceOf(call), {call.Float(0), call.Float(1)}, call.Float(2), ColorFrom(call, 3));
    return 0;
}

// ---- Shapes with the current texture

int32_t DrawFlatTriangle(ScriptCall& call) {
    const auto f = [&call](int i) { return call.Float(i); };
    DrawTriangle2D(DeviceOf(call), f(0), f(1), f(2), f(3), f(4), f(5), f(6), f(7), f(8), f(9),
                   f(10), f(11), f(12), f(13), f(14), f(15));
    return 0;
}

template <bool hasMap>
int32_t DrawQuadInScene(ScriptCall& call) {
    const Vec4 map = hasMap ? ColorFrom(call, 4) : Vec4{0, 0, 1, 1};
    const Vec4 color = ColorFrom(call, hasMap ? 8 : 4);
    const Vec2 maps[] = {{map.x, map.y}, {map.z, map.y}, {map.z, map.w}, {map.x, map.w}};
    std::array<ObjectVertex, 4> corners;
    std::array<const ObjectVertex*, 4> pointers;
    for (int i = 0; i < 4; i++) {
        const Vec3 place = call.Vector(i);
        corners[i].x = place.x;
        corners[i].y = place.y;
        corners[i].z = place.z;
        corners[i].u = maps[i].x;
        corners[i].v = maps[i].y;
        pointers[i] = &corners[i];
    }
    DrawTexturedQuad4(DeviceOf(call), pointers, color.x, color.y, color.z, color.w);
    return 0;
}

// A picture over the whole target, which scrolls as the camera turns and is hidden by what is
// nearer than the distance.
int32_t DrawFogBand(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    const SceneRecord& scene = CurrentScene(call);
    const float distance = call.Float(0);
    if (!(distance > 0)) {
        return 0; // it would lie behind the eye
    }
    SetCurrentTexture(device, DeviceTexture(call, 5));
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderDepth, depthNoWrite);
    DrawPanorama(device,
                 {.width = static_cast<float>(CurrentTargetWidth(device)),
                  .height = static_cast<float>(CurrentTargetHeight(device))},
                 HeadingAngle(scene.camera, scene.target), distance, ColorFrom(call, 1));
    Flush2DBatch(device);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"line", DrawLine<false>},
    {"linealpha", DrawLine<true>},
    {"line3d", DrawLineInScene},
    {"drawCircle", DrawCircle},
    {"drawCircleSolid", DrawDisc},
    {"drawLineStrength", DrawThickLine<false>},
    {"drawLineStrengthTwo", DrawThickLine<true>},
    {"drawLineStrengthTexture", DrawTexturedLine<false, false>},
    {"drawLineStrengthTextureCW", DrawTexturedLine<true, false>},
    {"drawLineStrengthTextureR", DrawTexturedLine<false, true>},
    {"drawLineStrengthTextureRCW", DrawTexturedLine<true, true>},
    {"patternDrawlines", DrawStrokes},
    {"drawTriangle", DrawFlatTriangle},
    {"draw3DQuad", DrawQuadInScene<false>},
    {"draw3DQuadUV", DrawQuadInScene<true>},
    {"drawBrouillard", DrawFogBand},
};

} // namespace

void BindDrawingLineFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
