#include "engine/shader/assembly_programs.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/shader/builtin_effects.h"
#include "engine/shader/effect_compiler.h"
#include "engine/shader/effect_technique.h"
#include "engine/shader/tests/opengl_context.h"
#include "platform/files/program_folders.h"

using testing::HasSubstr;

namespace {

constexpr uint32_t hardware = effectModel2 | effectShaders | effectDot3 | effectMultitexture;

// The constant of a bare technique; statements write to r1.
std::string TextOf(std::string_view code, uint32_t target, std::string_view section = "[SHADER]") {
    EffectCompilerState effect;
    const std::string source =
        "[VERTEXFORMAT] XYZ DIFFUSE TEX0 TEX1\n[DEFINES] TEXTURE Tex; MATRIX M; VECTOR a; VECTOR "
        "b[2]; MATRIX P[2]; PSCONST c=1,2,3,4; PSCONST d=0.5,1,0,0;\n[TECHNIQUE]\n[POSITION] oPos "
        "= "
        "iPos *4 M;\n[DIFFUSE] oDiffuse = iDiffuse;\n[MAPPING0] oTexture0 = iTexture0;\n" +
        std::string(section) + " " + std::string(code) + "\n[RENDER_STATE] Texture[0] Tex";
    if (!CompileEffectSource(effect, source, hardware | target)) {
        return FormatEffectParseError(effect);
    }
    return WriteEffectTechnique(effect, 0).text + (effect.target == EffectTarget::ArbAssembly
                                                       ? WriteArbFragmentProgram(effect, 0).text
                                                       : "");
}

} // namespace

TEST(AssemblyPrograms, Direct3DInstructions) {
    struct Case {
        const char* code;
        const char* expected; // blanks around lines left out
    };
    for (const Case& c : {
             Case{"r1 = c*d;", "mul r1,c0,c1\n"},
             Case{"r1 = c-d+Diffuse;", "sub r2,c0,c1\nadd r1,r2,v0\n"},
             Case{"r1 = lerp(c,d,Tex0);", "lrp r1,t0,c0,c1\n"},
             Case{"r1 = sample(0,Tex0);", "texld r1,t0,s0\n"},
             Case{"r1.zw = Tex0.xy;", "mov r1.zw,t0.yyxy\n"},
             Case{"r1 = r1; r1 = normalise(r1);",
                  "dp3 r3,r1,r1\nrsq r3,r3.w\nmul r2,r1,r3\nmov r1,r2\n"},
             Case{"r1 = c; if (c.x<d.x) { r1 = d; }", "slt r2.x,c0.x,c1.x\n"},
             Case{"rep(3); r1 = c; endrep;", "Syntax error in line : 6 : \"rep(3)\""},
             Case{"r1 = sin(c,d);", "Syntax error in line : 6 : \"r1=sin(c,d)\""},
             Case{"r1 = samplehalf(0,Tex0);", "unknown \"samplehalf(...)\""},
         }) {
        std::string text = TextOf(c.code, effectDirect3D);
        for (size_t at = 0; (at = text.find("\n ", at)) != text.npos;) {
            text.erase(at + 1, 1);
        }
        EXPECT_THAT(text, HasSubstr(c.expected)) << c.code;
    }
}

TEST(AssemblyPrograms, Direct3DEffectFile) {
    const std::string text = TextOf("Out = sample(0,Tex0);", effectDirect3D);
    for (const char* expected :
         {"TEXTURE Tex;\nMATRIX M;\nVECTOR a;\n", "\nTECHNIQUE T0\n{\n  \n  PASS P0\n  {\n",
          "Texture[0] = <Tex>;\n", "VertexShaderConstant4[0] = <M>;\n",
          "VertexShaderConstant1[4] = <a>;\n", "VertexShaderConstant8[7] = <P>;\n",
          "vs.2.x\n      dcl_position v0\n      dcl_color0 v1\n      dcl_texcoord0 v2\n      "
          "dcl_texcoord1 v3\n      m4x4 oPos,v0,c0\n",
          "ps.2.x\n      \n      def  c0, 1.00000000f,2.00000000f,3.00000000f,4.00000000f\n",
          "dcl v0\n      dcl t0\n      \n      dcl_2d s0\n", "mov oC0,r0\n"}) {
        EXPECT_THAT(text, HasSubstr(expected));
    }
}

TEST(AssemblyPrograms, ArbDeclarations) {
    const std::string text = TextOf("Out = c*Tex0;", effectOpenGl);
    EXPECT_THAT(text, HasSubstr("!!ARBvp1.0\nPARAM M[4] = { state.matrix.program[0] };\nPARAM a = "
                                "program.env[0];\nPARAM b[2] = { program.env[1..2] };\n"
                                "PARAM P[8] = { program.env[3..10] };\n"));
    EXPECT_THAT(text, HasSubstr("MUL r0,c,fragment.texcoord[0];\nMOV result.color,r0;\nEND\n"));
}

// Loops are all that these programs can't have.
TEST(AssemblyPrograms, BuiltinEffectsCompile) {
    const OpenGlContext context;
    ASSERT_EQ(context.error, "");
    const std::string folder = FindProgramFolders().program;
    int compiled = 0;
    for (const BuiltinEffect& each : BuiltinEffects()) {
        EffectCompilerState effect;
        if (!CompileEffectSource(effect, LoadBuiltinEffect(folder, each.name).value_or(""),
                                 hardware | effectOpenGl)) {
            EXPECT_THAT(FormatEffectParseError(effect), HasSubstr("while"));
            continue;
        }
        compiled++;
        const std::string vertex = WriteArbVertexProgram(effect, 0).text;
        EXPECT_EQ(ArbProgramMessage(vertex), "") << each.name << "\n" << vertex;
        const std::string fragment = WriteArbFragmentProgram(effect, 0).text;
        EXPECT_EQ(fragment.empty() ? "" : ArbProgramMessage(fragment), "") << each.name << "\n"
                                                                           << fragment;
    }
    EXPECT_EQ(compiled, 43);
}
