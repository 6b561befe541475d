#include "engine/script/auxiliary_programs.h"

#include <gmock/gmock.h>

#include "engine/script/call.h"

namespace {

float Twice(ScriptCall& call) {
    return 2 * call.Float(0);
}

constexpr ScriptNameEntry constants[] = {{"U", ScriptKind::Float, 0, false}};
constexpr ScriptApiEntry functions[] = {{"float Twice(float x)", Twice}};

struct AuxiliaryProgramTest : testing::Test {
    AuxiliaryProgram Compile(const std::string& globals, const std::string& loop) {
        return CompileAuxiliaryProgram(
            language, state, globals + "void OPEN() {} void CLOSE() {} void LOOP() {" + loop + "}");
    }

    ScriptState state;
    AuxiliaryLanguage language = {constants, functions, 2};
};

} // namespace

TEST_F(AuxiliaryProgramTest, RunsWithItsOwnTable) {
    const AuxiliaryProgram compiled =
        Compile("float result;", "quaternion q; q.s = Twice(U); result = q.s + strlen(\"ab\");");
    ASSERT_THAT(compiled.errors, testing::IsEmpty());
    NamedFloat(language.names, "U") = 4;
    ScriptContext context(state, nullptr);
    RunScriptFunction(context, *compiled.program->LOOP);
    EXPECT_EQ(FindGlobalVariable(*compiled.program, "result")->Floats()[0], 10);
    EXPECT_EQ(Compile("", "setXYZ(0, 0, 0, 0);").program, nullptr);
}

TEST_F(AuxiliaryProgramTest, RefusesMoreVariablesThanItsCapacity) {
    EXPECT_NE(Compile("int a, b;", "int c, d;").program, nullptr);
    EXPECT_EQ(Compile("int a, b, c;", "").program, nullptr);
    EXPECT_THAT(Compile("", "int a, b, c;").errors,
                testing::Contains(testing::HasSubstr("Maximum number of variables.")));
}
