#include "engine/shader/glsl_programs.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/shader/builtin_effects.h"
#include "engine/shader/effect_compiler.h"
#include "engine/shader/tests/opengl_context.h"
#include "platform/files/program_folders.h"

using testing::HasSubstr;

namespace {

EffectCompilerState Compile(std::string_view source, int vertexAnimMode = -1) {
    EffectCompilerState effect;
    ResetEffectCompilerState(effect, vertexAnimMode);
    EXPECT_TRUE(CompileEffectSource(effect, source, playerEffectFlags))
        << FormatEffectParseError(effect);
    return effect;
}

// What the driver has against the programs; empty: nothing.
std::string LinkMessages(const EffectCompilerState& effect) {
    std::string messages;
    for (size_t pass = 0; pass < effect.passes.size(); pass++) {
        const int number = static_cast<int>(pass);
        const std::string vertex = WriteGlslVertexProgram(effect, number).text;
        const std::string fragment = WriteGlslFragmentProgram(effect, number).text;
        const std::string own = LinkOpenGlProgram(vertex, fragment).messages;
        messages += own.empty() ? "" : own + "\n" + vertex + "\n" + fragment;
    }
    return messages;
}

} // namespace

TEST(GlslPrograms, BuiltinEffectsLink) {
    const std::string folder = FindProgramFolders().program;
    for (const bool coreProfile : {false, true}) {
        const OpenGlContext context(coreProfile);
        ASSERT_EQ(context.error, "");
        for (const BuiltinEffect& each : BuiltinEffects()) {
            const EffectCompilerState effect =
                Compile(LoadBuiltinEffect(folder, each.name).value_or(""));
            EXPECT_FALSE(effect.passes.empty()) << each.name;
            EXPECT_EQ(LinkMessages(effect), "") << each.name;
        }
    }
}

TEST(GlslPrograms, LinkWhateverTheLanguageHas) {
    const OpenGlContext context;
    ASSERT_EQ(context.error, "");
    struct Case {
        int vertexAnimMode;
        const char* source;
    };
    for (const Case& c : {
             // Names that mean something in GLSL
             Case{-1,
                  "[VERTEXFORMAT] XYZ TEX0 [DEFINES] MATRIX common; VECTOR filter[3]; TEXTURE "
                  "texture; PSVECTOR gl_sample; PSCONST mix=1,2; CONST VertexColor=1;\n"
                  "[TECHNIQUE] [POSITION] oPos = iPos *4 common; [MAPPING0] oTexture0 = "
                  "iTexture0 * filter[2] + VertexColor;\n"
                  "[PSFUNCTIONS] vec4 main(vec4 output) { input = output * mix; input; };\n"
                  "[SHADER] Out = sample(0,Tex0) * main(gl_sample);\n"
                  "[RENDER_STATE] Texture[0] texture"},
             // Bones, two keys of an animation
             Case{2,
                  "[VERTEXFORMAT] XYZ NORMAL BLEND\n[DEFINES] MATRIX PALETTE[20];\n[TECHNIQUE]\n"
                  "[POSITION] GetPosition(oPos)\n GetNormal(n)\n[MAPPING0] oTexture0 = n;"},
             Case{1,
                  "[VERTEXFORMAT] MORPH\n[DEFINES] VECTOR Interpolant; MATRIX M;\n[TECHNIQUE]\n"
                  "[POSITION] GetPositionMatrix(oPos,M)\n GetNormalMatrix(n,M)\n"
                  "[MAPPING0] oTexture0 = n + iTexture0;"},
             // Functions that read inputs and discard, depth, matrices, two passes
             Case{-1,
                  "[DEFINES] PSMATRIX m=1,0,0,0,0,1; TEXTUREVS W;\n[TECHNIQUE] DEPTH\n"
                  "[POSITION] oPos = iPos; [SPECULAR] oSpecular = sampleVS(0,iPos);\n"
                  "[PSFUNCTIONS] float f(iofloat a) { if (Specular.x<Position.y) discard; a += "
                  "Specular.y; a; };\n"
                  "[SHADER] n = 2.0; q = mat4(1,2); rep(3); n = f(n); endrep; Out = n *4m *4q; "
                  "Depth = n;\n"
                  "[PASS1] [POSITION] oPos = iPos;\n"
                  "[RENDER_STATE] AlphaTest True TextureVS[0] W\n"
                  "[PASS0] [RENDER_STATE] TextureVS[0] W"},
         }) {
        EXPECT_EQ(LinkMessages(Compile(c.source, c.vertexAnimMode)), "") << c.source;
    }
}

// A device sets uniforms by the names of the effect.
TEST(GlslPrograms, UniformNames) {
    EXPECT_EQ(GlslUniformName("WORLD"), "WORLD");
    EXPECT_EQ(GlslUniformName("texture"), "effect_texture");
    const ShaderText text =
        WriteGlslVertexProgram(Compile("[DEFINES]\nMATRIX M[3];\nVECTOR common;\n[TECHNIQUE]\n"
                                       "[POSITION]\n oPos = iPos\n *4M[1];"),
                               0);
    EXPECT_THAT(text.text, HasSubstr("uniform mat4 M[3];\nuniform vec4 effect_common;\n"));
    EXPECT_THAT(text.text, HasSubstr("in vec4 VertexPosition;\nin vec3 VertexNormal;\n"
                                     "in vec2 MultiTexCoord0;\n"));
    EXPECT_EQ(MapGeneratedLineToScript(text, 5), 1);
}
