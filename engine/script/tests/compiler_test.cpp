#include "engine/script/compiler.h"

#include <chrono>

#include "engine/script/tests/script_fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class ScriptCompilerTest : public ScriptFixture {};

TEST_F(ScriptCompilerTest, ReportsWhatIsWrong) {
    struct Case {
        const char* text;
        const char* error; // the first one
    };
    const Case cases[] = {
        // Names
        {"int f() {\nreturn posx;\n}\nint posX;",
         "In line 2, In function f, \"posx\" -> [unknown operand or variable not defined..., did "
         "you "
         "mean 'posX' ?]"},
        {"void drawObject(int n) {}\nvoid f() {\ndrawObjet(1);\n}",
         "In line 3, In function f, \"drawObjet\" -> [unknown use of function..., did you mean "
         "'drawObject' ?]"},
        {"int a;\nfloat a;", "In line 2, \"a\" -> [redefinition of global variable]"},
        {"int a; void f() { int a; }",
         "In line 1, In function f, \"a\" -> [redefinition of variable (conflict)]"},
        {"void f() { int a; int a; }",
         "In line 1, In function f, \"a\" -> [redefinition of variable]"},
        {"int PI;",
         "In line 1, In function main code, \"PI\" -> [redefinition of variable (conflict with "
         "constants)]"},
        {"void f() { int ON; }",
         "In line 1, In function main code, \"variable \"ON\" in function \"f\"\" -> [redefinition "
         "of "
         "variable (conflict with constants)]"},
        // Brackets and quotes
        {"void f() { int t[3]; t[1 = 2; }",
         "In line 1, In function f, \"\" -> [hooks missing ???]"},
        {"void f() { int a; a = (1 + 2; }",
         "In line 1, In function f, \"\" -> [bracket missing ???]"},
        {"int t[3;\nint b;", "In line 1, \"\" -> [hooks missing ???]"},
        {"int t[auto = {1};", "In line 1, \"\" -> [hooks missing ???]"},
        {"void f() {\nLOG(\"a);\n}", "In line 2, \"\" -> [quote missing ???]"},
        {"string s = \"a;\nint b;", "In line 1, \"\" -> [quote missing ???]"},
        {"void f() {\nLOG(\"a);\nLOG(\"b don't\");\n}", "In line 2, \"\" -> [quote missing ???]"},
        {"void f() {\n} }\nvoid g() {}", "In line 2, \"}\" -> [one brace too many...]"},
        {"int a; void f() {\nif (!a) a = 1; }",
         "In line 2, In function f, \"!a\" -> [there is no '!', write 'a == 0' for 'not a'...]"},
        {"int a;\n/* int b;", "In line 2, \"/*\" -> [syntax error...]"},
        {"void f() { int a; a = 'ab'; }", "In line 1, \"\" -> [apostrophe missing ???]"},
        {"void f() { int i; if (i = 3) i = j; }",
         "In line 1, In function f, \"i=3\" -> [unknown operand or variable not defined...]"},
        // Statements
        {"void f() { int a; f()\n a = 2; }", "In line 1, \"f()\" -> [missing semicolon...]"},
        {"void f() {\nint a\na = 2; }", "In line 2, \"int a\" -> [missing semicolon...]"},
        {"int a\nvoid f() { }", "In line 1, \"int a\" -> [missing semicolon...]"},
        {"void f() {\nLOGi((1 + 2)\nf(); }",
         "In line 2, In function f, \"\" -> [bracket missing ???]"},
        {"void f() { vector v; v++; }",
         "In line 1, In function f, \"v\" -> [invalid operator...structure used as numerical]"},
        {"void f() { int a; a + 1; }", "In line 1, \"a+1\" -> [definition syntax error...]"},
        {"void f() {\nlost\nint a; }", "In line 2, \"lost\" -> [definition syntax error...]"},
        {"lost\nint a;", "In line 1, \"lost\" -> [definition syntax error...]"},
        {"lost\nvoid f() { }", "In line 1, \"lost\" -> [definition syntax error...]"},
        {"void f() { while (1) { continue; } }",
         "In line 1, \"continue\" -> [definition syntax error...]"},
        {"void f() { else LOGi(1); }",
         "In line 1, In function f, \"\" -> [no if matching else...]"},
        {"void f() { if (1) {\nint g() { }\n",
         "In line 2, In function f, \"int g()\" -> [brace missing ???]"},
        {"void f() { for (i < 3) ; }",
         "In line 1, In function f, \"for(i<3)\" -> [syntax error...]"},
        {"parallel p() { return 1; }",
         "In line 1, In function p, \"return 1\" -> [parallels can not return a value]"},
        {"parallel p(int a) {}",
         "In line 1, \"parallel p(int a)\" -> [parallels can not have parameters...]"},
        {"vector f() { }", "In line 1, \"vector f()\" -> [error definition function...]"},
        {"void f(int) { }", "In line 1, \"f\" -> [error defining function...]"},
        {"int a;\nvoid f()\n\n\nvoid g() { }", "In line 2, \"f\" -> [error defining function...]"},
        // Declarations
        {"int t[auto];",
         "In line 1, \"int t[auto]\" -> [error defining array, 'auto' needs values...]"},
        {"int t[2] = {1, 2\nint b;",
         "In line 2, \"int t[2]=\" -> [missing semi-colon or erronous array content definition]"},
        {"int t[0];", "In line 1, \"int t[0]\" -> [error defining array...]"},
        {"int t[2000000000][2000000000];",
         "In line 1, \"int t[2000000000][2000000000]\" -> [error defining array...]"},
        {"struct A { int a; } struct A x = {5};",
         "In line 1, \"struct A x=\" -> [impossible initialisation of variable]"},
        {"int t[2] = {1, 2, 3};", "In line 1, \"int t[2]=\" -> [wrong sized array]"},
        {"void f() { int t[3] = {1, 2}; }",
         "In line 1, In function f, \"int t[3]=\" -> [number of data do not match definition...]"},
        {"float *p;", "In line 1, \"float*p\" -> ['float' pointer unsupported]"},
        {"struct S { char a; }",
         "In line 1, \"char a\" -> [field syntax error only static chars allowed...]"},
        {"struct A { int t[2]; }\nstruct B { struct A a; }",
         "In line 2, \"struct A a\" -> [arrays can not be subclassed...]"},
        // Types
        {"int t[3]; void f() { t = 1; }",
         "In line 1, In function f, \"t\" -> [invalid expression...array used as single]"},
        {"void f() { int a; a[1] = 1; }",
         "In line 1, In function f, \"a\" -> [invalid expression...single used as an array]"},
        {"vector v; void f() { v[0].x = 1; }",
         "In line 1, In function f, \"v\" -> [invalid expression...single struct used as an "
         "array]"},
        {"vector v; void f() { v.w = 1; }",
         "In line 1, In function f, \"v\" -> [variable misused as structure..., did you mean "
         "(vector)'v' ?]"},
        {"struct S { int a; } struct S s[3]; int i; void f() { i = s[i + 1].b; }",
         "In line 1, In function f, \"b\" -> [unknown field for structure...]"},
        {"struct S { int a; } struct S s; void f() { LOG(s.a); }",
         "In line 1, In function f, \"Needs a string field.\" -> [Parameter error]"},
        {"vector v[2]; int i; void f() { if (v[1]) i = 1; }",
         "In line 1, In function f, \"v\" -> [invalid expression...structure used as single]"},
        {"vector v; matrix m; void f() { v = m; }",
         "In line 1, In function f, \"v\" -> [unmatching structure type (vector matrix float)]"},
        {"struct S { int a; } struct S s, t; void f() { s = t; }",
         "In line 1, In function f, \"s\" -> [vector matrix pixel structures allowed]"},
        {"int i; void f() { i.Zero(); }",
         "In line 1, In function f, \"i\" -> [float/int used as structure.]"},
        // Arguments
        {"int g(int a, int b) { return a; } void f() { g(1); }",
         "In line 1, \"g\" -> [invalid call of function, invalid number of parameters...]"},
        {"vector v; void f() { LOGf(v); }",
         "In line 1, In function f, \"v must be a value not a vector\" -> [Parameter does not "
         "match]"},
        {"int i; void f() { LOG(i); }",
         "In line 1, In function f, \"Needs a string or $name$ pointer.\" -> [Parameter error]"},
        {"vector v; void g(vector a) {} void f() { g(v + v); }",
         "In line 1, In function f, \"a vector can not be volatile\" -> [Parameter invalid]"},
        {"matrix m; void g(vector a) {} void f() { g(m); }",
         "In line 1, In function f, \"m must be a -vector- not a matrix\" -> [Parameter do not "
         "match]"},
        {"void g(vector a) {} void f() { g(KEY); }",
         "In line 1, In function f, \"KEY is a constant, you must set a -vector-\" -> [Parameter "
         "do not match]"},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(Compile(c.text), nullptr) << c.text;
        ASSERT_THAT(compiler.scriptCompileErrors, Not(IsEmpty())) << c.text;
        EXPECT_EQ(compiler.scriptCompileErrors[0], c.error) << c.text;
    }
}

TEST_F(ScriptCompilerTest, SizesAreWholeNumbers) {
    EXPECT_EQ(Run("int sizeofBoard = 3; int t[7/2+7/2] = {1, 2, 3, 4, 5, 6};"
                  "int f() { return sizeofBoard; }"),
              3);
    EXPECT_EQ(program->globals[1].elementCount, 6);
}

TEST_F(ScriptCompilerTest, ReportsEachErrorAndMissingFunctions) {
    Compile("int f() {\nint a;\na = b + c;\na = d;\n}");
    EXPECT_THAT(compiler.scriptCompileErrors,
                ElementsAre(HasSubstr("line 3"), HasSubstr("line 3"), HasSubstr("line 4")));
    // An assignment in the place of a condition doesn't hide the rest.
    Compile("void f() {\nint a;\nif (a = 1 && (a > 2)) a = 2;\nwhile ((a = 1)) a + 1;\n}");
    EXPECT_THAT(compiler.scriptCompileErrors,
                ElementsAre(HasSubstr("line 3"), HasSubstr("line 4"), HasSubstr("\"a+1\"")));
    Compile("void f() {\nint a;\nif (a = 1) a = 2;\na = b;\n}");
    EXPECT_THAT(compiler.scriptCompileErrors,
                ElementsAre(HasSubstr("\"a=1\""), HasSubstr("\"b\"")));
    // One in an initial value excuses no other error.
    EXPECT_EQ(Compile("int a = g(b = 3);\nvoid f() { int i; for (i = 0; i < 3; 1.2.3 = 4) ; }"),
              nullptr);
    Compile("int t[4];\nint f() { return t[zz] * 2; }");
    EXPECT_THAT(compiler.scriptCompileErrors, ElementsAre(HasSubstr("zz")));
    compiler.scriptCompileErrors.clear();
    EXPECT_EQ(CompileScript(compiler, state, "{\nint a;\n}\n"), nullptr);
    EXPECT_THAT(compiler.scriptCompileErrors,
                ElementsAre("In line 0,  -> [Missing OPEN() definition.]",
                            "In line 0,  -> [Missing LOOP() definition.]",
                            "In line 0,  -> [Missing CLOSE() definition.]"));
    compiler.scriptCompileErrors.clear();
    EXPECT_EQ(CompileScript(compiler, state, "{\nvoid CLOSE() {\nif (1) {\n\n\n}\n"), nullptr);
    EXPECT_THAT(compiler.scriptCompileErrors, ElementsAre(HasSubstr("line 2"))) << "not behind it";
}

TEST_F(ScriptCompilerTest, OneMistakeIsOneMessage) {
    for (const char* mistake :
         {"lost", "bool ready", "bool ready;", "g(int a,\nint b) {\na = b;\n}",
          "void g() {\nLOG(\"a);\nLOG(\"b don't\");\n}"}) {
        Compile(std::string("int a;\n") + mistake + "\nvoid f() {\nint b;\nb = 1;\nLOG(\"c\");\n}");
        EXPECT_THAT(compiler.scriptCompileErrors, ElementsAre(HasSubstr("In line"))) << mistake;
    }
}

TEST_F(ScriptCompilerTest, TextBehindAWholeProgramIsPassedOver) {
    compiler.scriptCompileErrors.clear();
    const char* text = "void OPEN() {}\nvoid LOOP() {}\nvoid CLOSE() {}\n}\nan old note";
    EXPECT_NE(CompileScript(compiler, state, WrapScriptText(text)), nullptr);
    EXPECT_THAT(compiler.scriptCompileErrors, IsEmpty());
}

TEST_F(ScriptCompilerTest, LimitsEndInAMessage) {
    std::string variables, statements, sum = "1", signs, parentheses(100000, '(');
    for (int i = 0; i < 129; i++) {
        variables += "int v" + std::to_string(i) + ";";
    }
    for (int i = 0; i < 10000; i++) {
        statements += "a = 1;\n";
        sum += "+1";
        signs += "- ";
    }
    EXPECT_EQ(Compile("void f() {" + variables + "}"), nullptr);
    EXPECT_THAT(compiler.scriptCompileErrors,
                ElementsAre(HasSubstr("Maximum number of variables.")));
    EXPECT_EQ(Compile("void f() { int a;\n" + statements + "}"), nullptr);
    EXPECT_THAT(compiler.scriptCompileErrors,
                ElementsAre(HasSubstr("Maximum number of lines in a function reached.")));
    for (const std::string& deep : {sum, parentheses, signs}) {
        EXPECT_EQ(Compile("void f() { int a; a = " + deep + "; }"), nullptr);
        EXPECT_THAT(compiler.scriptCompileErrors,
                    ElementsAre(HasSubstr("The expression is too long.")));
    }
    EXPECT_EQ(Compile("void f() { " + std::string(100000, '{') + " }"), nullptr);
    EXPECT_THAT(compiler.scriptCompileErrors,
                ElementsAre(HasSubstr("Maximum number of blocks inside of each other reached.")));
    std::string parameters = "int p0";
    for (int i = 1; i < 17; i++) {
        parameters += ", int p" + std::to_string(i);
    }
    EXPECT_EQ(Compile("void f(" + parameters + ") {}"), nullptr);
    EXPECT_THAT(
        compiler.scriptCompileErrors,
        ElementsAre(HasSubstr("\"f\" -> [Maximum number of parameters of a function reached.]")));
    // Definitions that multiply each other.
    std::string definitions;
    for (int i = 0; i < 60; i++) {
        const std::string next = " N" + std::to_string(i + 1);
        definitions += "#define N" + std::to_string(i) + next + next + "\n";
    }
    EXPECT_EQ(Compile(definitions + "int a = N0;"), nullptr);
}

TEST_F(ScriptCompilerTest, DebugCompileReportsEmptyTexts) {
    const char* text = "void f() { char *a, *b; a = malloc(3); }";
    EXPECT_NE(Compile(text), nullptr);
    compiler.debugMode = true;
    EXPECT_EQ(Compile(text), nullptr);
    EXPECT_THAT(
        compiler.scriptCompileErrors,
        ElementsAre("In line 1, In function f, \"b\" -> [pointer variable not initialized]"));
}

TEST_F(ScriptCompilerTest, ReplacesAFunctionWhileTheProgramLives) {
    Run("#define STEP 2\nint total;\nint g(int a) { return a + STEP; }\nint f() { return g(1); }");
    const ScriptFunction& f = *FunctionAt(*program, FindScriptFunction(*program, "f"));
    EXPECT_EQ(RunScriptFunction(context, f), 3);
    EXPECT_TRUE(
        RecompileScriptFunction(compiler, *program, "g",
                                "int g(int a)\n{ int t[2] = {7, 8}; return t[1] * a * STEP; }", 3));
    EXPECT_EQ(RunScriptFunction(context, f), 16);
    EXPECT_FALSE(
        RecompileScriptFunction(compiler, *program, "g", "int g(int a)\n{\nreturn b;\n}", 3));
    EXPECT_THAT(compiler.scriptCompileErrors, ElementsAre(HasSubstr("In line 2, In function g")));
    EXPECT_EQ(RunScriptFunction(context, f), 16);

    // Its parameters can get other names, but no other types.
    compiler.scriptCompileErrors.clear();
    EXPECT_TRUE(RecompileScriptFunction(compiler, *program, "g", "int g(int b) { return b; }", 3));
    EXPECT_EQ(program->functions[FindScriptFunction(*program, "g")]->parameters[0].name, "b");
    EXPECT_EQ(RunScriptFunction(context, f), 1);
    EXPECT_FALSE(
        RecompileScriptFunction(compiler, *program, "g", "int g(float a) { return 5; }", 3));
    EXPECT_EQ(RunScriptFunction(context, f), 1);
}

TEST_F(ScriptCompilerTest, ErrorsOfIncludedTextsNameTheirLine) {
    compiler.readInclude = [](std::string_view) {
        return "int t[2];\nint f() { int i; i = 5;\nreturn t[i]; }";
    };
    Run("int a;\n#include \"b.txt\"");
    EXPECT_EQ(context.scriptErrorLine, 2);
    EXPECT_THAT(context.scriptErrorMessage, HasSubstr("In file \"b.txt\" line 3."));

    // Players go on, and tell it in their log.
    ClearScriptError(context);
    state.badIndexIsError = false;
    log.clear();
    program->secondaryFile = "level.ovq";
    RunScriptFunction(context, *FunctionAt(*program, FindScriptFunction(*program, "f")));
    EXPECT_THAT(log, ElementsAre("f[2]: Indices are overpassing array boundary. In file \"b.txt\" "
                                 "line 3. SECONDARY FILE [level.ovq]"));
}

TEST_F(ScriptCompilerTest, ErrorsOfAReplacedFunctionNameTheLineOfTheScript) {
    Run("int t[2];\nint f() { return 0; }");
    ASSERT_TRUE(RecompileScriptFunction(
        compiler, *program, "f", "int f() {\nt[0] = 4; t[1] = t[0] * 2;\nt[t[1]] = 1; }", 2));
    const ScriptFunction& f = *FunctionAt(*program, FindScriptFunction(*program, "f"));
    RunScriptFunction(context, f);
    EXPECT_EQ(context.scriptErrorLine, 4);

    // A player marks the instruction, which lies beyond the end of the old code.
    ClearScriptError(context);
    state.badIndexIsError = false;
    log.clear();
    RunScriptFunction(context, f);
    RunScriptFunction(context, f);
    EXPECT_EQ(f.isErrorLogged.size(), f.code.size());
    EXPECT_THAT(log, ElementsAre("f[4]: Indices are overpassing array boundary."));
}
