#include "engine/scene/drawing/petal_drawing.h"

#include <algorithm>
#include <cmath>

#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/screen_points.h"
#include "engine/scene/view_culling.h"

namespace {

constexpr float invisible = 1e-5f;

Mat4 PlaceOfSystem(const PetalSystem& system) {
    Mat4 world;
    Mat4RotateEulerDegreesVec(world, system.rotation);
    Mat4TranslateVec(world, system.translation);
    return world;
}

// ---- Quads

struct PetalQuads {
    RenderDevice& device;
    const PetalSystem& system;
    const PetalView& view;
    ScreenPlaces places;
    Vec3 eye;           // in the system's space
    Vec2 middle;        // of the target
    float unitSize = 0; // of a petal at distance 1
    bool givesPlaces = false;
    bool isUpsideDown = false; // seen in water
};

// Sizes are those of a picture of 1920 x 1080, whatever the screen has.
void MeasureTarget(PetalQuads& quads) {
    const RenderDevice& device = quads.device;
    const auto width = static_cast<float>(CurrentTargetWidth(device));
    const auto height = static_cast<float>(CurrentTargetHeight(device));
    quads.middle = {width / 2, height / 2};
    quads.unitSize = device.projectionDistance * ScaleOfView(device) * 1.5f *
                     quads.view.renderScale * quads.view.sizeScale * height;
    if (IsTargetScreen(device) && device.eyeFrustum) {
        quads.unitSize /= height; // eyes in a headset see true sizes
    } else if (IsTargetScreen(device)) {
        quads.unitSize *= 1920.0f / 1080 / static_cast<float>(std::max(device.screenWidth, 1));
    } else {
        quads.unitSize /= static_cast<float>(std::max(device.screenHeight, 1));
    }
}

bool IsNear(const PetalQuads& quads, const Vec3& position, float distance) {
    return std::abs(position.x - quads.eye.x) < distance &&
           std::abs(position.z - quads.eye.z) < distance;
}

// False: it lies before or behind what is seen.
bool DrawPetal(const PetalQuads& quads, const Petal& petal, const Vec3& position) {
    constexpr float towardsEye = 0.25f;
    RenderDevice& device = quads.device;
    const ScreenPoint point = FindScreenPoint(quads.places, position, towardsEye);
    if (!(point.distance > device.nearPlane && point.distance < quads.view.farDistance)) {
        return false;
    }
    const float scale = quads.view.renderScale;
    const float x = (point.x - quads.middle.x) * scale + quads.middle.x;
    const float y = (point.y - quads.middle.y) * scale + quads.middle.y;
    const float h = petal.size * quads.unitSize / point.distance;
    const float w = h * quads.places.widthOfSquare;
    const Vec3& colour = petal.colour;
    if (petal.kind == PetalKind::Impostor) {
        const bool isUp = !quads.isUpsideDown;
        DrawQuad2DDepth(device, point.depth, 1, x - w / 2, isUp ? y - 2 * h : y, w, 2 * h, 0,
                        isUp ? 0.0f : 1.0f, 1, isUp ? 1.0f : 0.0f, colour.x, colour.y, colour.z);
        return true;
    }
    const float first = petal.isUpright ? 0.0f : 1.0f, last = 1 - first;
    const float alpha = petal.alpha * quads.system.alpha;
    if (quads.givesPlaces) {
        DrawQuad2DWithVector(device, position, petal.size, point.depth, 1, x - w, y - h, 2 * w,
                             2 * h, first, first, last, last, colour.x, colour.y, colour.z, alpha);
    } else {
        DrawQuad2DDepthAlpha(device, point.depth, 1, x - w, y - h, 2 * w, 2 * h, first, first, last,
                             last, colour.x, colour.y, colour.z, alpha);
    }
    return true;
}

void DrawWithOwnTextures(const PetalQuads& quads, bool choosesBlending) {
    RenderDevice& device = quads.device;
    const auto blendingOf = [&](PetalKind kind) {
        return !choosesBlending || kind == PetalKind::FireBlend ? blendAlpha : blendAlphaAdd;
    };
    PetalKind last = quads.system.petals.front().kind;
    SetRenderState(device, renderBlend, blendingOf(last));
    for (const Petal& petal : quads.system.petals) {
        if (!IsNear(quads, petal.position, quads.view.farDistance)) {
            continue;
        }
        if (choosesBlending && blendingOf(petal.kind) != blendingOf(last)) {
            SetRenderState(device, renderBlend, blendingOf(petal.kind));
        }
        last = petal.kind;
        if (device.selection.textureStages[0] != petal.texture) {
            SetCurrentTexture(device, petal.texture);
        }
        DrawPetal(quads, petal, petal.position);
    }
}

void DrawGrid(const PetalQuads& quads) {
    const PetalGrid& grid = quads.system.grid;
    const float distance = quads.view.farDistance + grid.cellRadius;
    for (int cell = 0; cell < petalCells * petalCells; cell++) {
        const Vec3 centre = {
            grid.least.x + (static_cast<float>(cell / petalCells) + 0.5f) * grid.cellSize.x, 0,
            grid.least.z + (static_cast<float>(cell % petalCells) + 0.5f) * grid.cellSize.z};
        if (grid.cellStarts[cell] == grid.cellStarts[cell + 1] ||
            !IsNear(quads, centre, distance)) {
            continue;
        }
        for (int i = grid.cellStarts[cell]; i < grid.cellStarts[cell + 1]; i++) {
            if (const int number = grid.petals[i]; number < std::ssize(quads.system.petals)) {
                const Petal& petal = quads.system.petals[number];
                DrawPetal(quads, petal, petal.position + petal.offset);
            }
        }
    }
}

void DrawWithOneTexture(const PetalQuads& quads) {
    SetRenderState(quads.device, renderBlend, blendAlphaAdd);
    SetCurrentTexture(quads.device, quads.system.petals.front().texture);
    if (quads.system.grid.isBuilt) {
        DrawGrid(quads);
        return;
    }
    for (const Petal& petal : quads.system.petals) {
        if (IsNear(quads, petal.position, quads.view.farDistance)) {
            DrawPetal(quads, petal, petal.position + petal.offset);
        }
    }
}

// ---- Cards

constexpr std::string_view cardSource = R"([VERTEXFORMAT]
    XYZ DIFFUSE TEX0 TEX1
[DEFINES]
    TEXTURE Tex1;
    MATRIX WORLD;
    MATRIX VIEWPROJ;
    VECTOR tangent;
    VECTOR binormal;
    VECTOR scale;
    VECTOR ALPHA;
[TECHNIQUE] Model3
[PASS0]
    [POSITION]
        place = iPos *4 WORLD;
        corner.xy = iTexture0.xy * iTexture1.xy;
        corner.xy = corner.xy * scale.xy;
        place.xyz += corner.xxx * tangent.xyz;
        place.xyz += corner.yyy * binormal.xyz;
        place.w = 1.0;
        oPos = place *4 VIEWPROJ;
    [DIFFUSE]
        oDiffuse = iDiffuse;
    [MAPPING0]
        oTexture0.xy = 0.5 + 0.48*iTexture0.xy;
        oTexture0.z = ALPHA.x;
    [SHADER]
        map = coord(Tex0);
        Out = sample(0,map.xy);
        Out = Out * Diffuse;
        if (Out.a<map.z) discard;
    [RENDER_STATE]
        Texture[0] Tex1
        TextureCoordinate[0] TexCoo0
[END]
)";

void EnsureCardEffect(RenderDevice& device, std::shared_ptr<VertexBuffer>& effect) {
    if (effect == nullptr || effect->device != &device) {
        effect = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*effect, device);
        effect->name = "All cards";
        SetProgramEffect(*effect, cardSource);
    }
}

// How far the four corners lie from the petal's place, in the directions of cardCorners.
struct CardShape {
    Vec2 upper, lower;
    float alpha = 1;
};

CardShape ShapeOf(const Petal& petal) {
    const float r = petal.size;
    switch (petal.kind) {
        case PetalKind::Impostor:
            return {{0.5f * r, -2 * r}, {0.5f * r, 0}};
        case PetalKind::Cloud:
            return {{r * 2 / 3, -2 * r}, {r * 2 / 3, 0}};
        default:
            return {{r, r}, {r, r}, 0.3f};
    }
}

// Upright cards come last.
int OrderOf(const Petal& petal) {
    constexpr int notUpright = 65536;
    return petal.kind == PetalKind::Impostor ? petal.texture : petal.texture + notUpright;
}

int GroupOf(const Petal& petal) {
    return petal.kind == PetalKind::Impostor ? 1 : petal.kind == PetalKind::Cloud ? 2 : 0;
}

} // namespace

void DrawPetalQuads(RenderDevice& device, const PetalSystem& system, const PetalView& view) {
    if (system.petals.empty() ||
        (system.alpha < invisible && system.petals.front().kind != PetalKind::Impostor)) {
        return;
    }
    const Mat4 world = PlaceOfSystem(system);
    SetWorldMatrix(device, world);
    PetalQuads quads = {device, system, view, ScreenPlacesOf(device, device.effectWorld)};
    Mat4 toSystem;
    Mat4Inverse(toSystem, world);
    quads.eye = Transformed(view.eye, toSystem);
    quads.isUpsideDown = device.reflectionMatrix[5] < 0;
    MeasureTarget(quads);
    if (view.effect != nullptr) {
        Set2DBatchEffect(device, view.effect);
        quads.givesPlaces = view.prepareEffect && view.prepareEffect();
    }
    if (!system.petals.empty()) {
        switch (system.petals.front().kind) {
            case PetalKind::Particule:
            case PetalKind::Impostor:
            case PetalKind::FixedBlend:
                DrawWithOwnTextures(quads, false);
                break;
            case PetalKind::FireLapse:
            case PetalKind::FireChaos:
            case PetalKind::FireBlend:
            case PetalKind::ParticuleBlend:
                DrawWithOwnTextures(quads, true);
                break;
            default:
                DrawWithOneTexture(quads);
        }
    }
    Flush2DBatch(device);
    if (view.effect != nullptr) {
        Set2DBatchEffect(device, nullptr);
    }
    ResetWorldMatrix(device);
}

PetalCards MakePetalCards(RenderDevice& device, PetalSystem& system) {
    std::vector<Petal>& petals = system.petals;
    auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    buffer->name = "petals";
    buffer->flags = bufferPosition | bufferColor | bufferMap | bufferSecondMap | bufferStatic;
    const auto count = static_cast<int>(petals.size());
    if (petals.empty() || !VertexBufferAllocate(*buffer, 4 * count, 6 * count)) {
        return {};
    }
    std::ranges::sort(petals, std::greater(), OrderOf);
    system.room.isKnown = false;
    if (system.grid.isBuilt) {
        BuildPetalGrid(system);
    }

    PetalCards cards = {buffer};
    VertexBufferLock(*buffer);
    VertexBufferCreateIndexResource(*buffer);
    for (int i = 0; i < count; i++) {
        const Petal& petal = petals[i];
        const CardShape shape = ShapeOf(petal);
        constexpr std::array<Vec2, 4> cardCorners = {{{-1, -1}, {1, -1}, {1, 1}, {-1, 1}}};
        for (int corner = 0; corner < 4; corner++) {
            const int vertex = 4 * i + corner;
            const Vec2& size = corner < 2 ? shape.upper : shape.lower;
            VertexBufferSetPosition(*buffer, vertex, petal.position);
            VertexBufferSetColor(*buffer, vertex, petal.colour.x, petal.colour.y, petal.colour.z,
                                 shape.alpha);
            VertexBufferSetUV(*buffer, vertex, cardCorners[corner].x, cardCorners[corner].y);
            VertexBufferSetUV2(*buffer, vertex, size.x, size.y);
        }
        VertexBufferSetTriangle(*buffer, 2 * i, 4 * i, 4 * i + 1, 4 * i + 2);
        VertexBufferSetTriangle(*buffer, 2 * i + 1, 4 * i, 4 * i + 2, 4 * i + 3);
        if (i == 0 || petal.texture != petals[i - 1].texture ||
            GroupOf(petal) != GroupOf(petals[i - 1])) {
            buffer->drawRanges.push_back(
                {.indexStart = 6 * i, .vertexStart = 4 * i, .texture = petal.texture});
        }
        buffer->drawRanges.back().indexEnd = 6 * (i + 1);
        buffer->drawRanges.back().vertexEnd = 4 * (i + 1);
        cards.areUpright |= petal.kind == PetalKind::Impostor;
    }
    VertexBufferUnlock(*buffer);
    VertexBufferUnlockIndices(*buffer);
    buffer->drawFilterOn = true;
    return cards;
}

void DrawPetalCards(RenderDevice& device, std::shared_ptr<VertexBuffer>& effect,
                    const PetalSystem& system, const PetalCards& cards) {
    constexpr int allGroups = 0x41;
    constexpr float cardScale = 0.625f;
    EnsureCardEffect(device, effect);
    SetWorldMatrix(device, PlaceOfSystem(system));
    SetRenderState(device, renderBlendGroups, allGroups);
    SetRenderState(device, renderCull, cullNone);
    SetRenderState(device, renderDepth, depthOn);
    if (!cards.areUpright) {
        SetRenderState(device, renderDepth, depthNoWrite);
    }
    for (DrawRange& range : cards.buffer->drawRanges) {
        range.blendGroup = cards.areUpright ? 0 : system.isCloud ? 2 : 1;
    }

    Mat4 toWorld;
    Mat4Inverse(toWorld, device.viewMatrix);
    Vec3 direction = {-toWorld[8], -toWorld[9], -toWorld[10]};
    Vec3Normalize(direction);
    Vec3 tangent, binormal;
    Vec3PerpendicularBasis(tangent, direction, 1);
    Vec3PerpendicularBasis(binormal, direction, 0);
    binormal =
        Transformed(binormal, device.reflectionMatrix) - TranslationOf(device.reflectionMatrix);
    SetEffectConstant(effect.get(), "tangent", tangent);
    SetEffectConstant(effect.get(), "binormal", binormal);
    SetEffectFloat(effect.get(), "scale", cardScale);
    SetEffectFloat(effect.get(), "ALPHA", cards.areUpright ? 0.5f : 0);
    SetEffectWorld(effect.get(), "WORLD");
    SetEffectViewProj(effect.get(), "VIEWPROJ");
    SetCurrentEffectBuffer(device, effect.get());
    SetCurrentVertexBuffer(device, cards.buffer.get());
    DrawVertexBuffer(device);
    SetCurrentEffectBuffer(device, nullptr);
    SetRenderState(device, renderDepth, depthNoWrite);
    SetRenderState(device, renderCull, cullBack);
    ResetWorldMatrix(device);
}
