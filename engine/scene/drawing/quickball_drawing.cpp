#include "engine/scene/drawing/quickball_drawing.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/drawing/screen_points.h"

namespace {

constexpr int densityTarget = 50044;
constexpr float spotSize = 7; // of a ball's radius, since spots are faint at their edges

// ---- Effects

constexpr std::string_view ballSource = R"([VERTEXFORMAT]
    XYZ DIFFUSE TEX0
[DEFINES]
    TEXTURE Tex;
    TEXTURE Snd;
    MATRIX PROJ;
    PSVECTOR CST;
    PSVECTOR PARAM;
[TECHNIQUE] Model3
[PASS0]
    [POSITION]
        oPos = iPos *4 PROJ;
    [DIFFUSE]
        oDiffuse = iDiffuse;
    [MAPPING0]
        oTexture0.xy = iTexture0.xy;
    [SHADER]
        map = coord(Tex0);
        density = sample(1,map.xy);
        if (density.r<0.1) discard;
        place.xy = map.xy;
        place.x = map.x + CST.x;
        a = sample(1,place.xy);
        place.x = map.x - CST.x;
        b = sample(1,place.xy);
        slope.x = a.r - b.r;
        place.x = map.x;
        place.y = map.y + CST.x;
        a = sample(1,place.xy);
        place.y = map.y - CST.x;
        b = sample(1,place.xy);
        slope.y = a.r - b.r;
        slope.z = 0.5;
        slope.w = 0.0;
        place.xy = 0.5 + CST.y*slope.xy;
        col = sample(0,place.xy);
        slope = normalize(slope);
        lit.x = (slope.xyz | PARAM.xyz);
        lit.x = max(lit.x,0.1);
        lit.x = min(lit.x,1.0);
        lit.x = 2.0*lit.x;
)";

// What a look makes of the colour.
constexpr std::array<std::string_view, 3> lookSources = {
    R"(        Out.rgb = col.rgb * lit.xxx * Diffuse.rgb;
        Out.a = Diffuse.a;
    [RENDER_STATE]
        Blend False
)",
    R"(        Out.rgb = col.rgb * lit.xxx * Diffuse.rgb;
        Out.a = col.a * Diffuse.a;
    [RENDER_STATE]
        Blend True
        SrcBlend SrcAlpha
        DstBlend InvSrcAlpha
)",
    R"(        Out.rgb = col.rgb * density.rrr * lit.xxx * Diffuse.rgb;
        Out.a = density.r * Diffuse.a;
    [RENDER_STATE]
        Blend True
        SrcBlend SrcAlpha
        DstBlend InvSrcAlpha
)"};

constexpr std::string_view texturesOfBalls = R"(        Texture[0] Tex
        Texture[1] Snd
        TextureCoordinate[0] TexCoo0
[END]
)";

constexpr std::string_view blackSource = R"([VERTEXFORMAT]
    XYZ NORMAL TEX0
[DEFINES]
    TEXTURE Tex;
    MATRIX WORLD;
    MATRIX VIEWPROJ;
[TECHNIQUE] Model3
[PASS0]
    [POSITION]
        place = iPos *4 WORLD;
        oPos = place *4 VIEWPROJ;
    [MAPPING0]
        oTexture0.xy = iTexture0.xy;
)";

constexpr std::string_view blackMorphSource = R"([VERTEXFORMAT]
    MORPH
[DEFINES]
    TEXTURE Tex;
    MATRIX WORLD;
    MATRIX VIEWPROJ;
    VECTOR Interpolant;
[TECHNIQUE] Model3
[PASS0]
    [POSITION]
        place = interpolate(iPos,iPos2,Interpolant,WORLD);
        oPos = place *4 VIEWPROJ;
    [MAPPING0]
        oTexture0.xy = iTexture0.xy;
)";

constexpr std::string_view blackPixels = R"(    [SHADER]
        col = sample(0,Tex0);
        if (col.a<0.1) discard;
        Out.rgb = 0.0;
        Out.a = 1.0;
    [RENDER_STATE]
        Blend False
        Texture[0] Tex
        TextureCoordinate[0] TexCoo0
[END]
)";

void EnsureEffect(RenderDevice& device, std::shared_ptr<VertexBuffer>& effect,
                  std::string_view name, const std::string& source) {
    if (effect == nullptr || effect->device != &device) {
        effect = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*effect, device);
        effect->name = name;
        SetProgramEffect(*effect, source);
    }
}

void EnsureBlackEffects(RenderDevice& device, QuickballEffects& effects) {
    EnsureEffect(device, effects.black, "quickball black",
                 std::string(blackSource) + std::string(blackPixels));
    EnsureEffect(device, effects.blackMorph, "quickball black morph",
                 std::string(blackMorphSource) + std::string(blackPixels));
    for (const auto& effect : {effects.black, effects.blackMorph}) {
        SetEffectTextureName(*effect, "Tex", 1);
    }
}

const std::shared_ptr<VertexBuffer>& EnsureLook(RenderDevice& device, QuickballEffects& effects,
                                                QuickballLook look) {
    const auto i = static_cast<size_t>(look);
    EnsureEffect(
        device, effects.looks[i], "quickball",
        std::string(ballSource) + std::string(lookSources[i]) + std::string(texturesOfBalls));
    return effects.looks[i];
}

// White in the middle, black at the rim.
void CreateQuickballTextures(RenderDevice& device) {
    constexpr int side = 512;
    if (TextureExists(device, quickballTexture)) {
        return;
    }
    std::vector<uint8_t> pixels(size_t{4} * side * side, 255);
    for (int y = 0; y < side; y++) {
        for (int x = 0; x < side; x++) {
            const float distance =
                Vec2Length({static_cast<float>(x - 255) / 255, static_cast<float>(y - 255) / 255});
            const float fall =
                1 - std::sin(std::min(distance, 1.0f) * std::numbers::pi_v<float> / 2);
            std::fill_n(&pixels[size_t{4} * (y * side + x)], 3,
                        static_cast<uint8_t>(fall * fall * fall * 255));
        }
    }
    CreateTextureSquare(device, quickballTexture, side, pixels, side, textureMipmaps);
}

// ---- The balls that are seen

struct SeenBall {
    ScreenPoint point;
    float radius = 0;
};

std::vector<SeenBall> FindSeenBalls(const RenderDevice& device, const Quickballs& quickballs) {
    const ScreenPlaces places = ScreenPlacesOf(device, Mat4());
    std::vector<SeenBall> seen;
    for (const Quickball& ball : quickballs.balls) {
        const ScreenPoint point = FindScreenPoint(places, ball.position);
        if (point.distance > device.nearPlane) {
            seen.push_back({point, ball.radius});
        }
    }
    std::ranges::sort(seen, {}, [](const SeenBall& ball) { return ball.point.distance; });
    return seen;
}

// ---- The density

// The view's picture lies in the density target with a border, so that slopes can be measured at
// its edges.
struct DensityPlace {
    GpuViewport view;
    float width = 0, height = 0; // of the target
    float scale = 1;             // pixels of the density to one of the view
    Vec2 border;

    Vec2 Of(float x, float y) const {
        return {(x - view.x) * scale + border.x, (y - view.y) * scale + border.y};
    }
};

DensityPlace PlaceDensity(const RenderDevice& device, const Quickballs& quickballs) {
    const RenderTarget& target = device.renderTargets[RenderTargetIndex(densityTarget)];
    DensityPlace place = {.view = device.activeViewport,
                          .width = static_cast<float>(target.width),
                          .height = static_cast<float>(target.height)};
    const float share = std::clamp(quickballs.setup.x, 0.0f, 0.25f);
    place.border = {share * place.width, share * place.height};
    const float largest = std::min((place.width - 2 * place.border.x) / place.view.width,
                                   (place.height - 2 * place.border.y) / place.view.height);
    place.scale = std::min(quickballs.scale > 0 ? 1 / quickballs.scale : 1, largest);
    return place;
}

bool IsNearQuickballs(const Quickballs& quickballs, const Vec3& centre, float radius) {
    const auto overlaps = [radius](float at, float least, float most) {
        return at + radius > least && at - radius < most;
    };
    return overlaps(centre.x, quickballs.boxMin.x, quickballs.boxMax.x) &&
           overlaps(centre.y, quickballs.boxMin.y, quickballs.boxMax.y) &&
           overlaps(centre.z, quickballs.boxMin.z, quickballs.boxMax.z);
}

// Black, so that only their depth matters.
void DrawObjectsInFront(DrawingState& state, SceneRecord& scene, const Quickballs& quickballs,
                        QuickballEffects& effects, const DensityPlace& place) {
    RenderDevice& device = *scene.device;
    EnsureBlackEffects(device, effects);
    const auto chosen = [](const std::shared_ptr<VertexBuffer>& own,
                           const std::shared_ptr<VertexBuffer>& usual) {
        return own != nullptr ? own.get() : usual.get();
    };
    device.activeViewport.x = place.border.x;
    device.activeViewport.y = place.border.y;
    device.activeViewport.width = place.view.width * place.scale;
    device.activeViewport.height = place.view.height * place.scale;
    SetRenderState(device, renderCull, cullNone);
    SetRenderState(device, renderBlend, blendOff);
    ScenePass pass(state, scene);
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const AddedObjectState& object = scene.addedStates[i];
        const Vec3 centre = TranslationOf(object.matrix);
        const float radius = scene.addedObjects[i]->radius;
        if (!object.visible || object.buffer == nullptr ||
            !IsSphereInDeviceView(device, centre, radius) ||
            !IsNearQuickballs(quickballs, centre, radius)) {
            continue;
        }
        ClampAddedObjectFrame(scene, i);
        const bool isMorph = (object.buffer->flags & bufferMorph) != 0;
        DrawnSurface surface = SurfaceOf(pass, object, object.matrix);
        surface.interpolant = object.buffer->interpolant;
        DrawSurface(pass, *object.buffer,
                    isMorph ? chosen(quickballs.blackMorphEffect, effects.blackMorph)
                            : chosen(quickballs.blackEffect, effects.black),
                    surface);
    }
    ResetWorldMatrix(device);
}

void DrawSpots(RenderDevice& device, const std::vector<SeenBall>& seen, const DensityPlace& place,
               const Vec3& colour, float alpha) {
    for (const SeenBall& ball : seen) {
        const Vec2 centre = place.Of(ball.point.x, ball.point.y);
        const float size = spotSize * ball.radius * place.scale;
        const float w = size * ball.point.unitWidth, h = size * ball.point.unitSize;
        DrawQuad2DDepthAlpha(device, ball.point.depth, 1, centre.x - w, centre.y - h, 2 * w, 2 * h,
                             0, 0, 1, 1, colour.x, colour.y, colour.z, alpha);
    }
}

void DrawSilhouette(DrawingState& state, SceneRecord& scene, const Quickballs& quickballs,
                    QuickballEffects& effects, const DensityPlace& place,
                    const std::vector<SeenBall>& seen) {
    constexpr int faintest = 16;
    RenderDevice& device = *scene.device;
    const DeviceScope scope(device);
    SetRenderState(device, renderTarget, densityTarget);
    ClearTargetBlack(device);
    SetRenderState(device, renderDepth, depthOn);
    if (quickballs.hiddenByObjects) {
        const ScopedValue whole(device.activeViewport, device.activeViewport);
        DrawObjectsInFront(state, scene, quickballs, effects, place);
    }
    SetRenderState(device, renderDepth, depthNoWrite);
    SetRenderState(device, renderCull, cullNone);
    SetRenderState(device, renderBlend, blendAlphaAdd);
    SetRenderState(device, renderAlphaTest, alphaTestOn);
    SetRenderState(device, renderAlphaTest, faintest);
    SetCurrentTexture(device,
                      quickballs.spriteTexture >= 0 ? quickballs.spriteTexture : quickballTexture);
    const float light = quickballs.brightness;
    if (quickballs.hiddenByObjects) {
        DrawSpots(device, seen, place, {light, 0, 0}, quickballs.addition);
        Flush2DBatch(device);
        SetRenderState(device, renderDepth, depthOff);
        DrawSpots(device, seen, place, {0, 0, light}, quickballs.addition);
    } else {
        DrawSpots(device, seen, place, {light, light, light}, quickballs.addition);
    }
    Flush2DBatch(device);
}

// ---- The surface

Vec3 TurnedIntoView(const RenderDevice& device, const Vec3& direction) {
    Mat4 turn;
    return Transformed(direction, Mat4RotationPart(device.viewMatrix, turn));
}

void DrawSurfaceOfBalls(RenderDevice& device, const Quickballs& quickballs,
                        const DensityPlace& place, const std::vector<SeenBall>& seen,
                        const std::shared_ptr<VertexBuffer>& effect, const QuickballDraw& draw) {
    const DeviceScope scope(device);
    SetRenderState(device, renderAlphaTest, alphaTestOff);
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderCull, cullNone);
    SetRenderState(device, renderBlend, blendAlpha);
    const int density = RenderTargetTextureIndex(densityTarget);
    SetCurrentTexture(device, draw.texture >= 0 ? draw.texture + device.textureBase : draw.texture);
    SetCurrentTexture2(device, density);
    SetEffectConstant(effect.get(), "CST", quickballs.setup);
    SetEffectConstant(effect.get(), "PARAM",
                      draw.ownEffect != nullptr ? draw.light : TurnedIntoView(device, draw.light));
    SetEffectTexture(effect.get(), "Snd", density);
    Set2DBatchEffect(device, effect);
    for (const SeenBall& ball : seen) {
        const float size = spotSize * ball.radius;
        const float w = size * ball.point.unitWidth, h = size * ball.point.unitSize;
        const float left = ball.point.x - w, top = ball.point.y - h;
        const Vec2 from = place.Of(left, top), to = place.Of(left + 2 * w, top + 2 * h);
        DrawQuad2DDepthAlpha(device, ball.point.depth, 1, left, top, 2 * w, 2 * h,
                             from.x / place.width, from.y / place.height, to.x / place.width,
                             to.y / place.height, 1, 1, 1, draw.alpha);
    }
    Set2DBatchEffect(device, nullptr);
}

} // namespace

void DrawQuickballs(DrawingState& state, SceneRecord& scene, const Quickballs& quickballs,
                    QuickballEffects& effects, const QuickballDraw& draw) {
    RenderDevice& device = *scene.device;
    if (device.currentTargetId == densityTarget || !(device.activeViewport.width > 0) ||
        !(device.activeViewport.height > 0)) {
        return; // the density can't be drawn into itself
    }
    Flush2DBatch(device);
    CreateQuickballTextures(device);
    const std::shared_ptr<VertexBuffer> effect =
        draw.ownEffect != nullptr ? draw.ownEffect : EnsureLook(device, effects, draw.look);
    const std::vector<SeenBall> seen = FindSeenBalls(device, quickballs);
    const DensityPlace place = PlaceDensity(device, quickballs);
    if (quickballs.drawsSilhouette) {
        DrawSilhouette(state, scene, quickballs, effects, place, seen);
    }
    DrawSurfaceOfBalls(device, quickballs, place, seen, effect, draw);
    SetRenderState(device, renderBlend, blendOff);
    SetRenderState(device, renderDepth, depthOn);
}
