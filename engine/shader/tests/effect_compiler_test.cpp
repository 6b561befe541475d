#include "engine/shader/effect_compiler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/shader/builtin_effects.h"
#include "engine/shader/effect_technique.h"
#include "engine/shader/hlsl_programs.h"
#include "platform/basics/text_numbers.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"
#include "platform/jobs/jobs.h"
#include "platform/shaders/hlsl.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

std::string BuiltinSource(std::string_view name) {
    static const std::string folder = FindProgramFolders().program;
    return LoadBuiltinEffect(folder, name).value_or("");
}

// An effect whose statement stands in line 5.
std::string WithStatement(std::string_view statement, std::string_view section = "[SHADER]") {
    return "[VERTEXFORMAT] XYZ TEX0\n[DEFINES]\n  MATRIX PROJ;\n[TECHNIQUE]\n" +
           std::string(section) + " # here\n  " + std::string(statement) +
           "\n[POSITION] oPos = iPos *4 PROJ;\n[MAPPING0] oTexture0 = iTexture0;\n[END]\n";
}

// The message with ' for ", which reads better here.
std::string CompileError(std::string_view source, bool strict = false) {
    EffectCompilerState effect;
    effect.strictEffectCheck = strict;
    const bool compiled = CompileEffectSource(effect, source, editorEffectFlags);
    EXPECT_EQ(compiled, !effect.error);
    std::string message = FormatEffectParseError(effect);
    std::ranges::replace(message, '"', '\'');
    return message;
}

// What the shader compiler has against the programs; empty: nothing.
std::string ShaderMessages(const EffectCompilerState& effect) {
    std::string messages;
    for (size_t pass = 0; pass < effect.passes.size(); pass++) {
        const int number = static_cast<int>(pass);
        const std::string name = std::to_string(number);
        const ShaderText vertex = WriteHlslVertexShader(effect, number);
        const ShaderText pixel = WriteHlslPixelShader(effect, number);
        messages += CompileHlsl({ShaderStage::Vertex, vertex.text, "RenderPassVS" + name}).messages;
        messages += CompileHlsl({ShaderStage::Pixel, pixel.text, "RenderPassPS" + name}).messages;
    }
    return messages;
}

std::vector<std::string> Lines(const std::string& text) {
    std::vector<std::string> lines;
    for (size_t start = 0; start < text.size(); start = text.find('\n', start) + 1) {
        std::string line = text.substr(start, text.find('\n', start) - start);
        lines.push_back(line.find_first_not_of(' ') == line.npos ? "" : line);
    }
    return lines;
}

} // namespace

TEST(EffectCompiler, WritesWholePrograms) {
    EffectCompilerState effect;
    ASSERT_TRUE(CompileEffectSource(effect, BuiltinSource("DIFFUSEONLY"), editorEffectFlags));
    ASSERT_EQ(effect.passes.size(), 1u);
    EXPECT_THAT(
        Lines(WriteHlslPixelShader(effect, 0).text),
        ElementsAre("", "struct PS_OUTPUT", "{", "  float4 Out : SV_Target;", "};", "",
                    "struct VS_OUTPUT0", "{", "  float4 p0 : SV_POSITION;", "  float4 v0 : COLOR0;",
                    "};", "", "", "PS_OUTPUT RenderPassPS0(VS_OUTPUT0 i)", "{", "  PS_OUTPUT o;",
                    "", "  float4 r0;", "", "  r0 = i.v0;", "  o.Out = r0;", "  return o;", "}",
                    ""));
    const std::string vertex = WriteHlslVertexShader(effect, 0).text;
    EXPECT_THAT(vertex, HasSubstr("cbuffer vs_constants : register(b0)\n{\n  float4x4 MODEL;\n};"));
    EXPECT_THAT(vertex, HasSubstr("o.p0 = mul(i.v0,MODEL);"));
    EXPECT_THAT(vertex, HasSubstr("o.v0 = i.v5;\n"));
    EXPECT_THAT(vertex, HasSubstr("o.v0 = clamp( o.v0, 0.0f, 1.0f);"));
}

TEST(EffectCompiler, BuiltinEffectsBecomeShaders) {
    const std::span<const BuiltinEffect> effects = BuiltinEffects();
    EXPECT_EQ(effects.size(), 45u);
    std::vector<std::string> messages(effects.size());
    ParallelFor(static_cast<int>(effects.size()), 1, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            EffectCompilerState effect;
            const bool compiled =
                CompileEffectSource(effect, BuiltinSource(effects[i].name), editorEffectFlags);
            messages[i] = !compiled               ? FormatEffectParseError(effect)
                          : effect.passes.empty() ? "no passes"
                                                  : ShaderMessages(effect);
        }
    });
    for (size_t i = 0; i < effects.size(); i++) {
        EXPECT_EQ(messages[i], "") << effects[i].name;
    }
}

TEST(EffectCompiler, EffectsOfThePagesCompile) {
    const std::string format = "[VERTEXFORMAT] XYZ NORMAL DIFFUSE TEX0\n"; // the loaders add theirs
    const std::string docs = ResolvePath("../docs", FindProgramFolders().program);
    for (const char* page : {"effect-language.md", "script-functions/shaders.md"}) {
        const std::string text = ReadTextFile(JoinPath(docs, page)).value_or("");
        int count = 0;
        for (size_t start = text.find("```\n["); start != text.npos;
             start = text.find("```\n[", start), count++) {
            start += 4;
            const size_t end = text.find("```", start);
            EXPECT_EQ(CompileError(format + text.substr(start, end - start)), "") << page;
            start = end + 3;
        }
        EXPECT_GT(count, 0) << page;
    }
}

TEST(EffectCompiler, ConstantsCanBeDeclaredAgain) {
    const auto declare = [](std::string_view second, EffectCompilerState& effect) {
        const std::string source = "[DEFINES] VECTOR A; PSVECTOR B; " + std::string(second) +
                                   " MATRIX C;\n[TECHNIQUE] Model3\n"
                                   "[POSITION] oPos = A*4C;\n[SHADER] Out = B;\n";
        return CompileEffectSource(effect, source, editorEffectFlags);
    };
    EffectCompilerState effect;
    ASSERT_TRUE(declare("VECTOR A; PSVECTOR B;", effect)) << FormatEffectParseError(effect);
    EXPECT_EQ(ShaderMessages(effect), "");
    EXPECT_EQ(FindEffectDeclaration(effect, "C")->firstRegister, 1);

    EffectCompilerState other;
    EXPECT_FALSE(declare("MATRIX A;", other)) << "something else of the same name";
}

TEST(EffectCompiler, ErrorsNameTheLine) {
    struct Case {
        const char* statement;
        const char* message;
    };
    for (const Case& c : {
             Case{"Out = foo;", "Variable undefined in line : 5 : 'Out=foo' unknown 'foo'"},
             Case{"Out = foo( Tex0, 1 );",
                  "Undefined function in line : 5 : 'Out=foo(Tex0,1)' unknown 'foo(...)'"},
             Case{"Out = Tex0 / (foo(Tex0));",
                  "Undefined function in line : 5 : 'Out=Tex0/(foo(Tex0))' unknown 'foo(...)'"},
             Case{"Out = max(Tex0,Tex0,1.0);",
                  "Problem with parameters in line : 5 : 'Out=max(Tex0,Tex0,1.0)' unknown "
                  "'Tex0,1.0'"},
             Case{"Out = x; x = 1;", "Something undefined in line : 5 : 'Out=x' unknown 'x'"},
             Case{"Out = max(Tex0);", "Syntax error in line : 5 : 'Out=max(Tex0)'"},
             Case{"Out = HalfScale();", "Parameters error in line : 5 : 'Out=HalfScale()' "},
             Case{"Out.xyz = Tex0;", "Syntax error on modifiers in line : 5 : 'Out.xyz=Tex0'"},
             Case{"Out = Tex0.xy + Tex0.xyz;",
                  "Syntax error on modifiers in line : 5 : 'Out=Tex0.xy+Tex0.xyz'"},
             Case{"Out.xx = Tex0.xy;", "Syntax error on modifiers in line : 5 : 'Out.xx=Tex0.xy'"},
             Case{"Out = Tex0.q;", "Syntax error on modifiers in line : 5 : 'Out=Tex0.q'"},
             Case{"Out = sample(0,Tex0);",
                  "Parameters error in line : 5 : 'Out=sample(0,Tex0)' unknown : 'Texture[0]'"},
             Case{"Out = sample(16,Tex0);", "Syntax error in line : 5 : 'Out=sample(16,Tex0)'"},
             Case{"Out = iPos;", "Variable undefined in line : 5 : 'Out=iPos' unknown 'iPos'"},
             Case{"Out = interpolate(Tex0,Tex0,0.5,Tex0);",
                  "Syntax error on modifiers in line : 5 : 'Out=interpolate(Tex0,Tex0,0.5,Tex0)'"},
             Case{"Out = CompleteFallOffRange(Out,Tex0.x);",
                  "Parameters error in line : 5 : 'Out=CompleteFallOffRange(Out,Tex0.x)' "},
             Case{"Out = Tex1;", "Variable undefined in line : 5 : 'Out=Tex1' unknown 'Tex1'"},
             Case{"if (Tex0.x) discard;", "Incorrect condition error in line : 5 : if(Tex0.x)"},
             Case{"rep(4); Out = Tex0;", "Loop rep/endrep error in line : 5 : 'rep(4)'"},
             Case{"Out = Tex0; endrep;", "Loop rep/endrep error in line : 5 : 'endrep'"},
             Case{"Out = iter(0);", "Syntax error in line : 5 : 'Out=iter(0)'"},
             Case{"break;", "Syntax error in line : 5 : 'break'"},
             Case{"Out = Tex0", "Syntax error in line : 5 : 'Out=Tex0'"},
             Case{"Out + Tex0;", "Syntax error in line : 5 : 'Out+Tex0'"},
             Case{"Out = Tex0; }", "Syntax error in line : 5 : '}'"},
             Case{"Out = 1.2.3;", "Syntax error in line : 5 : 'Out=1.2.3'"},
         }) {
        EXPECT_EQ(CompileError(WithStatement(c.statement)), c.message) << c.statement;
    }
    for (const Case& c : {
             Case{"float f(vec2 a, float b) { a.x; };\n[SHADER] Out = f(Tex0);",
                  "Parameters error in line : 6 : 'Out=f(Tex0)' forgetten : 'b'"},
             Case{"float f(vec2 a) { a.x; };\n[SHADER] Out = f(foo);",
                  "Parameters error in line : 6 : 'Out=f(foo)' unknown : 'foo'"},
             Case{"float f(vec2 a) {\n a.x;\n}\n",
                  "Semi colon error in braces in line : 5 : 'f(...)'"},
             Case{"float f(vec2 a) { a.x+1; };\n[SHADER] Out = Tex0;",
                  "Syntax error in line : 5 : 'a.x+1'"},
             Case{"float f(vec2 a) { b = f(a); b.x; };\n[SHADER] Out = Tex0;",
                  "Undefined function in line : 5 : 'b=f(a)' unknown 'f(...)'"},
         }) {
        EXPECT_EQ(CompileError(WithStatement(c.statement, "[PSFUNCTIONS]")), c.message);
    }
    for (const Case& c : {
             Case{"[FOO]", "Syntax error in line : 1 : '[FOO]'"},
             Case{"[DEFINES]\nMATRICE M;", "Syntax error in line : 2 : 'MATRICE'"},
             Case{"[DEFINES]\nCONST c = 1e-3,0;", "Syntax error in line : 2 : 'c=1e-3,0'"},
             Case{"[DEFINES]\nVECTOR v[3;", "Syntax error in line : 2 : 'v[3'"},
             Case{"[DEFINES]\nMATRIX m[600];", "Syntax error in line : 2 : 'm[600]'"},
             Case{"[TECHNIQUE]\n[RENDER_STATE]\n "
                  "Blend True\n CULL SIDEWAYS",
                  "Syntax error on 'SIDEWAYS' "
                  "render states in line : 2"},
             Case{"[RENDER_STATE] Texture[16] Tex",
                  "Syntax error on 'TEXTURE[16]' "
                  "render states in line : 1"},
             Case{"[RENDER_STATE] Texture[0] Tex",
                  "Syntax error on 'Tex' render "
                  "states in line : 1"},
             Case{"[POSITION]\n GetPosition();",
                  "Syntax error in line : 2 : 'Illegal call of "
                  "function.'"},
             Case{"[POSITION]\n GetNormalMatrix(n);",
                  "Syntax error in line : 2 : 'Illegal call of "
                  "function.'"},
         }) {
        EXPECT_EQ(CompileError(std::string("text before\n") + c.statement), c.message);
    }
}

// Only the editor's own check minds.
TEST(EffectCompiler, UnusedVariables) {
    const std::string source = WithStatement("Out = Tex0; b = Tex0;\n a = b; c = Tex0;");
    EXPECT_EQ(CompileError(source), "");
    EXPECT_EQ(CompileError(source, true),
              "Deprecated unused variable in line : 6 : 'a=b' obsolete "
              ": 'a'");
}

// A shader compiler's complaint about the text
// leads back to the statement.
TEST(EffectCompiler, GeneratedLinesKnowTheirSource) {
    EffectCompilerState effect;
    ASSERT_TRUE(
        CompileEffectSource(effect, WithStatement("Out = 1;\n\n Out = Tex0;"), editorEffectFlags));
    const ShaderText text = WriteHlslPixelShader(effect, 0);
    const std::vector<std::string> lines = Lines(text.text);
    const auto statement = std::ranges::find(lines, "  r0 = i.t0;");
    ASSERT_NE(statement, lines.end());
    EXPECT_EQ(MapGeneratedLineToScript(text, static_cast<int>(statement - lines.begin()) + 1), 7);
    EXPECT_EQ(MapGeneratedLineToScript(text, 1), -1);
    EXPECT_EQ(MapGeneratedLineToScript(WriteHlslVertexShader(effect, 0), 3), 2); // PROJ
    EXPECT_EQ(MapGeneratedLineToScript(text, 100000), 7);
}

TEST(EffectCompiler, RenderStates) {
    EffectCompilerState effect;
    ASSERT_TRUE(CompileEffectSource(effect,
                                    "[DEFINES] TEXTURE Tex; TEXTUREVS "
                                    "Map;\n[TECHNIQUE] [PASS1] [RENDER_STATE] "
                                    "texture[2] Tex "
                                    "TextureVS[15] Map TextureCoordinate[0] "
                                    "TexCoo0 Mip[3] Point AlphaRef 0x8 ZBias "
                                    "12.5 "
                                    "Blend True DstBlend One Cull Ccw",
                                    editorEffectFlags));
    ASSERT_EQ(effect.passes.size(), 2u);
    const RenderStateBlock& states = effect.passes[1].renderStates;
    EXPECT_EQ(states.textures[2], "Tex");
    EXPECT_EQ(states.vertexTextures[15], "Map");
    const std::pair<int, int> expected[] = {{slotTextureCoordinate0, stateTexCoo0},
                                            {slotMip0 + 3, statePoint},
                                            {slotAlphaRef, 128},
                                            {slotZBias, 12},
                                            {slotBlend, stateTrue},
                                            {slotSrcBlend, stateSrcAlpha},
                                            {slotDstBlend, stateOne},
                                            {slotCull, stateCcw},
                                            {slotZFunc, stateNotSet}};
    for (const auto& [slot, value] : expected) {
        EXPECT_EQ(states.slots[slot], value) << slot;
    }
    EXPECT_EQ(effect.passes[0].renderStates.slots[slotBlend], stateNotSet);
}

TEST(EffectCompiler, AlphaTestAndTextureStages) {
    struct Case {
        const char* states;
        const char* expected;
    };
    for (const Case& c : {
             Case{"AlphaTest True",
                  "if (r0.a<0.063f)\n  {\n    "
                  "discard;\n  }\n  o.Out = r0;"},
             Case{"AlphaTest True AlphaFunc "
                  "Greater AlphaRef 128",
                  "if (r0.a<=0.502f)"},
             Case{"AlphaTest True AlphaFunc LEqual "
                  "AlphaRef 255",
                  "if (r0.a>1.000f)"},
             Case{"AlphaTest True AlphaFunc Always",
                  "r0 = "
                  "float4(1.0f,1.0f,1.0f,1.0f);\n  "
                  "o.Out"},
             Case{"AlphaTest False",
                  "r0 = "
                  "float4(1.0f,1.0f,1.0f,1.0f);\n  "
                  "o.Out"},
             Case{"ColorOp[0] Modulate ColorArg1[0] "
                  "Texture ColorArg2[0] Diffuse "
                  "Texture[0] Tex",
                  "r1 = Tex.Sample(smp, i.t0.xy);\n "
                  " r2 = i.v0;\n  r0.xyz = r1.xyz * "
                  "r2.xyz;\n"
                  "  r0.w = 1.0f;"},
             Case{"ColorOp[0] SelectArg1 "
                  "ColorArg1[0] Specular ColorOp[2] "
                  "Dot3 ColorArg1[2] Current "
                  "ColorArg2[2] Texture AlphaOp[2] "
                  "Add",
                  "r1 = r0;\n  r2 = "
                  "float4(1.0f,1.0f,1.0f,1.0f);"},
         }) {
        EffectCompilerState effect;
        ASSERT_TRUE(CompileEffectSource(effect,
                                        "[VERTEXFORMAT] XYZ DIFFUSE TEX0 "
                                        "[DEFINES] TEXTURE Tex; [TECHNIQUE] "
                                        "[PASS0] [POSITION] "
                                        "oPos = iPos; [DIFFUSE] oDiffuse = "
                                        "iDiffuse; [MAPPING0] oTexture0 = "
                                        "iTexture0; "
                                        "[RENDER_STATE] " +
                                            std::string(c.states),
                                        editorEffectFlags))
            << FormatEffectParseError(effect);
        EXPECT_THAT(WriteHlslPixelShader(effect, 0).text, HasSubstr(c.expected));
        EXPECT_EQ(ShaderMessages(effect), "") << c.states;
    }
}

// The same source for still, morphing and skinned
// vertices.
TEST(EffectCompiler, PlacingCallsFollowTheAnimation) {
    struct Case {
        int mode;
        const char* format;
        const char* position;
    };
    for (const Case& c : {
             Case{-1, "XYZ NORMAL", "= mul(i.v0,WORLD);"},
             Case{1, "MORPH",
                  "= mul( float4( (i.v1.xyz - "
                  "i.v0.xyz) * Interpolant.xyz"},
             Case{2, "XYZ NORMAL BLEND",
                  "= mul(i.v0,PALETTE[int(WInd.w)]);"}, // the last of four bones
         }) {
        EffectCompilerState effect;
        ResetEffectCompilerState(effect, c.mode);
        ASSERT_TRUE(CompileEffectSource(effect,
                                        "[VERTEXFORMAT] " + std::string(c.format) +
                                            "\n[DEFINES] MATRIX WORLD; MATRIX "
                                            "PALETTE[20]; VECTOR "
                                            "Interpolant;\n[TECHNIQUE]\n"
                                            "[POSITION] GetPositionMatrix(p, "
                                            "WORLD)\n GetNormalMatrix(n, "
                                            "WORLD);\n"
                                            "GetPosition(q); GetNormal(m);\n "
                                            "oPos = p + q;\n[MAPPING0] "
                                            "oTexture0 = n + m;\n"
                                            "[SHADER] Out = Tex0;",
                                        editorEffectFlags))
            << FormatEffectParseError(effect);
        EXPECT_THAT(WriteHlslVertexShader(effect, 0).text, HasSubstr(c.position));
        EXPECT_EQ(ShaderMessages(effect), "");
    }
}

TEST(EffectCompiler, FirstTechniqueThatRuns) {
    const std::string source =
        "[TECHNIQUE] Model2x [PASS0] [POSITION] "
        "oPos = iPos; [PASS1] [POSITION] oPos = "
        "iPos;\n"
        "[TECHNIQUE] Multitexture [PASS0] "
        "[POSITION] oPos = iPos;";
    struct Case {
        uint32_t missing;
        int technique;
        size_t passes;
    };
    for (const Case& c : {Case{0, 0, 2}, Case{effectModel2, 1, 1},
                          Case{effectModel2 | effectMultitexture, -1, 0}}) {
        EffectCompilerState effect;
        // Forced high level asks for all that a shading language needs.
        const uint32_t flags = editorEffectFlags & ~effectHighLevel;
        ASSERT_TRUE(CompileEffectSource(effect, source, flags & ~c.missing));
        EXPECT_EQ(effect.selectedTechnique, c.technique);
        EXPECT_EQ(effect.passes.size(), c.passes);
    }
}

// A later pass may call the functions of an earlier
// one, or have its own of the same name.
TEST(EffectCompiler, FunctionsOfSeveralPasses) {
    EffectCompilerState effect;
    ASSERT_TRUE(CompileEffectSource(effect,
                                    "[TECHNIQUE] [PASS0] [POSITION] oPos = "
                                    "iPos; [MAPPING0] oTexture0 = iPos; "
                                    "[PSFUNCTIONS] "
                                    "float f(float a) { b = g(a); b; }; float "
                                    "g(float a) { a; };\n [SHADER] Out = "
                                    "f(1.0);\n"
                                    "[PASS1] [POSITION] oPos = iPos; "
                                    "[MAPPING0] oTexture0 = iPos; "
                                    "[PSFUNCTIONS] "
                                    "float g(float a) { b = Tex0.x; b; };\n "
                                    "[SHADER] Out = f(2.0) + g(2.0);",
                                    editorEffectFlags))
        << FormatEffectParseError(effect);
    EXPECT_EQ(ShaderMessages(effect), "");
    EXPECT_THAT(WriteHlslPixelShader(effect, 0).text, Not(HasSubstr("it0")));
    EXPECT_THAT(WriteHlslPixelShader(effect, 1).text, HasSubstr("it0 = i.t0;"));
}

TEST(EffectCompiler, DeclaredConstants) {
    EffectCompilerState effect;
    ASSERT_TRUE(CompileEffectSource(effect,
                                    "[DEFINES] VECTOR A;\r\nCONST "
                                    "B=1,2;\r\nMATRIX C[3]; DWORD D;"
                                    "\r\nVECTOR value_coef; PSVECTOR E; "
                                    "PSCONST F;",
                                    editorEffectFlags));
    EXPECT_EQ(FindEffectDeclaration(effect, "D")->firstRegister, 13);
    EXPECT_EQ(FindEffectDeclaration(effect, "B"), nullptr);
    EXPECT_EQ(effect.constants[1].values, (std::vector<float>{1, 2, 0, 0}));
    EXPECT_THAT(effect.pixelVectors, ElementsAre("E"));
}

TEST(EffectCompiler, HostileSourcesEndInAMessage) {
    const auto repeated = [](std::string_view text, int times) {
        std::string result;
        while (times-- > 0) {
            result += text;
        }
        return result;
    };
    const std::string macros =
        "a(x) { b(x)+b(x); } b(x) { c(x)+c(x); } "
        "c(x) { d(x)+d(x); } d(x) { e(x)+e(x); }"
        "e(x) { f(x)+f(x); } f(x) { g(x)+g(x); } "
        "g(x) { h(x)+h(x); } h(x) { i(x)+i(x); }"
        "i(x) { j(x)+j(x); } j(x) { k(x)+k(x); } "
        "k(x) { l(x)+l(x); } l(x) { m(x)+m(x); }"
        "m(x) { n(x)+n(x); } n(x) { o(x)+o(x); } "
        "o(x) { p(x)+p(x); } p(x) { x+x; }";
    for (const std::string& source : {
             WithStatement("Out = " + repeated("(", 100000) + "1" + repeated(")", 100000) + ";"),
             WithStatement("Out = " + repeated("-", 100000) + "1;"),
             WithStatement("Out = " + repeated("2*", 100000) + "1;"),
             WithStatement("Out = Tex0" + repeated(".x", 100000) + ";"),
             WithStatement(repeated("if (1<2) ", 100000) + "Out = Tex0;"),
             WithStatement("if (" + repeated("1<2&&", 100000) + "1<2) Out = Tex0;"),
             WithStatement("Out = " + repeated("sin(", 100000) + "1" + repeated(")", 100000) + ";"),
             WithStatement("m(x) { m(x); }\n[SHADER] Out = "
                           "m(1);",
                           "[MACROS]"),
             WithStatement("m(x) { y = m(x); y; }\n[SHADER] "
                           "Out = m(1);",
                           "[MACROS]"),
             WithStatement(macros + "\n[SHADER] Out = a(Tex0);", "[MACROS]"),
             WithStatement(repeated("x", 1 << 20) + " = 1; Out = " + repeated("x", 1 << 20) + "y;"),
             WithStatement(repeated("GetPosition(", 150) + "x" + repeated(")", 150) + ";",
                           "[POSITION]"),
             repeated("[DEFINES] TEXTURE t; ", 100000),
             "[DEFINES] " + repeated("CONST v; ", 100000),
             repeated("[TECHNIQUE] ", 100000),
             repeated("[", 100000),
         }) {
        EXPECT_NE(CompileError(source), "") << source.substr(0, 200);
    }
    std::string variables;
    for (int i = 0; i < 100000; i++) {
        variables += "x" + std::to_string(i) + " = Tex0; ";
    }
    EXPECT_NE(CompileError(WithStatement(variables)), "");
    // Long, but sound.
    EffectCompilerState effect;
    const std::string sum = "Out = Tex0" + repeated(" + Tex0", 100) + ";";
    ASSERT_TRUE(CompileEffectSource(effect, WithStatement(sum), editorEffectFlags));
    EXPECT_EQ(ShaderMessages(effect), "");
}

TEST(EffectCompiler, ShortenedSources) {
    const std::string source = BuiltinSource("STENCIL ALTERNATIVE MORPH") +
                               "[FUNCTIONS] float f(iovec2 a) { if (a.x<1.0) { a.y = 2; } a.x; };"
                               "[MACROS] m(a, b) { a *3 b; }";
    ASSERT_EQ(CompileError(source), "");
    constexpr uint32_t targets[] = {editorEffectFlags, playerEffectFlags, effectMetal,
                                    effectDirect3D,    effectOpenGl,      effectEmulator};
    for (const uint32_t flags : targets) {
        for (size_t length = 0; length < source.size(); length++) {
            EffectCompilerState effect;
            if (CompileEffectSource(effect, source.substr(0, length), flags) &&
                !effect.passes.empty()) {
                WriteEffectTechnique(effect, 0);
            }
        }
    }
}
