#include "engine/shader/arb_programs.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/shader/builtin_effects.h"
#include "engine/shader/effect_compiler.h"
#include "engine/shader/tests/opengl_context.h"
#include "platform/files/program_folders.h"

using testing::HasSubstr;

TEST(ArbPrograms, Parameters) {
    EffectCompilerState effect;
    ASSERT_TRUE(CompileEffectSource(
        effect,
        "[DEFINES] MATRIX M; VECTOR a; VECTOR b[2]; MATRIX P[2]; PSCONST c=1,2;\n[TECHNIQUE]\n"
        "[POSITION] oPos = iPos *4 P[1]; [MAPPING0] oTexture0 = iPos; [SHADER] Out = c*Tex0;",
        effectOpenGl))
        << FormatEffectParseError(effect);
    const std::string vertex = WriteArbVertexProgram(effect, 0).text;
    EXPECT_THAT(vertex, HasSubstr("!!ARBvp1.0\nPARAM M[4] = { state.matrix.program[0] };\nPARAM a "
                                  "= program.env[0];\nPARAM b[2] = { program.env[1..2] };\n"
                                  "PARAM P[8] = { program.env[3..10] };\n"));
    EXPECT_THAT(vertex, HasSubstr("DP4 oPos.w,iPos,P[7];\n"));
    EXPECT_THAT(WriteArbFragmentProgram(effect, 0).text,
                HasSubstr("MUL r0,c,fragment.texcoord[0];\nMOV result.color,r0;\nEND\n"));
}

// Of two things with one name the constant gets another.
TEST(ArbPrograms, ConstantsNamedLikeRegisters) {
    const OpenGlContext context;
    ASSERT_EQ(context.error, "");
    EffectCompilerState effect;
    ASSERT_TRUE(CompileEffectSource(
        effect,
        "[DEFINES] VECTOR a0; VECTOR A0; VECTOR r1[2]; VECTOR r1_; VECTOR iPos2; VECTOR V[2];\n"
        "[TECHNIQUE] [POSITION] r1 = a0 + A0; oPos = V[r1.x] + r1[1] + r1_;\n"
        "[MAPPING0] oTexture0 = iPos; [SHADER] Out = Tex0;",
        effectOpenGl))
        << FormatEffectParseError(effect);
    const std::string text = WriteArbVertexProgram(effect, 0).text;
    EXPECT_EQ(ArbProgramMessage(text), "") << text;
    for (const char* expected : {"ADD r1,a0,A0_;\n", "ARL A0.x,r1.x;\n", "V[A0.x],r1__[1];\n"}) {
        EXPECT_THAT(text, HasSubstr(expected));
    }
}

// Loops are all that these programs can't have.
TEST(ArbPrograms, BuiltinEffectsCompile) {
    const OpenGlContext context;
    ASSERT_EQ(context.error, "");
    const std::string folder = FindProgramFolders().program;
    int compiled = 0;
    for (const BuiltinEffect& each : BuiltinEffects()) {
        EffectCompilerState effect;
        if (!CompileEffectSource(effect, LoadBuiltinEffect(folder, each.name).value_or(""),
                                 effectOpenGl)) {
            EXPECT_THAT(FormatEffectParseError(effect), HasSubstr("while"));
            continue;
        }
        compiled++;
        for (const std::string& text :
             {WriteArbVertexProgram(effect, 0).text, WriteArbFragmentProgram(effect, 0).text}) {
            EXPECT_EQ(text.empty() ? "" : ArbProgramMessage(text), "") << each.name << "\n" << text;
        }
    }
    EXPECT_EQ(compiled, 43);
}
