#include "engine/shader/effect_technique.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/shader/effect_compiler.h"

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr uint32_t hardware =
    effectModel2 | effectShaders | effectDot3 | effectMultitexture | effectDirect3D;

std::string TextOf(std::string_view source, uint32_t flags) {
    EffectCompilerState effect;
    EXPECT_TRUE(CompileEffectSource(effect, source, hardware | flags))
        << FormatEffectParseError(effect);
    std::string text = WriteEffectTechnique(effect, 0).text;
    for (size_t at = 0; (at = text.find("\n ", at)) != text.npos;) { // without indentation
        text.erase(at + 1, 1);
    }
    return text;
}

} // namespace

TEST(EffectTechnique, Direct3DEffectFiles) {
    const std::string source =
        "[VERTEXFORMAT] XYZ TEX0 [DEFINES] TEXTURE Other; TEXTURE Tex; MATRIX M; PSVECTOR P;\n"
        "[TECHNIQUE] Model3 [POSITION] oPos = iPos *4M; [MAPPING0] oTexture0 = iTexture0;\n"
        "[SHADER] Out = sample(0,Tex0); rep(2); Out += sample(0,Tex0) * P; endrep;\n"
        "[RENDER_STATE] Texture[0] Tex AlphaTest True AlphaRef 128 Cull Ccw Mag[0] Linear Stencil "
        "Increment RenderTarget TwoSided\n";
    const std::string model3 = TextOf(source, 0);
    for (const char* expected :
         {"Texture Tex;\nfloat4x4 M;\n", "float4 Out : COLOR0;\n", "float4 p0 : POSITION;\n",
          "sampler s1 = \nsampler_state\n{\nTexture = <Tex>;\nMipFilter = LINEAR;\n",
          "r0 = tex2D(s1, i.t0.xy);\n", "tex2Dlod(s1, float4(i.t0.xy,0,0))",
          "TECHNIQUE T0\n{\n\nPASS P0\n{\n\nVertexShader = compile vs_3_0 RenderPassVS0();\n\n"
          "PixelShader  = compile ps_3_0 RenderPassPS0();\n\nAlphaTestEnable = True;\n"
          "AlphaRef = 0x80;\nCullMode = Ccw;\nStencilRef = 0x1;\nStencilMask = 0xffffffff;\n"
          "StencilWriteMask = 0xffffffff;\nStencilPass = Incr;\nAlphaBlendEnable = True;\n"}) {
        EXPECT_THAT(model3, HasSubstr(expected));
    }
    EXPECT_THAT(model3, Not(HasSubstr("discard"))); // its states test the alpha
    const std::string model4 = TextOf(source, effectHighLevel10);
    EXPECT_THAT(model4,
                HasSubstr("technique10 T0\n{\n\npass P0\n{\n\nSetVertexShader(CompileShader("
                          "vs_4_0, RenderPassVS0()));\n"));
    EXPECT_THAT(model4, HasSubstr("discard;"));
}

// Both stages share one text.
TEST(EffectTechnique, ConstantsOfBothStages) {
    const std::string source =
        "[VERTEXFORMAT] XYZ [DEFINES] TEXTURE Tex; CONST a=1,2,3,4; PSCONST a=5,6,7,8;\n"
        "[TECHNIQUE] Model3 [POSITION] oPos = iPos * a * SCALAR_PI; [MAPPING0] oTexture0 = iPos;\n"
        "[PSFUNCTIONS] vec4 f(vec4 v) { v = v * a; v; };\n"
        "[SHADER] Out = f(sample(0,Tex0)) * a.x * SCALAR_PI; [RENDER_STATE] Texture[0] Tex";
    for (const uint32_t flags : {0U, uint32_t{effectHighLevel10}}) {
        const std::string text = TextOf(source, flags);
        for (const char* expected : {"float4 a = { 1.0", "float4 ps_a = { 5.0",
                                     "r0 = a * trigo_cst.wwww;\n", "v * ps_a;\n"}) {
            EXPECT_THAT(text, HasSubstr(expected));
        }
        const std::string common = "float4 trigo_cst = ";
        EXPECT_EQ(text.find(common), text.rfind(common));
    }
}

TEST(EffectTechnique, Metal) {
    const std::string text = TextOf(
        "[VERTEXFORMAT] MORPH [DEFINES] TEXTURE Tex; MATRIX M[3]; PSVECTOR P; VECTOR I;\n"
        "[TECHNIQUE] [POSITION] oPos = interpolate(iPos,iPos2,I,M[1]);\n"
        "[MAPPING0] oTexture0 = iTexture0;\n"
        "[PSFUNCTIONS] vec4 f(vec4 a) { a = frac(a * Tex0); a; };\n"
        "[SHADER] Out = f(P); if (Out.a<0.5) discard; Out = lerp(Out,sample(0,Tex0),P);\n"
        "[RENDER_STATE] Texture[0] Tex Mip[0] Point\n",
        effectMetal);
    for (const char* expected :
         {"// VERTEXBUFFER FORMAT :  MORPH\n", "simd::float4x4 M[3];\n",
          "packed_float2 v7;\n} VS_INPUT1;\n\ntypedef struct\n{\npacked_float3 v1;\n",
          "(cb.M[1] * float4( (float4(float3(indexed2.v1),1.0).xyz",
          "vertex VS_OUTPUT0 RenderPassVS0(const device VS_INPUT1 *vertex_array[[buffer(0)]],\n"
          "const device VS_INPUT2 *vertex_array2[[buffer(1)]],\nconstant constants_t& constants[[ "
          "buffer(2) ]],\n",
          "r0 = a * pixel.t0;\na = fract( r0 );\n", "discard_fragment();\n",
          "float4(Tex.sample(s1, pixel.t0.xy))", "r0 = mix( r0 , r1 , ps.P );\n"}) {
        EXPECT_THAT(text, HasSubstr(expected));
    }
}

// Both stages share one text, and references can't lead to a part of a vector.
TEST(EffectTechnique, MetalNamesAndReferences) {
    const std::string text = TextOf(
        "[VERTEXFORMAT] XYZ [DEFINES] CONST a=1,2,3,4; PSCONST a=5,6,7,8;\n"
        "PSMATRIX m=1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16;\n"
        "[TECHNIQUE] [POSITION] oPos = iPos * a * SCALAR_PI;\n"
        "[PSFUNCTIONS] float grow(iofloat n) { n += 1.0; n; };\n"
        "[SHADER] v = a *4m; v.x = grow(v.z); Out = v * SCALAR_PI;\n",
        effectMetal);
    for (const char* expected :
         {"constant float4 a = { 1.0", "constant float4 ps_a = { 5.0", "constant float4 mB = { 5.0",
          "(float4x4(mA,mB,mC,mD) * ps_a)", "float grow(thread float &n)\n",
          "{\nfloat copy0 = r1.z;\nr2.x = grow(copy0);\nr1.z = copy0;\n}\nr1.x = r2.x;\n"}) {
        EXPECT_THAT(text, HasSubstr(expected));
    }
    const std::string common = "constant float4 trigo_cst = ";
    EXPECT_EQ(text.find(common), text.rfind(common));
}
