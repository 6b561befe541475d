#include "engine/script/program.h"

#include "engine/script/tests/script_fixture.h"

class ScriptProgramTest : public ScriptFixture {};

TEST_F(ScriptProgramTest, ResetsVariables) {
    program = Compile(
        "int a = 5; float b = 2.5; int t[3] = {1, 2, 3}; int u[2]; string s = \"abc\"; vector v;\n"
        "int f() { int k[2] = {4, 5}; k[0]++; return k[0]; }\n"
        "static int\nchange() { a = 9; b = 9; t[1] = 9; u[1] = 9; s[0] = 'x'; v.x = 9; return 0; "
        "}\n"
        "int sum() { return a + b * 2 + t[1] + u[1] + v.x + s[0]; }");
    ASSERT_NE(program, nullptr);
    const auto run = [&](const char* name) {
        return RunScriptFunction(context,
                                 *FunctionAt(*program, FindScriptFunction(*program, name)));
    };
    constexpr int fresh = 5 + 5 + 2 + 0 + 0 + 'a';
    EXPECT_EQ(run("sum"), fresh);
    run("change");
    ResetScriptGlobals(*program);
    EXPECT_EQ(run("sum"), 5 + 5 + 9 + 9 + 9 + 'x');
    for (const char* name : {"t", "u", "s", "v", "none"}) {
        ResetGlobalVariableByName(*program, name);
    }
    EXPECT_EQ(run("sum"), fresh);
    EXPECT_EQ(run("f") + run("f"), 5 + 6);
    ResetProgramVariables(*program);
    EXPECT_EQ(run("f"), 5);
}

TEST_F(ScriptProgramTest, ResetsKeepAllocatedTexts) {
    EXPECT_EQ(Run("string s; int isReady;\n"
                  "int f() { string p; if (isReady == 0) { alloc(p, 9); alloc(s, 9); isReady = 1; }"
                  "strcpy(p, \"abc\"); strcpy(s, p); return strlen(s); }"),
              3);
    ResetProgramVariables(*program);
    ResetGlobalVariableByName(*program, "s");
    const int f = FindScriptFunction(*program, "f");
    EXPECT_EQ(RunScriptFunction(context, *FunctionAt(*program, f)), 3);
}

TEST_F(ScriptProgramTest, GivesItsMemoryBack) {
    for (int i = 0; i < 3; i++) {
        Run("string s = \"text\"; char *p; char q[100];\n"
            "int g(int n) { char t[50]; char *u; u = malloc(70); strcpy(t, \"a\"); if (n > 0) "
            "return g(n - 1);"
            "return strlen(t); }\n"
            "int f() { int i; for (i = 0; i < 200; i++) { alloc(p, 100000); } return g(5); }");
        EXPECT_FALSE(context.failed);
        EXPECT_LT(state.heap.BytesInUse(), 300000);
        program.reset();
        EXPECT_EQ(state.heap.BytesInUse(), 0);
    }
    Run("int f() { char *p; p = malloc(2000000000); return 1; }");
    EXPECT_EQ(context.scriptErrorMessage, "There is no memory of this size.");
}

TEST_F(ScriptProgramTest, FunctionsHaveNumbers) {
    program = Compile("int a() { return 1; } int setZoom(int b) { return 2; }");
    EXPECT_EQ(FindScriptFunction(*program, "setZoom"), 1);
    EXPECT_EQ(FindScriptFunction(*program, "resetTIMEDT"), 2);
    EXPECT_EQ(FunctionAt(*program, 2)->name, "resetTIMEDT");
    EXPECT_EQ(FindScriptFunction(*program, "none"), -1);
    EXPECT_EQ(FunctionAt(*program, 5000), nullptr);
}
