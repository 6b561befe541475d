#include "engine/script/call.h"

#include "engine/script/tests/script_fixture.h"

using testing::ElementsAre;

namespace {

std::vector<std::string> seen;

// int matrixTransform(matrix m,float rx,float ry,float rz,float tx,float ty,float tz)
int32_t MoveMatrix(ScriptCall& call) {
    Mat4 m = call.Matrix(0);
    Mat4Translate(m, call.Float(4), call.Float(5), call.Float(6));
    call.SetMatrix(0, m);
    return 0;
}

// int getWorldXYZ(int n,vector v)
int32_t GetPosition(ScriptCall& call) {
    if (call.Int(0) > 9) {
        return call.Fail("Number of -World Objects- is overpassed.", 0);
    }
    call.SetVector(1, call.Vector(1) + Vec3{1, 2, 3});
    return 1;
}

// float getZoomCamera()
float GetZoom(ScriptCall&) {
    return 2.75f;
}

// int getNameOVQ(char *s)
int32_t GetName(ScriptCall& call) {
    return call.SetText(0, "a long name") ? 1 : 0;
}

// int memoryZero(char *dest,int nb): changes the caller's variable of that name
int32_t ChangeVariable(ScriptCall& call) {
    const std::optional<ScriptValue> value = call.FindScriptVariable(call.Text(0));
    if (!value) {
        return -1;
    }
    for (int32_t& number : value->Ints()) {
        number += call.Int(1);
    }
    for (float& number : value->Floats()) {
        number += 0.5f;
    }
    return value->count;
}

// int executeFunction(...)
int32_t NoteAndExecute(ScriptCall& call) {
    for (int i = 1; i < call.count; i++) {
        seen.push_back(std::to_string(static_cast<int>(call.Kind(i))));
    }
    return ExecuteFunction(call);
}

constexpr ScriptHandler handlers[] = {
    {"matrixTransform", MoveMatrix}, {"getWorldXYZ", GetPosition},
    {"getZoomCamera", GetZoom},      {"getNameOVQ", GetName},
    {"memoryZero", ChangeVariable},  {"executeFunction", NoteAndExecute},
    {"getWorldMaxY", GetZoom, 4},
};

} // namespace

class ScriptCallTest : public ScriptFixture {
protected:
    ScriptCallTest() {
        BindScriptHandlers(state.api, handlers);
        seen.clear();
    }
};

TEST_F(ScriptCallTest, HandlersReadAndWriteWhatTheyAreGiven) {
    EXPECT_EQ(Run("int f() { vector v = {1, 1, 1}; getWorldXYZ(3, v); return v.x * 100 + v.y * 10 "
                  "+ v.z; }"),
              234);
    EXPECT_EQ(Run("int f() { matrix m; m.Id(); matrixTransform(m, 0, 0, 0, 1, 2, 3);"
                  "return m.a41 * 100 + m.a42 * 10 + m.a43; }"),
              123);
    EXPECT_EQ(Run("int f() { return getZoomCamera() * 4; }"), 11);
    EXPECT_EQ(Run("int f() { int i; i = getZoomCamera(); return i; }"), 2);
    EXPECT_EQ(Run("char s[5]; int f() { getNameOVQ(s); return strlen(s); }"), 4);
    EXPECT_EQ(Run("int f() { return getNameOVQ(\"text\"); }"), 0);
    // Two functions of one name are told apart by their arguments.
    EXPECT_EQ(Run("int f() { return getWorldMaxY(1, 2, 3, 0.5); }"), 2);
    EXPECT_FALSE(context.failed);
}

TEST_F(ScriptCallTest, FindsVariablesOfTheCallerByName) {
    EXPECT_EQ(Run("int g = 3; int f() { int a, t[3]; float b; a = 1; memoryZero(\"a\", 4); "
                  "memoryZero(\"g\", 5);"
                  "memoryZero(\"b\", 0); memoryZero(\"t\", 2); return a * 1000 + g * 100 + b * 20 "
                  "+ t[2]; }"),
              5812);
    EXPECT_EQ(Run("int f() { return g(7); } int g(int p) { memoryZero(\"p\", 2); return p; }"), 9);
    EXPECT_EQ(Run("int f() { return memoryZero(\"none\", 2); }"), -1);
    // Also those that a loop works with.
    EXPECT_EQ(Run("int f() { int i, a; for (i = 0; i < 6; i++) { a += i; memoryZero(\"a\", 10);"
                  "memoryZero(\"i\", 1); } return a * 10 + i; }"),
              365);
    // And those whose sign seemed to be known.
    EXPECT_EQ(Run("int f() { int i, a, n; for (i = 0; i < 2; i++) { n += a % 4; a = 1;"
                  "memoryZero(\"a\", -8); n += a % 4; } return n; }"),
              -9);
}

TEST_F(ScriptCallTest, HandlersRunScriptFunctions) {
    EXPECT_EQ(Run("int g(int a, float b, vector v, char *s) { v.x = 4; s[0] = 'b'; return a * 100 "
                  "+ b * 10; }"
                  "int f() { vector v; char s[3]; int r; s[0] = 'a'; r = executeFunction(\"g\", "
                  "3.9, 2.5, v, s);"
                  "return r * 1000 + v.x * 100 + s[0]; }"),
              325498);
    EXPECT_THAT(seen, ElementsAre("2", "2", "7", "3"));
    // What is missing is zero, and can be written.
    EXPECT_EQ(
        Run("int g(int a, matrix m, char *s) { m.a44 = 5; s[0] = 'b'; return m.a44 + strlen(s); }"
            "int f() { return executeFunction(\"g\"); }"),
        6);
    // But after a call it is as the function left it, unless it has gone.
    EXPECT_EQ(Run("int g(int a, float b, vector v, char *s) { a = a + 1; if (a > 90) return 0;"
                  "return a * 1000 + b * 100 + v.x * 10 + strlen(s); }"
                  "int f() { vector v; char s[8] = \"abc\"; int r; v.x = 4; g(3, 2.5, v, s);"
                  "v.x = 5; r = executeFunction(\"g\"); s[1] = 0; return r + "
                  "executeFunction(\"g\", 8); }"),
              5303 + 9301);
    EXPECT_EQ(Run("int g(int a, char *s, vector v) { return strlen(s) * 10 + v.x; }"
                  "void deep(int n) { vector v; char s[8] = \"abc\"; v.x = 1;"
                  "if (n) deep(n - 1); else g(n, s, v); }"
                  "int f() { deep(3); return executeFunction(\"g\", 1); }"),
              0);
    // Handlers calling scripts calling handlers end before the stack does.
    Run("int f() { return executeFunction(\"f\"); }");
    EXPECT_EQ(context.scriptErrorMessage, "Too many functions call each other.");
}

TEST_F(ScriptCallTest, PixelsWorkOnTheTextureThatTheyLoaded) {
    state.pixelOperation = [](int32_t texture, std::span<const int32_t, 7> values,
                              PixelRequest request) {
        seen.push_back(std::to_string(static_cast<int>(request)) + " of " +
                       std::to_string(texture) + ": " + std::to_string(values[0]) + " " +
                       std::to_string(values[6]));
        return 40;
    };
    EXPECT_EQ(Run("pixel p; void g(pixel q) { q.Load(4); q.Set(5); } int f() { p.Load(3);"
                  "p.Poke(1, 2, 3, 4, 5, 6, 7.9); g(p); p.Blt(); return p.Peek(8) + 2; }"),
              42);
    EXPECT_THAT(seen, ElementsAre("2 of 3: 1 7", "3 of 4: 5 0", "4 of 3: 0 0", "1 of 3: 8 0"));
    // Places in pictures are whole numbers.
    Run("pixel p; int f() { int x; x = 7; p.Load((x / 4) * 4); p.Poke((x / 4) * 4); }");
    EXPECT_EQ(seen.back(), "2 of 4: 4 0");
    // A call of itself begins with the caller's texture.
    Run("void g(int n) { pixel p; if (n) { p.Load(4); g(0); } else p.Blt(); } int f() { g(1); }");
    EXPECT_EQ(seen.back(), "4 of 4: 0 0");
    // The number of the texture doesn't pass for the size of the pixel.
    EXPECT_EQ(Run("pixel p; float behind; void g(matrix m) { m.a12 = 5; } int f() { p.Load(999);"
                  "executeFunction(\"g\", p); return behind; }"),
              0);
}

TEST_F(ScriptCallTest, TheFirstErrorStaysAndStopsTheCaller) {
    program = Compile(
        "int a;\nvoid g() {\na = getWorldXYZ(50, v);\na = 7;\n}\nvector v;\n"
        "void f() {\ng();\na = 8;\n}");
    const ScriptFunction& f = *FunctionAt(*program, FindScriptFunction(*program, "f"));
    program->data.cells[0].i = 5;
    RunScriptFunction(context, f);
    EXPECT_EQ(program->data.cells[0].i, 0); // the failing statement ended
    EXPECT_EQ(context.scriptErrorMessage, "Number of -World Objects- is overpassed.");
    EXPECT_EQ(context.scriptErrorFunction, "f");
    EXPECT_EQ(context.scriptErrorLine, 3);
    EXPECT_THAT(log, ElementsAre("g[1]: Number of -World Objects- is overpassed.",
                                 "f[1]: Number of -World Objects- is overpassed."));
    RunScriptFunction(context, *program->LOOP);
    EXPECT_FALSE(context.failed);
}

TEST_F(ScriptCallTest, TheEnginePassesArguments) {
    float matrix[16] = {};
    const ScriptArgument arguments[] = {3, {matrix, 16}, "text"};
    EXPECT_EQ(Run("int f(int n, matrix m, char *s) { m.a21 = n; return strlen(s); }", arguments),
              4);
    EXPECT_EQ(matrix[1], 3);
    // One that is too small is not written.
    float small[3] = {};
    const ScriptArgument wrong[] = {3, {small, 3}, 2};
    EXPECT_EQ(Run("int f(int n, matrix m, char *s) { m.a21 = n; return strlen(s); }", wrong), 0);
    EXPECT_EQ(small[1], 0);
}

TEST_F(ScriptCallTest, PlayersGoOnAfterABadIndex) {
    state.badIndexIsError = false;
    EXPECT_EQ(Run("int t[3]; vector v[2]; int f() { int i, s; for (i = 0; i < 5; i++) { t[i] = 1; "
                  "s += t[i];"
                  "v[i].x = 5; s += v[i].x; } return s; }"),
              13);
    EXPECT_FALSE(context.failed);
    EXPECT_EQ(log.size(), 4u); // once for each place
}

TEST_F(ScriptCallTest, EndlessLoopsCanBeStopped) {
    context.roundsLeft = 1000000;
    for (const char* loop :
         {"while (1) ;", "for (i = 0; i < 5; i--) ;", "for (i = 0; i != 1; i += 2) ;"}) {
        context.failed = false;
        context.roundsLeft = 1000000;
        Run("int f() { int i; " + std::string(loop) + " return 1; }");
        EXPECT_EQ(context.scriptErrorMessage, "Stopped.") << loop;
    }
}
