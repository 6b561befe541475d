// Textured strips through the points of a script's arrays.

#include "engine/game/run_settings.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/voxels/placed_surfaces.h"

namespace {

constexpr int firstPointCount = 64; // the strip grows as needed
constexpr int maximumPoints = 1'000'000;

constexpr std::string_view ribbonEffect =
    "[VERTEXFORMAT] XYZ DIFFUSE TEX0 [DEFINES] TEXTURE Tex; MATRIX WORLD; MATRIX VIEWPROJ; "
    "[TECHNIQUE] Model3 [PASS0] [POSITION] place = iPos *4 WORLD; oPos = place *4 VIEWPROJ; "
    "[DIFFUSE] oDiffuse = iDiffuse; [MAPPING0] oTexture0.xy = iTexture0.xy; "
    "[SHADER] Out = sample(0,Tex0); Out = Out * Diffuse; if (Out.a<0.0608) discard; "
    "[RENDER_STATE] Texture[0] Tex TextureCoordinate[0] TexCoo0 [END]";

// A session share: made when it is first drawn.
struct RibbonStrip {
    std::shared_ptr<VertexBuffer> buffer;
    int pointCount = 0; // that there is room for
};

// Each part is seen from both sides.
void AddFaces(VertexBuffer& buffer, int points) {
    VertexBufferCreateIndexResource(buffer);
    int triangle = 0;
    for (int part = 0; part + 1 < points; part++) {
        const int a = 2 * part, b = a + 1, c = a + 3, d = a + 2;
        VertexBufferSetTriangle(buffer, triangle++, a, b, c);
        VertexBufferSetTriangle(buffer, triangle++, a, c, d);
        VertexBufferSetTriangle(buffer, triangle++, a, c, b);
        VertexBufferSetTriangle(buffer, triangle++, a, d, c);
    }
    VertexBufferUnlockIndices(buffer);
}

// Null: no memory.
VertexBuffer* PrepareStrip(RenderDevice& device, RibbonStrip& strip, int points) {
    const bool isNew = strip.buffer == nullptr || strip.buffer->device != &device;
    if (isNew) {
        strip = {.buffer = std::make_shared<VertexBuffer>()};
        VertexBufferSetDevice(*strip.buffer, device);
        strip.buffer->name = "ribbon";
        strip.buffer->flags = bufferPosition | bufferColor | bufferMap | bufferEveryFrame;
        SetProgramEffect(*strip.buffer, ribbonEffect);
    }
    if (points > strip.pointCount) {
        const int room = std::max(firstPointCount, points);
        strip.pointCount = 0;
        if (!VertexBufferAllocate(*strip.buffer, 2 * room, 12 * (room - 1))) {
            return nullptr;
        }
        strip.pointCount = room;
        AddFaces(*strip.buffer, room);
    }
    return strip.buffer.get();
}

struct RibbonPoints {
    std::span<const float> places, normals; // three for each point
    std::span<const float> widths;          // or none
    int count = 0;
};

Vec3 VectorAt(std::span<const float> values, int index) {
    const float* value = &values[size_t{3} * index];
    return {value[0], value[1], value[2]};
}

void FillStrip(VertexBuffer& buffer, const RibbonPoints& points, float size, const Vec4& color) {
    VertexBufferLock(buffer);
    Vec3 across;
    for (int i = 0; i < points.count; i++) {
        const Vec3 place = VectorAt(points.places, i);
        if (i + 1 < points.count) {
            Vec3 along = VectorAt(points.places, i + 1) - place;
            Vec3Normalize(along);
            Vec3Cross(across, VectorAt(points.normals, i), along);
        }
        const float halfWidth = points.widths.empty() ? size : size * points.widths[i];
        const float v = static_cast<float>(i) / static_cast<float>(points.count);
        for (const int side : {0, 1}) {
            const int vertex = 2 * i + side;
            VertexBufferSetPosition(buffer, vertex,
                                    place + across * (side == 0 ? -halfWidth : halfWidth));
            VertexBufferSetUV(buffer, vertex, static_cast<float>(side), v);
            VertexBufferSetColor(buffer, vertex, color.x, color.y, color.z, color.w);
        }
    }
    VertexBufferUnlock(buffer);
    buffer.drawVertexCount = 2 * points.count;
    buffer.drawIndexCount = 12 * (points.count - 1);
}

// The arguments: the names of the points and their normals, perhaps of widths; how many; place,
// scale, rotation, size and texture.
template <bool withWidths>
int32_t DrawRibbon(ScriptCall& call) {
    constexpr int next = withWidths ? 3 : 2;
    RibbonPoints points = {.places = NamedFloats(call, 0), .normals = NamedFloats(call, 1)};
    if (NamedVariable(call, 0).kind == ScriptKind::None ||
        NamedVariable(call, 1).kind == ScriptKind::None ||
        (withWidths && NamedVariable(call, 2).kind == ScriptKind::None)) {
        return -1;
    }
    size_t count = std::min({points.places.size() / 3, points.normals.size() / 3,
                             static_cast<size_t>(std::clamp(call.Int(next), 0, maximumPoints))});
    if (withWidths) {
        points.widths = NamedFloats(call, 2);
        count = std::min(count, points.widths.size());
    }
    points.count = static_cast<int>(count);
    RenderDevice& device = DeviceOf(call);
    VertexBuffer* buffer =
        count > 1 ? PrepareStrip(device, SessionShare<RibbonStrip>(call), points.count) : nullptr;
    if (buffer == nullptr) {
        return 0;
    }
    FillStrip(*buffer, points, call.Float(next + 4), ThreadShare<QuadColor>(call).quadColor);
    SetEffectTexture(buffer, "Tex", DeviceTexture(call, next + 5));
    SetEffectPlacement(
        buffer, "WORLD",
        PlaceInWorld(call.Vector(next + 1), call.Vector(next + 3), call.Vector(next + 2)));
    SetEffectViewProj(buffer, "VIEWPROJ");
    SetCurrentEffectBuffer(device, buffer);
    SetCurrentVertexBuffer(device, buffer);
    DrawVertexBuffer(device);
    SetCurrentEffectBuffer(device, nullptr);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"ribbonDraw", DrawRibbon<false>, Gate::Device},
    {"ribbonScaleDraw", DrawRibbon<true>, Gate::Device},
};

} // namespace

void BindVoxelsRibbonFunctions(Session& session) {
    BindHandlers(session, handlers);
}
