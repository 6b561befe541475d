// Pictures and coloured rectangles, in pixels of the current target.

#include <optional>

#include "engine/game/quad_flip.h"
#include "engine/game/run_settings.h"
#include "engine/game/sharpening.h"
#include "engine/render/quad_states.h"
#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

// A thread share: where gradients end.
struct SecondQuadColor {
    Vec4 quadColor2 = {1, 1, 1, 1};
};

Vec4 ColorFrom(const ScriptCall& call, int first) {
    return {call.Float(first), call.Float(first + 1), call.Float(first + 2), call.Float(first + 3)};
}

// The number of the arguments tells whether there is an opacity.
template <class Share, Vec4 Share::*color>
int32_t SetColor(ScriptCall& call) {
    const Vec3 rgb = VectorFrom(call, 0);
    ThreadShare<Share>(call).*color = {rgb.x, rgb.y, rgb.z, 1};
    return 0;
}

template <class Share, Vec4 Share::*color>
int32_t SetColorAndAlpha(ScriptCall& call) {
    ThreadShare<Share>(call).*color = ColorFrom(call, 0);
    return 0;
}

// ---- Render states that the functions set by themselves

constexpr OwnQuadStates cutOut = {.alphaTest = true};
constexpr OwnQuadStates blended = {.alphaTest = true, .blend = true};
constexpr OwnQuadStates opaque = {};
constexpr OwnQuadStates cutOutInDepth = {.depthTest = true, .alphaTest = true};
constexpr OwnQuadStates blendedInDepth = {.depthTest = true, .alphaTest = true, .blend = true};

// For as long as it lives, unless the script does it by itself.
class UsualStates {
public:
    UsualStates(const ScriptCall& call, const OwnQuadStates& states) {
        if (ThreadShare<QuadStates>(call).quadStatesEnabled) {
            scope.emplace(DeviceOf(call), states);
        }
    }

private:
    std::optional<QuadStatesScope> scope;
};

// ---- Quads

// Which arguments a function has, in this order: texture, x, y, [z, rhw], w, h, [angle], [corners
// in the texture], [colour].
struct QuadKind {
    OwnQuadStates states;
    bool hasDepth = false, isRotated = false, hasMap = false, hasColor = false;
    bool canBeSharpened = false;
};

template <QuadKind kind>
int32_t DrawQuad(ScriptCall& call) {
    int next = 1;
    const int x = call.Int(next++), y = call.Int(next++);
    const float z = kind.hasDepth ? call.Float(next) : 0;
    next += kind.hasDepth ? 2 : 0;
    const int w = call.Int(next++), h = call.Int(next++);
    const float angle = kind.isRotated ? call.Float(next++) : 0;
    Vec4 map = kind.hasMap ? ColorFrom(call, next) : Vec4{0, 0, 1, 1};
    next += kind.hasMap ? 4 : 0;
    const Vec4 c = kind.hasColor ? ColorFrom(call, next) : ThreadShare<QuadColor>(call).quadColor;

    const UsualStates states(call, kind.states);
    if (kind.canBeSharpened && DrawTargetWithSharpening(*call.session, call.Int(0), x, y, w, h)) {
        return 0;
    }
    RenderDevice& device = DeviceOf(call);
    if (!kind.isRotated && !kind.hasDepth && DeviceTexture(call, 0) < 0 &&
        ThreadShare<QuadFlip>(call).showsTargetsFlipped) {
        map = {map.x, 1 - map.y, map.z, 1 - map.w};
    }
    SetCurrentTexture(device, DeviceTexture(call, 0));
    const auto left = static_cast<float>(x), top = static_cast<float>(y);
    const auto width = static_cast<float>(w), height = static_cast<float>(h);
    if constexpr (kind.isRotated && kind.hasDepth) {
        DrawQuad2DRotatedDepth(device, z, 1, left, top, width, height, angle, map.x, map.y, map.z,
                               map.w, c.x, c.y, c.z, c.w);
    } else if constexpr (kind.isRotated) {
        DrawQuad2DRotated(device, left, top, width, height, angle, map.x, map.y, map.z, map.w, c.x,
                          c.y, c.z, c.w);
    } else if constexpr (kind.hasDepth) {
        DrawQuad2DDepthAlpha(device, z, 1, left, top, width, height, map.x, map.y, map.z, map.w,
                             c.x, c.y, c.z, c.w);
    } else {
        DrawQuad2DAlpha(device, left, top, width, height, map.x, map.y, map.z, map.w, c.x, c.y, c.z,
                        c.w);
    }
    return 0;
}

int32_t DrawGradient(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    const UsualStates states(call, opaque);
    SetCurrentTexture(device, DeviceTexture(call, 0));
    const Vec4 map = ColorFrom(call, 5);
    const Vec4& a = ThreadShare<QuadColor>(call).quadColor;
    const Vec4& b = ThreadShare<SecondQuadColor>(call).quadColor2;
    DrawQuad2DColors(device, static_cast<float>(call.Int(1)), static_cast<float>(call.Int(2)),
                     static_cast<float>(call.Int(3)), static_cast<float>(call.Int(4)), map.x, map.y,
                     map.z, map.w, a.x, a.y, a.z, a.w, b.x, b.y, b.z, b.w, call.Int(9) != 0);
    return 0;
}

// With the texture and the states that are set. The second name has one argument more, before the
// size.
int32_t DrawDepthRectangle(ScriptCall& call) {
    constexpr int fewestArguments = 5;
    const int size = call.count > fewestArguments ? 4 : 3;
    const auto number = [&call](int i) { return static_cast<float>(call.Int(i)); };
    const Vec4& c = ThreadShare<QuadColor>(call).quadColor;
    DrawQuad2DDepthAlpha(DeviceOf(call), call.Float(2), 1, number(0), number(1), number(size),
                         number(size + 1), 0, 0, 1, 1, c.x, c.y, c.z, c.w);
    return 0;
}

int32_t DrawBase(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    const QuadStatesScope states(device, opaque);
    const Vec4 map = ColorFrom(call, 4);
    const Vec4& c = ThreadShare<QuadColor>(call).quadColor;
    DrawQuad2DAlpha(device, static_cast<float>(call.Int(0)), static_cast<float>(call.Int(1)),
                    static_cast<float>(call.Int(2)), static_cast<float>(call.Int(3)), map.x, map.y,
                    map.z, map.w, c.x, c.y, c.z, c.w);
    return 0;
}

// ---- Sharpening

int32_t SetSharpening(ScriptCall& call) {
    RunShare<SharpeningSettings>(call) = {call.Int(0) == 1, call.Float(1)};
    return 0;
}

int32_t DrawSharpenedQuad(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    SetRenderState(device, renderAlphaTest, alphaTestOff);
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderCull, cullForget);
    SetRenderState(device, renderCull, cullBack);
    DrawSharpened(*call.session, {.texture = DeviceTexture(call, 0),
                                  .width = call.Int(1),
                                  .height = call.Int(2),
                                  .sharpness = call.Float(5),
                                  .color = ThreadShare<QuadColor>(call).quadColor});
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderAlphaTest, alphaTestOff);
    return 0;
}

constexpr auto quad = DrawQuad<QuadKind{.states = cutOut, .hasMap = true}>;
constexpr auto quadBlend =
    DrawQuad<QuadKind{.states = blended, .hasMap = true, .canBeSharpened = true}>;
constexpr auto quadNoAlpha =
    DrawQuad<QuadKind{.states = opaque, .hasMap = true, .canBeSharpened = true}>;
constexpr auto quadBlendColor =
    DrawQuad<QuadKind{.states = blended, .hasColor = true, .canBeSharpened = true}>;
constexpr auto quadZ =
    DrawQuad<QuadKind{.states = cutOutInDepth, .hasDepth = true, .hasMap = true}>;
constexpr auto quadBlendZ =
    DrawQuad<QuadKind{.states = blendedInDepth, .hasDepth = true, .hasMap = true}>;
constexpr auto quadBlendColorZ =
    DrawQuad<QuadKind{.states = blendedInDepth, .hasDepth = true, .hasColor = true}>;
constexpr auto quadRot = DrawQuad<QuadKind{.states = blended, .isRotated = true, .hasColor = true}>;
constexpr auto quadRotMap =
    DrawQuad<QuadKind{.states = blended, .isRotated = true, .hasMap = true, .hasColor = true}>;
constexpr auto quadRotZ = DrawQuad<QuadKind{
    .states = blendedInDepth, .hasDepth = true, .isRotated = true, .hasColor = true}>;
constexpr auto quadRotMapZ = DrawQuad<QuadKind{.states = blendedInDepth,
                                               .hasDepth = true,
                                               .isRotated = true,
                                               .hasMap = true,
                                               .hasColor = true}>;

constexpr ScriptHandler handlers[] = {
    {"setColorQuad", SetColor<QuadColor, &QuadColor::quadColor>},
    {"setColorQuadRGBA", SetColorAndAlpha<QuadColor, &QuadColor::quadColor>},
    {"setColorQuad2", SetColor<SecondQuadColor, &SecondQuadColor::quadColor2>},
    {"setColorQuadRGBA2", SetColorAndAlpha<SecondQuadColor, &SecondQuadColor::quadColor2>},
    {"globalFSR", SetSharpening},
    {"Quad", quad},
    {"quad", quad},
    {"QuadBlend", quadBlend},
    {"quadBlend", quadBlend},
    {"QuadNA", quadNoAlpha},
    {"quadNA", quadNoAlpha},
    {"QuadBlendColor", quadBlendColor},
    {"quadBlendColor", quadBlendColor},
    {"QuadGradient", DrawGradient},
    {"quadGradient", DrawGradient},
    {"QuadZ", quadZ},
    {"quadZ", quadZ},
    {"QuadBlendZ", quadBlendZ},
    {"quadBlendZ", quadBlendZ},
    {"QuadBlendColorZ", quadBlendColorZ},
    {"quadBlendColorZ", quadBlendColorZ},
    {"QuadBlendZNoMapNoTex", DrawDepthRectangle},
    {"quadBlendZNoMapNoTex", DrawDepthRectangle},
    {"quadBase", DrawBase},
    {"QuadRotBlendColor", quadRot},
    {"quadRotBlendColor", quadRot},
    {"QuadRotBlendColorM", quadRotMap},
    {"quadRotBlendColorM", quadRotMap},
    {"QuadRotBlendColorZ", quadRotZ},
    {"quadRotBlendColorZ", quadRotZ},
    {"QuadRotBlendColorMZ", quadRotMapZ},
    {"quadRotBlendColorMZ", quadRotMapZ},
    {"quadFSR", DrawSharpenedQuad},
    {"QuadFSR", DrawSharpenedQuad},
    {"quadFSRDim", DrawSharpenedQuad},
    {"QuadFSRDim", DrawSharpenedQuad},
};

} // namespace

void BindDrawingQuadFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
