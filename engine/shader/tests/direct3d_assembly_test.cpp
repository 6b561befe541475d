#include "engine/shader/direct3d_assembly.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/shader/effect_compiler.h"

using testing::HasSubstr;

namespace {

// The whole text without indentation, or the error. The code stands in line 6.
std::string TextOf(std::string_view code) {
    EffectCompilerState effect;
    const std::string source =
        "[VERTEXFORMAT] XYZ DIFFUSE TEX0 TEX1\n[DEFINES] TEXTURE Tex; MATRIX M; VECTOR a; MATRIX "
        "P[2]; PSCONST c=1,2,3,4; PSCONST d=0.5,1,0,0;\n[TECHNIQUE] Depth\n[POSITION] oPos = iPos "
        "*4 M;\n"
        "[DIFFUSE] oDiffuse = iDiffuse;\n[MAPPING0] oTexture0 = iTexture0;\n[SHADER] " +
        std::string(code) + "\n[RENDER_STATE] Texture[0] Tex";
    if (!CompileEffectSource(effect, source, effectDirect3D)) {
        return FormatEffectParseError(effect);
    }
    std::string text = WriteDirect3DAssembly(effect).text;
    for (size_t at = 0; (at = text.find("\n ", at)) != text.npos;) {
        text.erase(at + 1, 1);
    }
    return text;
}

} // namespace

TEST(Direct3DAssembly, Instructions) {
    struct Case {
        const char* code;
        const char* expected;
    };
    for (const Case& c : {
             Case{"r1 = c*d;", "\nmul r1,c0,c1\n"},
             Case{"r1 = c-d+Diffuse;", "\nsub r2,c0,c1\nadd r1,r2,v0\n"},
             Case{"r1 = lerp(c,d,Tex0);", "\nlrp r1,t0,c0,c1\n"},
             Case{"r1 = sample(0,Tex0);", "\ntexld r1,t0,s0\n"},
             Case{"r1.zw = Tex0.xy;", "\nmov r1.zw,t0.yyxy\n"},
             Case{"r1 = c; r1 = normalise(r1);",
                  "\ndp3 r3,r1,r1\nrsq r3,r3.w\nmul r2,r1,r3\nmov r1,r2\n"},
             Case{"r1 = c; if (c.x<d.x) { r1 = d; }", "\nslt r2.x,c0.x,c1.x\n"},
             Case{"Out = c; Depth = c.x;", "\nmov oDepth,c0.x\nmov oC0,r0\n"},
             Case{"rep(3); r1 = c; endrep;", "Syntax error in line : 6 : \"rep(3)\""},
             Case{"r1 = sin(c,d);", "Syntax error in line : 6 : \"r1=sin(c,d)\""},
             Case{"r1 = samplehalf(0,Tex0);", "unknown \"samplehalf(...)\""},
         }) {
        EXPECT_THAT(TextOf(c.code), HasSubstr(c.expected)) << c.code;
    }
}

// Registers stay what they are when the effect has constants of their names.
TEST(Direct3DAssembly, ConstantsNamedLikeRegisters) {
    EffectCompilerState effect;
    ASSERT_TRUE(CompileEffectSource(
        effect,
        "[DEFINES] TEXTURE Tex; VECTOR a0; VECTOR r0; VECTOR r1[2]; VECTOR V[2]; PSCONST s0=1;\n"
        "[TECHNIQUE] [POSITION] r0 = a0; oPos = V[r0.x] + r1[1]; [MAPPING0] oTexture0 = iPos;\n"
        "[SHADER] Out = sample(0,Tex0) * s0; [RENDER_STATE] Texture[0] Tex",
        effectDirect3D))
        << FormatEffectParseError(effect);
    const std::string text = WriteDirect3DAssembly(effect).text;
    for (const char* expected : {" mov r0,c0\n", " mova a0.x,r0.x\n", " add oPos,c[4+a0.x],c3\n",
                                 " texld r1,t0,s0\n", " mul r0,r1,c0\n"}) {
        EXPECT_THAT(text, HasSubstr(expected));
    }
}

TEST(Direct3DAssembly, EffectFile) {
    const std::string text = TextOf("Out = sample(0,Tex0);");
    for (const char* expected :
         {"TEXTURE Tex;\nMATRIX M;\nVECTOR a;\nMATRIX P;\n\nTECHNIQUE T0\n{\n\nPASS P0\n{\n"
          "Texture[0] = <Tex>;\n\nVertexShaderConstant4[0] = <M>;\nVertexShaderConstant1[4] = "
          "<a>;\n"
          "VertexShaderConstant8[5] = <P>;\n",
          "VertexShader =\ndecl\n{\n}\nasm\n{\nvs.2.x\ndcl_position v0\ndcl_color0 v1\n"
          "dcl_texcoord0 v2\ndcl_texcoord1 v3\nm4x4 oPos,v0,c0\n",
          "PixelShader =\nasm\n{\nps.2.x\n\ndef  c0, 1.00000000f,2.00000000f,3.00000000f,"
          "4.00000000f\n",
          "\ndcl v0\ndcl t0\n\ndcl_2d s0\n\ntexld r0,t0,s0\nmov oC0,r0\n};\n\n}\n}\n"}) {
        EXPECT_THAT(text, HasSubstr(expected));
    }
}
