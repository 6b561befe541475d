#include "engine/shader/shader_emulator.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/shader/effect_compiler.h"

using testing::FloatNear;
using testing::Pointwise;

// The same values as shaders give. M is 1 2 3 4, 11 12 13 14, ...; iPos is 1 2 3 1.
TEST(ShaderEmulator, Values) {
    struct Case {
        const char* code;
        EmulatorRegister expected; // of o, which starts as 9 9 9 9
    };
    for (const Case& c : {
             Case{"o = a*b+iPos;", {1.5f, 0, 9, 2}},
             Case{"o = a-b-iPos;", {-0.5f, 1, -2, 2.75f}},
             Case{"o.zw = b.xy;", {9, 9, 0.5f, -1}},
             Case{"o.x = 12/a.w; o.y = a|b; o.z = inv(a);", {3, 4.5f, 0.26726f, 9}},
             Case{"o = a^b;", {7, -0.5f, -2, 0}},
             Case{"o = a*4M;", {210, 220, 230, 240}},
             Case{"o = a*3M;", {86, 92, 98, 0}},
             Case{"i.x = 1; o = a*4P[i.x]; o.x = V[1].x;", {131, 1020, 1030, 1040}},
             Case{"o = interpolate(a,b,h,M);", {91.1f, 96.2f, 101.3f, 106.4f}},
             Case{"o = max(b,-b); o.x = sin(b.x); o.y = cos(b.y);", {0.47943f, 0.5403f, 2, 0.25f}},
             Case{"o.x = slt(b.y,a.y); o.y = sge(b.y,a.y); o.z = abs(b.y);", {1, 0, 1, 9}},
             Case{"o = vec4(a.y,b.z,0.5,1); o.w = rsq(a.w);", {2, 2, 0.5f, 0.5f}},
             // Both blocks of an if run, one counts
             Case{"if (a.x<a.y) { o.x = 1; if (a.x>=a.y) o.y = 1; o.x += 1; } else { o.z = 1; }",
                  {2, 9, 9, 9}},
             Case{"if (a.x==a.y||b.x!=b.y) o = h; else o = a;", {0.2f, 0.4f, 0.6f, 0.8f}},
             Case{"t = h; o = twice(t);", {0.4f, 0.8f, 1.2f, 1.6f}},
         }) {
        EffectCompilerState effect;
        ASSERT_TRUE(CompileEffectSource(
            effect,
            "[VERTEXFORMAT] XYZ [DEFINES] MATRIX M; MATRIX P[2]; VECTOR V[2]; CONST a=1,2,3,4; "
            "CONST "
            "b=0.5,-1,2,0.25; CONST h=0.2,0.4,0.6,0.8; [MACROS] twice(x) { x + x; }\n[TECHNIQUE]\n"
            "[POSITION] oPos = iPos; o = vec4(9,9,9,9); " +
                std::string(c.code) + "[MAPPING0] oTexture0 = o;",
            effectEmulator))
            << FormatEffectParseError(effect);
        EmulatorProgram program = BuildEmulatorProgram(effect, 0);
        for (int i = 0; i < 14; i++) {
            const float first = static_cast<float>(10 * i);
            program.registers[FindEmulatorRegister("c0") + i] = {first + 1, first + 2, first + 3,
                                                                 first + 4};
        }
        program.registers[FindEmulatorRegister("v0")] = {1, 2, 3, 1};
        RunEmulatorProgram(program);
        EXPECT_THAT(program.registers[FindEmulatorRegister("oT0")],
                    Pointwise(FloatNear(0.001f), c.expected))
            << c.code;
    }
}

TEST(ShaderEmulator, Records) {
    EmulatorProgram program;
    program.registers.resize(5000);
    EXPECT_TRUE(AddEmulatorRecord(program, 3, "r3.xz", "-c12.y", "c[4+a0.x]"));
    EXPECT_EQ(program.records[0].destination.mask, 5);
    EXPECT_FALSE(AddEmulatorRecord(program, 3, "r32", "r0", ""));
    EXPECT_FALSE(AddEmulatorRecord(program, 3, "r0", "r0.q", ""));
    EXPECT_FALSE(AddEmulatorRecord(program, 28, "r0", "r0", ""));
    EXPECT_FALSE(AddEmulatorRecord(program, 0, "", "", ""));
    program.registers[FindEmulatorRegister("a0")] = {1e9f, 0, 0, 0};
    RunEmulatorProgram(program); // reads no further than the registers go
}

// The constants that every effect has lie behind as many as an effect can have.
TEST(ShaderEmulator, MostConstants) {
    EffectCompilerState effect;
    ASSERT_TRUE(CompileEffectSource(effect,
                                    "[VERTEXFORMAT] XYZ [DEFINES] MATRIX M[512]; [TECHNIQUE]\n"
                                    "[POSITION] oPos = iPos *4M[511]; oPos.w = SCALAR_HALF;",
                                    effectEmulator));
    EmulatorProgram program = BuildEmulatorProgram(effect, 0);
    program.registers[FindEmulatorRegister("v0")] = {1, 2, 3, 1};
    RunEmulatorProgram(program);
    EXPECT_EQ(program.registers[FindEmulatorRegister("oPos")], (EmulatorRegister{1, 2, 3, 0.5f}));
}
