// Scripts that were written to do harm: each ends in a message.

#include <thread>

#include "engine/script/parallel.h"
#include "engine/script/tests/script_fixture.h"

using testing::Contains;
using testing::HasSubstr;

namespace {

std::string Repeat(std::string_view text, int count) {
    std::string result;
    for (int i = 0; i < count; i++) {
        result += text;
    }
    return result;
}

} // namespace

class HostileScriptTest : public ScriptFixture {};

TEST_F(HostileScriptTest, SourcesAreRefused) {
    compiler.readInclude = [](std::string_view) { return Repeat("#include \"self\"\n", 10); };
    struct Case {
        std::string text;
        const char* error;
    };
    const Case cases[] = {
        {"matrix m[67108865];", "error defining array..."},
        {"vector v[200000000] = {1};", "error defining array..."},
        {Repeat("struct S { int a; }", 2000), "Maximum number of structures."},
        {"struct A { int " + Repeat("a", 1000) + "; } struct B { A a; }", "name is too long"},
        {"#include \"self\"", "Error include file"},
        {"#define A { #include \"self\"\nint a[0];", "error defining array..."},
        {Repeat("#define A { ", 100000) + "\nint a[0];", "error defining array..."},
        {"#define A \"" + Repeat("x", 1000000) + "\"\nstring s = " + Repeat("A ", 10000) + ";",
         "the text is too long..."},
        {"vector v; void f() { v" + Repeat(".a", 100000) + " = 1; }", "misused as structure"},
        {"int " + Repeat("a", 400000) + "; void f() { " + Repeat("b", 200000) + " = 1; }",
         "unknown operand"},
        {"pixel p; void f() { p.Poke(" + Repeat("1,", 40) + "1); }", "unknown use of function"},
        {"int a[2]; int f() { return " + Repeat("sscanf(\"0\", \"%d\", a[", 50) + "0" +
             Repeat("])", 50) + "; }",
         "the expression is too deep..."},
        {"void f() { " + Repeat("if (0) f(); else ", 5000) + "f(); }", "Maximum number of blocks"},
        {"void f(int a /*", "error defining function..."},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(Compile(c.text), nullptr) << c.error;
        EXPECT_THAT(compiler.scriptCompileErrors, Contains(HasSubstr(c.error)));
    }
}

TEST_F(HostileScriptTest, ProgramsStayInTheirMemory) {
    struct Case {
        std::string text;
        int result;
        const char* error = "";
    };
    const Case cases[] = {
        {"struct E {} struct E e; void g(struct E x) {}"
         "int f() { g(e); memset(e, 1, 5); return 1; }",
         1},
        {"pixel p; void g(pixel q) { q[0].x = 2; q[100000].x = 1; }"
         "int f() { p.Load(2000000000); g(p); return p.x; }",
         0, "Indices are overpassing array boundary."},
        {"pixel p[4]; void h(pixel r) { r[1].y = 7; } void g(pixel q) { q.Load(99); h(q[1]); }"
         "int f() { g(p[1]); return p[3].y; }",
         7},
        {"pixel p[4]; void h(pixel r) { r[3].x = 1; } void g(pixel q) { q.Load(99); h(q); }"
         "int f() { g(p[1]); return 1; }",
         0, "Indices are overpassing array boundary."},
        {"struct S { char n[4]; } struct S a[2]; int f() { a[0].n = \"x\"; return " +
             Repeat("strlen(a[", 49) + "0" + Repeat("].n)", 49) + "; }",
         1},
        {"int f() { int i; for (i = 0; i < 5; i -= 2147483648) break; return 1; }", 1},
        {"int f() { char s[99]; sprintf(s, \"" + Repeat("%d", 40) + "\", 7); return strlen(s); }",
         40},
        {"int f() { char s[1000000], t[9]; memset(s, 'a', 999999); sprintf(t, \"" +
             Repeat("%s", 14) + "\"" + Repeat(", s", 14) + "); return strlen(t); }",
         8},
        {"int f() { " + Repeat("if (0) return 1; else ", 1000) + "return 2; }", 2},
    };
    for (const bool native : {false, true}) {
        compiler.nativeCode = native;
        for (const Case& c : cases) {
            context.failed = false;
            context.scriptErrorMessage.clear();
            EXPECT_EQ(Run(c.text), c.result) << c.text;
            EXPECT_EQ(context.scriptErrorMessage, c.error);
        }
    }
    EXPECT_LT(context.scratch.size(), 3000000u); // nothing is formatted that has no room
}

// For the thread sanitizer: several threads take the slots that others give back.
TEST_F(HostileScriptTest, ParallelFunctionsStartEachOther) {
    EXPECT_EQ(Run("parallel q() {} parallel p() { q(); q(); }"
                  "int f() { int i; for (i = 0; i < 50; i++) { p(); q(); } return 1; }"),
              1);
    program.reset();
}

TEST_F(HostileScriptTest, EndlessParallelFunctionsAreStopped) {
    state.parallelGraceSeconds = 0.01;
    for (const bool native : {false, true}) {
        compiler.nativeCode = native;
        for (const std::string body : {"while (1) {}", "p();", "while (1) { p(); }", "g(99);"}) {
            Run("void g(int n) { if (n > 0) { g(n - 1); g(n - 1); } } parallel p() {" + body +
                "} int f() { p(); return 1; }");
            EndParallelFunctions(*program);
            EXPECT_FALSE(HasParallelFunctions(*program)) << body;
        }
    }
    EXPECT_THAT(log, Contains("p did not end and is stopped."));
    RunScriptFunction(context, *FunctionAt(*program, FindScriptFunction(*program, "f")));
    EXPECT_TRUE(HasParallelFunctions(*program));
    program.reset();
}

TEST_F(HostileScriptTest, ACallThatWaitsForAFreeThreadCanBeStopped) {
    state.parallelGraceSeconds = 0;
    program = Compile("parallel p() { while (1) {} } int f() { p(); p(); p(); p(); p(); }");
    const std::jthread stopper([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        context.stopRequested = true;
    });
    RunScriptFunction(context, *FunctionAt(*program, FindScriptFunction(*program, "f")));
    EXPECT_TRUE(context.failed);
    program.reset();
}

// More than the limit is given up, while another thread reads it.
TEST_F(HostileScriptTest, TextsAreFreedBesideParallelFunctions) {
    state.parallelGraceSeconds = 0;
    state.heap.maximumBytes = 100000;
    EXPECT_EQ(Run("string s; parallel p() { while (1) { strlen(s); } } int f() { int i; p();"
                  "for (i = 0; i < 200; i++) { s = malloc(10000); } return 1; }"),
              1);
    EndParallelFunctions(*program);
    EXPECT_LT(state.heap.BytesInUse(), 11000);
}
