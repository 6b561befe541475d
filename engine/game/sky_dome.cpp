#include "engine/game/sky_dome.h"

#include "engine/render/builtin_textures.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/shapes/spheres.h"

namespace {

// Stars are the peaks of a noise, where the sky is blue.
constexpr std::string_view skySource = R"([VERTEXFORMAT]
    XYZ NORMAL TEX0
[DEFINES]
    TEXTURE Tex;
    TEXTURE Noise;
    MATRIX MODEL;
    PSVECTOR KOEF;
[TECHNIQUE] Model3
[PASS0]
    [POSITION]
        oPos = iPos *4 MODEL;
    [MAPPING0]
        oTexture0.xy = iTexture0.xy;
        oTexture0.z = 1.0-abs(iNorm.y);
    [MAPPING1]
        oTexture1.xyz = iPos.xyz;
    [SHADER]
        coo = coord(Tex0);
        light = sample(0,coo.xy);
        s.x = 0.3*light.r+0.6*light.g+0.1*light.b;
        s.y = 0.43 * pow(s.x,4);
        night.rgb = s.yyy;
        col = mix(light,night,KOEF.x);
        Out.rgb = col.rgb;
        s.y = mix(0.0,light.b,KOEF.x);
        s.y *= coo.z;
        s.z = coo.z * KOEF.y;
        coo = coord(Tex1);
        if (coo.y<0) s.y=0;
        coo.w = 0;
        alea.x = random(coo);
        s.x = abs(light.g-light.b);
        if (s.x<0.15) s.y=0;
        if (alea.x<0.92) s.y=0;
        Out.rgb += s.yyy;
        Out.r += 0.4*s.z;
        Out.g += 0.08*s.z;
        Out.a = 1.0;
[PSFUNCTIONS]
    float random(vec4 x)
    {
        p = floor(x);
        f = fractionnal(x);
        f = f*f*(vec4(3.0,3.0,3.0,3.0)-2.0*f);
        uv.xy = p.xy + f.xy + vec2(41.0,19.0)*p.zz;
        uv.zw = vec2(0,0);
        uv.xy = (uv.xy + vec2(20.5,0.5))/256.0;
        a = sample(1,uv);
        a.xy = 2.0*a.xy - vec2(1.0,1.0);
        a.x = mix(a.y, a.x, f.z);
        a.x = a.x * 1.12;
        a.x;
    };
    [RENDER_STATE]
        Blend False
        SrcBlend SrcAlpha
        DstBlend InvSrcAlpha
        Texture[0] Tex
        Texture[1] Noise
        TextureCoordinate[0] TexCoo0
        Mip[1] Point
[END]
)";

constexpr float domeRadius = 500;

std::shared_ptr<VertexBuffer> MakeDome(RenderDevice& device) {
    constexpr int segments = 32;
    Object3D sphere;
    CreateEnviroMeshMapped(sphere, domeRadius, segments, 0);
    for (ObjectVertex& vertex : sphere.vertices) {
        vertex.v = 1 - vertex.v; // the effect has the sky, the top of the picture, at +y
    }
    auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    if (!FillVertexBuffer(
            *buffer, sphere,
            bufferPosition | bufferMap | bufferNormal | bufferVertexMaps | bufferStatic)) {
        return nullptr;
    }
    buffer->name = "sky";
    SetProgramEffect(*buffer, skySource);
    return buffer;
}

// It follows viewers who would else leave it.
Vec3 MiddleOfDome(const RenderDevice& device) {
    constexpr float farthestEye = domeRadius / 2;
    Mat4 toWorld;
    Mat4Inverse(toWorld, device.viewMatrix);
    const Vec3 eye = TranslationOf(toWorld);
    const float distance = Vec3Length(eye);
    return distance > farthestEye ? eye * (1 - farthestEye / distance) : Vec3();
}

} // namespace

void DrawSkyDome(RenderDevice& device, SkyDome& dome, const DayNight& time, int texture) {
    std::shared_ptr<VertexBuffer>& buffer = dome.environmentBuffer;
    if (!TextureExists(device, texture)) {
        return; // it is still being drawn, on another thread
    }
    if (buffer == nullptr || buffer->device != &device) {
        buffer = MakeDome(device);
    }
    const DeviceScope scope(device);
    Mat4 upright;
    Mat4RotateEulerDegrees(upright, 0, 0, 180);
    Mat4TranslateVec(upright, MiddleOfDome(device));
    SetWorldMatrix(device, upright);
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderCull, cullNone);
    SetEffectTexture(buffer.get(), "Tex", texture);
    SetEffectTexture(buffer.get(), "Noise", noiseTexture);
    SetEffectConstant(buffer.get(), "KOEF", {time.night, time.red, 0});
    SetEffectModel(buffer.get(), "MODEL");
    SetCurrentVertexBuffer(device, buffer.get());
    DrawVertexBuffer(device);
}
