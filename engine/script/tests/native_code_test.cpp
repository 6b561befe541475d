// Both ways to run give the same.

#include "engine/script/native_code.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>

#include "engine/script/frames.h"
#include "engine/script/parallel.h"
#include "engine/script/tests/program_contents.h"
#include "engine/script/tests/random_program.h"
#include "engine/script/tests/random_text_program.h"
#include "engine/script/tests/script_fixture.h"

class NativeCodeTest : public ScriptFixture {
protected:
    NativeCodeTest() {
        constexpr ScriptHandler handlers[] = {{"executeFunction", ExecuteFunction}};
        BindScriptHandlers(state.api, handlers);
    }

    // All that two runs of LOOP leave behind. Nothing when they took too long.
    std::string Outcome(const std::string& text, bool native) {
        compiler.nativeCode = native;
        log.clear();
        compiler.scriptCompileErrors.clear();
        program = CompileScript(compiler, state, WrapScriptText(text));
        if (program == nullptr) {
            return "doesn't compile";
        }
        EXPECT_EQ(program->LOOP->nativeCode != nullptr, native);
        if (native && !hasAvx) {
            std::vector<ScriptFunction*> functions = {program->LOOP.get()};
            for (const auto& function : program->functions) {
                functions.push_back(function.get());
            }
            EXPECT_TRUE(CompileNativeCodeFor(functions, false));
        }
        std::string outcome;
        context.roundsLeft = 1000000;
        for (int run = 0; run < 2; run++) {
            RunScriptFunction(context, *program->LOOP);
            if (context.failed) {
                outcome += context.scriptErrorMessage + context.scriptErrorFunction +
                           std::to_string(context.scriptErrorLine) + "\n";
            }
        }
        for (const std::string& line : log) {
            outcome += line + "\n";
        }
        return context.scriptErrorMessage == "Stopped." ? "" : outcome + ContentsOf(*program);
    }

    bool hasAvx = true;
};

TEST_F(NativeCodeTest, RandomProgramsGiveTheSame) {
    for (uint32_t seed = 1; seed <= 2000; seed++) {
        const std::string text = RandomProgram(seed * 7919).Make();
        state.badIndexIsError = seed % 8 == 0;
        hasAvx = seed % 4 != 0;
        const std::string checked = Outcome(text, false);
        ASSERT_NE(checked, "doesn't compile") << compiler.scriptCompileErrors[0] << text;
        const std::string native = Outcome(text, true);
        if (!checked.empty() && !native.empty()) {
            ASSERT_EQ(checked, native) << text;
        }
    }
}

// Machine code divides by known numbers in other ways.
TEST_F(NativeCodeTest, DividesByConstants) {
    const int32_t divisors[] = {1,         2,          3,          7,           8,        10, 100,
                                641,       65536,      -1,         -2,          -7,       -8, 65537,
                                715827883, 1073741824, 2147483647, -2147483647, INT32_MIN};
    const int32_t numbers[] = {0,    1,     -1,         7,           -7,       99,
                               -100, 65536, 2147483647, -2147483647, INT32_MIN};
    std::string text = "int r[38]; void f(int n) { int q;\n";
    for (size_t k = 0; k < std::size(divisors); k++) {
        const std::string divisor = std::to_string(divisors[k]), at = std::to_string(2 * k);
        // The start of a loop is computed in whole numbers.
        text += "for (q = n / (" + divisor + "); 0; q++) ; r[" + at + "] = q; r[" + at +
                " + 1] = n % (" + divisor + ");\n";
    }
    program = Compile(text + "}");
    ASSERT_NE(program, nullptr) << compiler.scriptCompileErrors[0];
    const ScriptFunction& f = *FunctionAt(*program, FindScriptFunction(*program, "f"));
    const auto* results = reinterpret_cast<const int32_t*>(program->data.cells.data());
    for (const int32_t number : numbers) {
        const ScriptArgument arguments[] = {number};
        RunScriptFunction(context, f, arguments);
        for (size_t k = 0; k < std::size(divisors); k++) {
            const int64_t quotient = int64_t{number} / divisors[k];
            EXPECT_EQ(results[2 * k], static_cast<int32_t>(quotient)) << number << divisors[k];
            EXPECT_EQ(results[2 * k + 1], int64_t{number} % divisors[k]) << number << divisors[k];
        }
    }
}

// Each of these leaves the array by a way that is easy to miss, so its index must be checked.
TEST_F(NativeCodeTest, KeepsTheIndexChecksThatCanFail) {
    for (const char* statements : {
             "for (i = 0; i < 9; i++) t[i] = 1;",
             "for (i = 0; i < 8; i--) t[i] = 1;",
             "for (i = 0; i < 8; i++) { sscanf(\"8\", \"%d\", i); t[i] = 1; }",
             "for (i = 0; i < 8; i++) { for (i = 0; i < 9; i++) ; t[i] = 1; }",
             "for (i = 1; i < 8; i += 2147483647) t[i] = 1;",
             "for (i = 7; i < 8; i++) ; for (k = 9; k < 8; k++) ; t[i + k - 8] = 1;",
             "for (i = 0; i < 2; i++) { t[k] = 1; k = 8; }",
             "for (i = 0; i < 8; i++) { k = 8; if (i == 3) break; k = 0; } t[k] = 1;",
             "k = 8; switch (one) { case 0: k = 0; case 1: t[k] = 1; }",
             // The 8 needs more rounds to get there than the compiler follows.
             "for (i = 0; i < 11; i++) { t[k] = 1; k = a; a = b; b = c; c = d; d = e; e = g;"
             "g = h; h = m; m = n; n = 8; }",
             "for (i = 0; i < 2; i++) { k = i + 2147483647; t[k % 7] = 1; }",
             "for (i = 0; i < 2; i++) t[(i << 31) >> 29] = 1;",
             "for (i = 0; i < 2; i++) t[((i * 65536) * 32768) / 1073741824] = 1;",
             "for (i = 0; i < 2; i++) t[7 / i] = 1;",
             "for (i = 0; i < 9; i++) t[i % -9] = 1;",
             "for (i = 0; i < 2; i++) t[(0 - i) % 8] = 1;",
             "t[s[0] / 31] = 1;",
         }) {
        const std::string text =
            std::string(
                "int t[8], one = 1; string s = \"\xff\"; void OPEN() {} void CLOSE() {}"
                "void LOOP() { int i, k, a, b, c, d, e, g, h, m, n;") +
            statements + "}";
        const std::string checked = Outcome(text, false);
        EXPECT_THAT(checked, testing::HasSubstr("array boundary")) << statements;
        EXPECT_EQ(Outcome(text, true), checked) << statements;
    }
}

// The sum is rounded twice, to a number and to a float. Rounding it once would give 1073741952.
TEST_F(NativeCodeTest, SumsInLoopsRoundLikeOthers) {
    for (const char* statement : {"x += a * b;", "x = a * b + x;", "x -= a * c;",
                                  "x = a * c - x; x = -x;", "x = a; x = x * b + 1073741952;"}) {
        const double result =
            Run(std::string("int f() { int i; float x = 1073741952, a = 1.00000012,"
                            "b = 63.9999924, c = -63.9999924; for (i = 0; i < 1; i++) {") +
                statement + "} return x; }");
        EXPECT_EQ(result, 1073742080) << statement;
    }
}

// Short texts are copied and compared by machine code. What they leave behind their ends counts
// too.
TEST_F(NativeCodeTest, CopiesAndComparesTexts) {
    const std::string letters = "abcdefghijklmnopqrstuvwxyzabcdefghijklmnopqrstuvwxyz";
    std::vector<std::string> sources = {"s", "t", "c", "d", "u"};
    for (const size_t length : {0, 1, 3, 4, 7, 8, 9, 14, 15, 16, 17, 18, 30, 31, 32, 33, 50}) {
        sources.push_back('"' + letters.substr(0, length) + '"');
        sources.push_back('"' + letters.substr(0, length) + "X\"");
    }
    std::string text =
        "struct List { int t[8]; } struct List m;\n"
        "string s = \"\", t = \"abc\", u; char c[16], d[24]; int n;\n"
        "void OPEN() {} void CLOSE() {}\nvoid LOOP() {\n"
        "int k; for (k = 0; k < 2; k++) { n += k;\n";
    for (const std::string& source : sources) {
        for (const char* target : {"s", "t", "c", "d", "u"}) {
            text += (target[0] == 'c' || target[0] == 'd'
                         ? "strcpy(" + std::string(target) + "," + source + ");"
                         : std::string(target) + "=" + source + ";");
            for (const char* other : {"s", "t", "c", "d", "u", "\"abcdefgh\""}) {
                text += "n = (n * 3 + strcmp(" + std::string(target) + "," + other + ")) % 10007;";
            }
            text += "\n";
        }
    }
    // A text written over numbers that a loop holds in registers.
    text +=
        "m.t[1] = n; strcpy(m.t, \"abcdefghijkl\"); n += m.t[1]; m.t[1] += k; c[15] = 'x'; d[7] = "
        "0; }\n}";
    const std::string checked = Outcome(text, false);
    ASSERT_NE(checked, "doesn't compile") << compiler.scriptCompileErrors[0];
    EXPECT_EQ(Outcome(text, true), checked);
}

// A structure as a text overlaps its members: texts, and numbers that a loop holds in registers.
TEST_F(NativeCodeTest, CopiesTextsOverOtherMembers) {
    const std::string text = R"(struct Note { int id; char words[60]; } struct Note a, b; int n;
void copy(char *to, char *from) { strcpy(to, from); }
void OPEN() {} void CLOSE() {}
void LOOP() {
    int k;
    for (k = 0; k < 3; k++) {
        n += a.id % 7 + a.id % 5 + a.id % 3;
        strcpy(a.id, "a text that is longer than two parts of it");
        n += a.id % 7 + a.id % 5 + a.id % 3;
        a.id += k;
    }
    copy(b, a);
    copy(a.words, a);
    copy(b, b.words);
})";
    const std::string checked = Outcome(text, false);
    ASSERT_NE(checked, "doesn't compile") << compiler.scriptCompileErrors[0];
    EXPECT_EQ(Outcome(text, true), checked);
}

TEST_F(NativeCodeTest, RandomTextProgramsGiveTheSame) {
    for (uint32_t seed = 1; seed <= 1500; seed++) {
        const std::string text = RandomTextProgram(seed * 7919).Make();
        state.badIndexIsError = seed % 8 == 0;
        const std::string checked = Outcome(text, false);
        ASSERT_NE(checked, "doesn't compile") << compiler.scriptCompileErrors[0] << text;
        ASSERT_EQ(checked, Outcome(text, true)) << text;
    }
    program.reset();
    state.heap.Collect();
    EXPECT_EQ(state.heap.BytesInUse(), 0);
}

// The engine's texts have neither a zero nor padding behind them.
TEST_F(NativeCodeTest, TextsMayEndWhereMemoryEnds) {
    const auto page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
    auto* memory = static_cast<char*>(
        mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    ASSERT_EQ(mprotect(memory + page, page, PROT_NONE), 0);
    std::fill_n(memory, page, 'a');
    compiler.nativeCode = true;
    program = Compile(
        "char c[64]; int f(char *t) { strcpy(c, t);"
        "return strlen(t) + 100 * strcmp(t, c) + 1000 * strcmp(t, \"aaa\"); }");
    const ScriptFunction& f = *FunctionAt(*program, FindScriptFunction(*program, "f"));
    for (size_t length = 0; length < 40; length++) {
        for (size_t gap = 0; gap < 20; gap++) {
            const ScriptArgument text[] = {std::string_view(memory + page - gap - length, length)};
            EXPECT_EQ(RunScriptFunction(context, f, text), length + (length == 3 ? 0 : 1000));
        }
    }
    munmap(memory, 2 * page);
}

// Calls use the same memory for their copies again.
TEST_F(NativeCodeTest, CopiesOfCallsAreTheirOwn) {
    struct Case {
        const char* text;
        int result;
    };
    constexpr Case cases[] = {
        // Nothing is left from the call before, and there is room behind a literal.
        {"int g(char *t) { int n; n = t[1] + t[200]; t[1] = 1; t[200] = 1; return n; }"
         "int f() { return g(\"ab\") + g(\"a\") + g(\"ab\"); }",
         2 * 'b'},
        {"int g(char *t, int n) { t[0] = n; if (n > 1) g(\"x\", n - 1); return t[0]; }"
         "int f() { return g(\"x\", 5); }",
         5},
        {"int g(char *t) { free(t); alloc(t, 900); t[899] = 7; return t[899]; }"
         "int f() { return g(\"x\") + g(\"y\"); }",
         14},
        // What a condition may leave as it was.
        {"int g(char *a, int n) { int c; c = strlen(a); if (n > 9) c = n; return c; }"
         "int f() { return g(\"abcd\", 5); }",
         4},
        {"int g(float x) { int a = 3, b = 4, c = 5, d = 6, e = 7; float y = tan(x);"
         "if (y > 99) { a = 1; b = 1; c = 1; d = 1; e = 1; }"
         "return a + b * 10 + c * 100 + d * 1000 + e * 10000; }"
         "int f() { return g(1.5) + g(1.5); }",
         2 * 76543},
        // Who gets nothing has an empty text of its own.
        {"int f(char *t) { if (t[0] == 0) t = \"none\"; return strlen(t); }", 4},
        // A call of itself begins with the caller's values and leaves them alone.
        {"int g(int n) { char c[8], d[600]; int t[2], inner; c[0]++; d[599]++; t[1]++;"
         "if (n > 0) inner = g(n - 1) + g(0); return inner + c[0] + d[599] + t[1]; }"
         "int f() { return g(2); }",
         3 * (1 + 2 + 3 + 3 + 2)},
    };
    for (const bool native : {false, true}) {
        compiler.nativeCode = native;
        for (const Case& c : cases) {
            EXPECT_EQ(Run(c.text), c.result) << c.text;
            EXPECT_EQ(context.ownedTextCount + context.privateDataCount, 0u);
        }
        const ScriptArgument empty[] = {""};
        EXPECT_EQ(Run("int f(char *t) { if (t[0] == 0) t = \"none\"; return strlen(t); }", empty),
                  4);
    }
    program.reset();
    state.heap.Collect();
    EXPECT_EQ(state.heap.BytesInUse(), 0);
}

// The statement of the caller goes on to its end.
TEST_F(NativeCodeTest, FailingCallsLeaveTheCallersCopiesAlone) {
    for (const bool native : {false, true}) {
        compiler.nativeCode = native;
        context.failed = false;
        context.frames[3].ownedTexts = 0; // as an earlier call may leave it
        state.log = [&](std::string_view line) {
            log.push_back(line[0] + std::to_string(context.ownedTextCount));
        };
        log.clear();
        Run("void h(int n) { int t[1]; t[n] = 1; n = 0; }"
            "void g(char *t) { h(1); t[0] = 0; } int f() { g(\"x\"); }");
        EXPECT_THAT(log, testing::ElementsAre("h1", "g1"));
    }
}

TEST_F(NativeCodeTest, EndlessCallsDontTakeAllMemory) {
    const std::string literal = '"' + std::string(3700, 'a') + '"';
    const std::string functions[] = {
        "void g(char *p) { int t[1000]; n++; g(p); }",
        "void g(char *p) { char s[1990], t[1990]; n++; g(p); }",
        "void g(char *p) { n++; p[0] = 0; g(" + literal + "); }",
    };
    for (const bool native : {false, true}) {
        compiler.nativeCode = native;
        for (const std::string& g : functions) {
            context.failed = false;
            context.copyBytes = maximumCopyBytes - 43000; // room for ten copies
            Run("int n; " + g + " int f() { g(" + literal + "); }");
            EXPECT_EQ(context.scriptErrorMessage, "Too many functions call each other.") << g;
            EXPECT_EQ(program->data.cells[0].i, &g == &functions[2] ? 10 : 11) << g;
            EXPECT_EQ(context.ownedTextCount + context.privateDataCount + context.copyBytes, 0u);
        }
    }
}

// What the heap gets back in the middle of a run counts against its limit until it is collected.
TEST_F(NativeCodeTest, CopiesLeaveTheHeapAlone) {
    program = Compile(
        "int g(int n) { char t[1000] = \"ab\"; if (n > 0) return g(n - 1); return strlen(t); }"
        "int f() { int i, n; for (i = 0; i < 500; i++) n += g(1); return n; }");
    const int64_t before = state.heap.BytesInUse();
    TextReader idle; // nothing is collected
    state.heap.AddReader(idle);
    const ScriptFunction& f = *FunctionAt(*program, FindScriptFunction(*program, "f"));
    EXPECT_EQ(RunScriptFunction(context, f), 1000);
    // As if another thread were in it.
    FunctionAt(*program, FindScriptFunction(*program, "g"))->data.inUse = true;
    EXPECT_EQ(RunScriptFunction(context, f), 1000);
    EXPECT_EQ(state.heap.BytesInUse(), before);
    state.heap.RemoveReader(idle);
}

// One thread replaces and frees a text that the other one has as its argument.
TEST_F(NativeCodeTest, ParallelFunctionsMayShareTexts) {
    compiler.nativeCode = true;
    EXPECT_EQ(Run(R"(string shared, other = "other";
int use(char *t, char *mine) {
    char own[40];
    strcpy(own, t);
    mine[0] = 'b';
    return strlen(own) > 39 || strlen(t) > 50 || strcmp(t, mine) == 0 || strcmp(mine, "bx") != 0;
}
parallel work() {
    int i;
    for (i = 0; i < 20000; i++) {
        shared = "short";
        shared = "a text that needs more than one piece, and a new";
        use(other, "ax");
        free(shared);
    }
}
int f() { int i, n; work(); for (i = 0; i < 200000; i++) n += use(shared, "ax"); return n; })"),
              0);
    WaitForParallelFunctions(*program);
}

// The loop holds what it writes to a global, but sees when another thread writes there.
TEST_F(NativeCodeTest, LoopsFollowGlobalsOfOtherThreads) {
    EXPECT_EQ(Run(R"(int turn; float half;
parallel work() { while (turn != 1) {} half = 2.5; turn = 2; }
int f() {
    int n;
    work();
    turn = 1;
    while (turn == 1) { n++; if (n == 2000000000) turn = 3; }
    while (half != 2.5) { n++; if (n == 2000000000) { half = 2.5; turn = 4; } }
    return turn;
})"),
              2);
    WaitForParallelFunctions(*program);
}

// Pages are written or executed, never both.
TEST_F(NativeCodeTest, MemoryIsNeverWritableAndExecutable) {
    program = Compile("int f() { return 1; }");
    std::ifstream maps("/proc/self/maps");
    bool foundCode = false;
    const auto address = reinterpret_cast<uintptr_t>(program->LOOP->nativeEntry);
    for (std::string line; std::getline(maps, line);) {
        uintptr_t start = 0, end = 0;
        char access[5] = {};
        ASSERT_EQ(std::sscanf(line.c_str(), "%lx-%lx %4s", &start, &end, access), 3);
        if (address >= start && address < end) {
            EXPECT_STREQ(access, "r-xp");
            foundCode = true;
        }
    }
    EXPECT_TRUE(foundCode);
}

TEST_F(NativeCodeTest, RunsCanBeEnded) {
    for (const bool native : {false, true}) {
        compiler.nativeCode = native;
        for (const char* text :
             {"int f() { while (1) {} }", "int f() { int i; for (i = 0; i < 9; i--) ; }",
              "int g(int n) { if (n > 0) { g(n - 1); g(n - 1); } }"
              "int f() { g(100); }"}) {
            program = Compile(text);
            context.failed = false;
            context.roundsLeft = 200000;
            RunScriptFunction(context, *FunctionAt(*program, FindScriptFunction(*program, "f")));
            EXPECT_EQ(context.scriptErrorMessage, "Stopped.") << text;
            context.scriptErrorMessage.clear();
        }
    }
}

TEST_F(NativeCodeTest, EndedRunsSayWhereTheyWere) {
    for (const bool native : {false, true}) {
        compiler.nativeCode = native;
        context.failed = false;
        context.roundsLeft = 200000;
        Run("int g() {} int f() {\n int i;\n g();\n while (1) i++;\n\n\n i = 0; }");
        EXPECT_EQ(context.scriptErrorLine, 4);
    }
}

// Two calls of itself in one statement: the first one that has no room ends them all.
TEST_F(NativeCodeTest, EndlessCallsEnd) {
    for (const bool native : {false, true}) {
        compiler.nativeCode = native;
        context.failed = false;
        context.scriptErrorMessage.clear();
        Run("int g(int n) { return g(n + 1) + g(n + 2); } int f() { return g(1); }");
        EXPECT_EQ(context.scriptErrorMessage, "Too many functions call each other.");
        context.failed = false;
        EXPECT_EQ(Run("int g(int n) { int t[2]; t[1] = n; if (n <= 0) return 0;"
                      "return g(n - 1) + t[1] - n + 1; } int f() { return g(9000); }"),
                  9000);
    }
}
