// Ready-made transparent things: bubbles, smoke and shock waves.

#include <numbers>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/object_buffers.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/voxels/placed_surfaces.h"
#include "engine/shapes/spheres.h"

namespace {

constexpr int parts = 16; // of each shape

// ---- Meshes

void AddPart(Object3D& mesh, int part, const std::array<Vec3, 4>& corners,
             const std::array<Vec2, 4>& maps) {
    for (int i = 0; i < 4; i++) {
        ObjectVertex& vertex = mesh.vertices[4 * part + i];
        SetPosition(vertex, corners[i]);
        vertex.u = maps[i].x;
        vertex.v = maps[i].y;
    }
    SetFaceIndices(mesh.faces[2 * part], 4 * part, 4 * part + 1, 4 * part + 2);
    SetFaceIndices(mesh.faces[2 * part + 1], 4 * part, 4 * part + 2, 4 * part + 3);
}

void MakeBubble(Object3D& mesh) {
    CreateSphereTriangleMesh(mesh, 1, parts);
    InvertFaceOrientationAndNormals(mesh);
}

// A strip that stands upright below its origin.
void MakeSmoke(Object3D& mesh) {
    constexpr float halfWidth = 0.13f;
    AllocateVerticesAndFaces(mesh, 4 * parts, 2 * parts);
    for (int i = 0; i < parts; i++) {
        const float v0 = static_cast<float>(i) / parts, v1 = static_cast<float>(i + 1) / parts;
        AddPart(mesh, i,
                {{{-halfWidth, v0 - 1, 0},
                  {halfWidth, v0 - 1, 0},
                  {halfWidth, v1 - 1, 0},
                  {-halfWidth, v1 - 1, 0}}},
                {{{0, v0}, {1, v0}, {1, v1}, {0, v1}}});
    }
    ComputeVertexNormals(mesh);
}

// A flat ring from radius 1 to radius 2.
void MakeWave(Object3D& mesh) {
    AllocateVerticesAndFaces(mesh, 4 * parts, 2 * parts);
    const auto point = [](int part, float radius) {
        const float angle = static_cast<float>(part) * 2 * std::numbers::pi_v<float> / parts;
        return Vec3{radius * std::cos(angle), 0, radius * std::sin(angle)};
    };
    for (int i = 0; i < parts; i++) {
        const float u0 = static_cast<float>(i) / parts, u1 = static_cast<float>(i + 1) / parts;
        AddPart(mesh, i, {point(i, 1), point(i + 1, 1), point(i + 1, 2), point(i, 2)},
                {{{u0, 0}, {u1, 0}, {u1, 1}, {u0, 1}}});
    }
    ComputeVertexNormals(mesh);
}

// ---- Effects

constexpr std::string_view effectStart =
    "[VERTEXFORMAT] XYZ NORMAL TEX0 [DEFINES] TEXTURE Env; MATRIX WORLD; MATRIX VIEWPROJ; "
    "MATRIX MATLIGHT; VECTOR Scale; VECTOR Light; PSVECTOR Color; PSVECTOR Ambient; CONST zero; "
    "[TECHNIQUE] Model3 [PASS0] ";
constexpr std::string_view effectEnd =
    "[RENDER_STATE] Blend True ZBuffer True Texture[0] Env "
    "TextureCoordinate[0] TexCoo0 Min[0] Linear Mag[0] Linear ZBufferWrite ";

constexpr std::string_view bubbleEffect =
    "[POSITION] place = iPos; place.xyz = place.xyz * Scale.xyz; place = place *4 WORLD; "
    "place.w = 1.0; oPos = place *4 VIEWPROJ; turned = iNorm *3 MATLIGHT; "
    "turned = normalize(turned); "
    "[DIFFUSE] lit.x = (turned|Light); lit = -lit.xxxx; oDiffuse = max(lit,zero); "
    "[MAPPING0] map.x = 0.5 - 0.5 * turned.x; map.y = 0.5 + 0.5 * turned.y; "
    "oTexture0.xy = map.xy; "
    "[SHADER] c = sample(0,Tex0); c = c + Diffuse; c = c * Color; Out = max(c,Ambient); "
    "Out.a = Color.a; ";

constexpr std::string_view smokeEffect =
    "[POSITION] place = iPos; place.xy = place.xy * Scale.yy; wave.x = Scale.z + place.y; "
    "wave.x = sin(wave.x); wave.x = wave.x * Scale.x; place.x = place.x + 0.6 * wave.x; "
    "place = place *4 WORLD; place.w = 1.0; oPos = place *4 VIEWPROJ; "
    "[MAPPING0] map.x = iTexture0.x; map.y = iTexture0.y + 0.07 * Scale.z; map.z = iTexture0.y; "
    "oTexture0.xyz = map.xyz; "
    "[SHADER] map = coord(Tex0); c = sample(0,map.xy); c = c * Color; s.x = norm(c.xyz); "
    "s.y = 1.0 - map.z; s.x = s.x * s.y; Out = max(c,Ambient); Out.a = Color.a * s.x; ";

constexpr std::string_view waveEffect =
    "[POSITION] place = iPos; k.x = 1.0 + iTexture0.y; k.x = k.x * Scale.y; "
    "place.xz = place.xz * Scale.xz; place.xz = place.xz * k.xx; place = place *4 WORLD; "
    "place.w = 1.0; oPos = place *4 VIEWPROJ; "
    "[MAPPING0] oTexture0.xy = iTexture0.xy; "
    "[SHADER] c = sample(0,Tex0); c = c * Color; s.x = norm(c.xyz); Out = max(c,Ambient); "
    "Out.a = Color.a * s.x; ";

// ---- Shapes. A session share: each is made when it is first drawn.

struct EffectShape {
    std::shared_ptr<VertexBuffer> buffer;
};
struct EffectShapes {
    EffectShape bubble, smoke, wave;
};

VertexBuffer* EnsureShape(RenderDevice& device, EffectShape& shape, void (*make)(Object3D&),
                          std::string_view effect, bool writesDepth) {
    if (shape.buffer != nullptr && shape.buffer->device == &device) {
        return shape.buffer.get();
    }
    Object3D mesh;
    make(mesh);
    shape.buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*shape.buffer, device);
    shape.buffer->name = "effect shape";
    if (!FillVertexBuffer(
            *shape.buffer, mesh,
            bufferPosition | bufferNormal | bufferMap | bufferVertexMaps | bufferStatic)) {
        shape.buffer.reset();
        return nullptr;
    }
    std::string source(effectStart);
    source += effect;
    source += effectEnd;
    SetProgramEffect(*shape.buffer, source + (writesDepth ? "True [END]" : "False [END]"));
    return shape.buffer.get();
}

// The arguments from the fourth on: ambient colour, colour, alpha and texture.
void DrawShape(const ScriptCall& call, VertexBuffer* shape, const Mat4& world, const Vec3& scale) {
    if (shape == nullptr) {
        return;
    }
    RenderDevice& device = DeviceOf(call);
    const Vec3 ambient = call.Vector(3), color = call.Vector(4);
    SetEffectPlacement(shape, "WORLD", world);
    SetEffectViewProj(shape, "VIEWPROJ");
    SetEffectConstant(shape, "Scale", scale);
    SetEffectVector4(shape, "Color", {color.x, color.y, color.z, call.Float(5)});
    SetEffectConstant(shape, "Ambient", ambient);
    SetEffectTexture(shape, "Env", DeviceTexture(call, 6));
    SetRenderState(device, renderDepthBias, 0);
    SetRenderState(device, renderCull, cullBack);
    SetCurrentEffectBuffer(device, shape);
    SetCurrentVertexBuffer(device, shape);
    DrawVertexBuffer(device);
    SetCurrentEffectBuffer(device, nullptr);
}

Vec3 WayFromEye(const ScriptCall& call) {
    return call.Vector(0) - CurrentScene(call).camera;
}

template <bool hasThreeScales>
int32_t DrawBubble(ScriptCall& call) {
    VertexBuffer* bubble = EnsureShape(DeviceOf(call), SessionShare<EffectShapes>(call).bubble,
                                       MakeBubble, bubbleEffect, true);
    if (bubble != nullptr) {
        Mat4 look;
        Mat4LookAlong(look, {}, WayFromEye(call), 0);
        SetEffectMatrix(bubble, "MATLIGHT", look);
        SetEffectConstant(bubble, "Light", call.Vector(2));
    }
    const Vec3 scale = hasThreeScales ? call.Vector(1) : Vec3{1, 1, 1} * call.Float(1);
    DrawShape(call, bubble, PlaceInWorld(call.Vector(0), {}), scale);
    return 0;
}

int32_t DrawSmoke(ScriptCall& call) {
    Mat4 world;
    Mat4RotateEulerDegrees(world, 0, 0, 90);
    Mat4OrientZAlong(world, call.Vector(0), WayFromEye(call));
    DrawShape(call,
              EnsureShape(DeviceOf(call), SessionShare<EffectShapes>(call).smoke, MakeSmoke,
                          smokeEffect, false),
              world, call.Vector(1));
    return 0;
}

int32_t DrawWave(ScriptCall& call) {
    DrawShape(call,
              EnsureShape(DeviceOf(call), SessionShare<EffectShapes>(call).wave, MakeWave,
                          waveEffect, false),
              PlaceInWorld(call.Vector(0), call.Vector(2)), call.Vector(1));
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"fxDrawBubble", DrawBubble<false>, Gate::Device},
    {"fxDrawBubbleXYZ", DrawBubble<true>, Gate::Device},
    {"fxDrawSmoky", DrawSmoke, Gate::Device},
    {"fxDrawChocWave", DrawWave, Gate::Device},
};

} // namespace

void BindVoxelsEffectShapeFunctions(Session& session) {
    BindHandlers(session, handlers);
}
