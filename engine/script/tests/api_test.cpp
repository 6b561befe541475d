#include "engine/script/api.h"

#include "engine/script/tests/script_fixture.h"

class ScriptApiTest : public ScriptFixture {};

TEST_F(ScriptApiTest, HoldsTheWholeTable) {
    const ScriptApi& api = state.api;
    ASSERT_EQ(api.names.size(), 199u);
    EXPECT_EQ(api.names[198].name, "ALTGR");
    ASSERT_EQ(api.functions.size(), 2879u);
    EXPECT_EQ(api.functions.front().name, "resetTIMEDT");
    EXPECT_EQ(api.functions.back().name, "AstarPopBank");
    size_t modes[4] = {}, variadic = 0, empty = 0, full = 0, floats = 0;
    for (const ScriptFunction& function : api.functions) {
        modes[static_cast<int>(function.callMode)]++;
        variadic += function.isVariadic;
        empty += !function.isVariadic && function.parameters.empty();
        full += function.parameters.size() == 16;
        EXPECT_NE(function.intHandler != nullptr, function.floatHandler != nullptr)
            << function.name;
    }
    for (const ScriptNameEntry& name : api.names) {
        floats += name.kind == ScriptKind::Float;
    }
    EXPECT_THAT(modes, testing::ElementsAre(0, 2606, 206, 67));
    EXPECT_EQ(variadic, 30u);
    EXPECT_EQ(empty, 391u);
    EXPECT_EQ(full, 3u);
    EXPECT_EQ(floats, 9u);
}

TEST_F(ScriptApiTest, NamedVariablesAreTheEnginesOwn) {
    NamedFloat(state.names, "TIME_DT") = 0.5f;
    int32_t glow = 7;
    BindScriptName(state.names, "GLOW", glow);
    EXPECT_EQ(
        Run("int f() { TEST_UP = TIME_DT * 4; FXYZ = 3; GLOW++; ON = 5; return NURB * 10 + ON; }"),
        35);
    EXPECT_EQ(NamedFloat(state.names, "TEST_UP"), 2);
    EXPECT_EQ(glow, 8);
    // The next game finds its constants as they were.
    RestoreScriptConstants(state.names);
    EXPECT_EQ(NamedInt(state.names, "ON"), 1);
    EXPECT_EQ(NamedFloat(state.names, "TEST_UP"), 2);
}

TEST_F(ScriptApiTest, FunctionsWithoutHandlerAreNamed) {
    Run("int f() { int a; a = setZoom(1); return 1; }");
    EXPECT_EQ(context.scriptErrorMessage, "setZoom is not available.");
    EXPECT_EQ(Run("int f() { return isWindows() * 10 + isLinux(); }"), 10);
}

// A second session binds the same row once more.
TEST_F(ScriptApiTest, HandlersDeclareNewFunctions) {
    static constexpr ScriptHandler handlers[] = {
        {"int plusSix(int n)", [](ScriptCall& call) { return call.Int(0) + 6; }, Gate::Free}};
    BindScriptHandlers(state.api, handlers);
    const size_t count = state.api.functions.size();
    BindScriptHandlers(state.api, handlers);
    EXPECT_EQ(state.api.functions.size(), count);
    EXPECT_EQ(Run("int f() { return plusSix(4); }"), 10);
}

TEST_F(ScriptApiTest, OtherLanguagesHaveTablesOfTheirOwn) {
    static constexpr ScriptNameEntry names[] = {{"R", ScriptKind::Float, 1.5, false}};
    static const ScriptApiEntry functions[] = {
        {"float sup(float f,float s)",
         [](ScriptCall& call) { return call.Float(0) > call.Float(1) ? 1.0f : 0.0f; }},
        {"int add(char *name,int type)", [](ScriptCall&) { return 2; }},
        {"int add(char *name,int type,int var)", [](ScriptCall&) { return 3; }}};
    ScriptApi api;
    AddScriptNames(api, names);
    AddScriptFunctions(api, functions);
    ScriptNames values;
    InitScriptNames(values, api);
    compiler.api = &api;
    compiler.names = &values;
    EXPECT_EQ(Run("int f() { return sup(R, 1) * 100 + add(\"a\", 1) * 10 + add(\"a\", 1, 2); }"),
              123);
    EXPECT_EQ(Compile("void f() { setZoom(1); }"), nullptr);
}
