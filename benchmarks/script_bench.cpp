// Script programs beside the same ones in Lua: what a game's LOOP does at every step.

#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include <cstdlib>
#include <memory>
#include <string>

#include "engine/script/call.h"
#include "engine/script/compiler.h"

namespace {

struct Program {
    const char* name;
    const char* script; // its LOOP does the work
    const char* lua;    // one call does the same
};

constexpr Program programs[] = {
    {"Numbers",
     R"(void OPEN() {} void CLOSE() {}
float result;
void LOOP() {
    int i, n;
    float x, y;
    n = 1000000;
    x = 0.5;
    y = 0;
    for (i = 0; i < n; i++) {
        x = x * 0.999 + 0.25;
        y = y + x * x;
    }
    result = y;
})",
     R"(local x, y = 0.5, 0
for i = 0, 999999 do
    x = x * 0.999 + 0.25
    y = y + x * x
end
return y)"},
    {"Integers",
     R"(void OPEN() {} void CLOSE() {}
int result;
void LOOP() {
    int i, s;
    s = 1;
    for (i = 0; i < 1000000; i++) { s = (s * 1103 + 12345) % 65537; }
    result = s;
})",
     R"(local s = 1
for i = 0, 999999 do s = (s * 1103 + 12345) % 65537 end
return s)"},
    {"Array",
     R"(int t[1000];
int sum;
void OPEN() {
    int i;
    for (i = 0; i < 1000; i++) { t[i] = i * 7; }
}
void CLOSE() {}
void LOOP() {
    int i, round, s;
    s = 0;
    for (round = 0; round < 1000; round++) {
        for (i = 0; i < 1000; i++) { s = s + t[i]; }
        t[round] = s % 1000;
    }
    sum = s;
})",
     R"(if not t then
    t = {}
    for i = 0, 999 do t[i] = i * 7 end
end
local t = t
local s = 0
for round = 0, 999 do
    for i = 0, 999 do s = s + t[i] end
    t[round] = s % 1000
end
return s)"},
    {"Digits",
     R"(int result;
void OPEN() {} void CLOSE() {}
void LOOP() {
    int i, n, s;
    for (i = 1; i < 100000; i++) {
        n = i;
        while (n > 0) { s += n % 10; n = n / 10; }
    }
    result = s;
})",
     R"(-- Only Lua 5.4 has an operator that divides whole numbers.
digits = digits or load([[
local s, floor = 0, math.floor
for i = 1, 99999 do
    local n = i
    while n > 0 do s = s + n % 10; n = ]] .. (jit and 'floor(n / 10)' or 'n // 10') .. [[ end
end
return s]])
return digits())"},
    {"Grid",
     R"(int map[64][64], next[64][64];
void OPEN() {
    int x, y;
    for (y = 0; y < 64; y++) for (x = 0; x < 64; x++) map[y][x] = (x * y) % 7;
}
void CLOSE() {}
void LOOP() {
    int x, y, round;
    for (round = 0; round < 50; round++) {
        for (y = 1; y < 63; y++) {
            for (x = 1; x < 63; x++) {
                next[y][x] = (map[y - 1][x] + map[y + 1][x] + map[y][x - 1] + map[y][x + 1]) / 4;
            }
        }
    }
})",
     R"(if not map then
    map, new = {}, {}
    for y = 1, 64 do
        map[y], new[y] = {}, {}
        for x = 1, 64 do map[y][x], new[y][x] = (x - 1) * (y - 1) % 7, 0 end
    end
end
local map, new = map, new
for round = 1, 50 do
    for y = 2, 63 do
        for x = 2, 63 do
            local sum = map[y - 1][x] + map[y + 1][x] + map[y][x - 1] + map[y][x + 1]
            new[y][x] = (sum - sum % 4) / 4
        end
    end
end)"},
    {"Waves",
     R"(float height[1000];
void OPEN() {} void CLOSE() {}
void LOOP() {
    int i, round;
    for (round = 0; round < 100; round++) {
        for (i = 0; i < 1000; i++) { height[i] = sin(i * 0.1) * cos(round * 0.2) + sqrt(i + round); }
    }
})",
     R"(height = height or {}
local height, sin, cos, sqrt = height, math.sin, math.cos, math.sqrt
for round = 0, 99 do
    for i = 0, 999 do height[i + 1] = sin(i * 0.1) * cos(round * 0.2) + sqrt(i + round) end
end)"},
    {"Particles",
     R"(float y[1000], speed[1000];
int count = 1000;
float dt = 0.016;
void OPEN() {} void CLOSE() {}
void fall() {
    int i;
    for (i = 0; i < count; i++) {
        speed[i] += 9.81 * dt;
        y[i] += speed[i] * dt;
        if (y[i] > 10) { y[i] = 10; speed[i] = -speed[i] * 0.9; }
    }
}
void LOOP() {
    int round;
    for (round = 0; round < 100; round++) { fall(); }
})",
     R"(if not y then
    y, speed, count, dt = {}, {}, 1000, 0.016
    for i = 1, count do y[i], speed[i] = 0.0, 0.0 end
    function fall()
        local y, speed, dt = y, speed, dt
        for i = 1, count do
            speed[i] = speed[i] + 9.81 * dt
            y[i] = y[i] + speed[i] * dt
            if y[i] > 10 then y[i] = 10.0; speed[i] = -speed[i] * 0.9 end
        end
    end
end
for round = 1, 100 do fall() end)"},
    {"Globals",
     R"(int i, count = 1000, score, life[1000];
float total;
void OPEN() {
    for (i = 0; i < count; i++) { life[i] = i % 10; }
}
void CLOSE() {}
void tally() {
    for (i = 0; i < count; i++) {
        if (life[i] > 0) { score++; total += 0.5; }
    }
}
void LOOP() {
    int round;
    score = 0;
    total = 0;
    for (round = 0; round < 100; round++) { tally(); }
})",
     R"(if not life then
    count, life = 1000, {}
    for i = 1, count do life[i] = (i - 1) % 10 end
    function tally()
        for i = 1, count do
            if life[i] > 0 then score = score + 1; total = total + 0.5 end
        end
    end
end
score, total = 0, 0.0
for round = 1, 100 do tally() end)"},
    {"Calls",
     R"(void OPEN() {} void CLOSE() {}
int result;
int fib(int n) {
    if (n < 2) return n;
    return fib(n - 1) + fib(n - 2);
}
void LOOP() { result = fib(27); })",
     R"(local function fib(n)
    if n < 2 then return n end
    return fib(n - 1) + fib(n - 2)
end
return fib(27))"},
    {"Formatting",
     R"(char text[200];
int length;
void OPEN() {} void CLOSE() {}
void LOOP() {
    int i;
    length = 0;
    for (i = 0; i < 100000; i++) {
        sprintf(text, "score %d of %s: %.2f", i, "player", i * 0.5);
        length = length + strlen(text);
    }
})",
     R"(local length = 0
for i = 0, 99999 do
    local text = string.format("score %d of %s: %.2f", i, "player", i * 0.5)
    length = length + #text
end
return length)"},
    {"Copying",
     R"(string state = "wait", before = "";
char shown[32];
void OPEN() {} void CLOSE() {}
void LOOP() {
    int i;
    for (i = 0; i < 1000000; i++) {
        before = state;
        state = "follow";
        strcpy(shown, state);
    }
})",
     R"(state, before, shown = "wait", "", ""
for i = 0, 999999 do
    before = state
    state = "follow"
    shown = state
end)"},
    {"Comparing",
     R"(string state = "follow the player", before = "follow the player";
int result;
void OPEN() {} void CLOSE() {}
void LOOP() {
    int i, n;
    n = 0;
    for (i = 0; i < 1000000; i++) {
        if (strcmp(state, "wait") == 0) n = n + 1;
        if (strcmp(state, "follow the player") == 0) n = n + 2;
        if (strcmp(state, before) != 0) n = n + 3;
    }
    result = n;
})",
     R"(state, before = "follow the player", "follow the player"
local n = 0
for i = 0, 999999 do
    if state == "wait" then n = n + 1 end
    if state == "follow the player" then n = n + 2 end
    if state ~= before then n = n + 3 end
end
return n)"},
    {"Passing",
     R"(string state = "follow";
int result;
void OPEN() {} void CLOSE() {}
int choose(char *order) {
    if (strcmp(order, "wait") == 0) return 1;
    if (strcmp(order, "follow") == 0) return 2;
    return strlen(order);
}
void LOOP() {
    int i, n;
    n = 0;
    for (i = 0; i < 1000000; i++) { n = n + choose(state) + choose("turn"); }
    result = n;
})",
     R"(state = "follow"
local function choose(order)
    if order == "wait" then return 1 end
    if order == "follow" then return 2 end
    return #order
end
local n = 0
for i = 0, 999999 do n = n + choose(state) + choose("turn") end
return n)"},
    {"LongTexts",
     R"(string state = "a line of what somebody says to the player, and it is long enough to be a real one", before;
int result;
void OPEN() {} void CLOSE() {}
void LOOP() {
    int i, n;
    n = 0;
    for (i = 0; i < 1000000; i++) {
        before = state;
        if (strcmp(state, before) == 0) n = n + 3;
        n = n + strlen(state);
    }
    result = n;
})",
     R"(state, before = "a line of what somebody says to the player, and it is long enough to be a real one", ""
local n = 0
for i = 0, 999999 do
    before = state
    if state == before then n = n + 3 end
    n = n + #state
end
return n)"},
    {"Members",
     R"(struct Unit { char state[12], before[12]; };
struct Unit units[20];
int result;
void OPEN() {} void CLOSE() {}
void LOOP() {
    int i, round;
    for (round = 0; round < 10000; round++) {
        for (i = 0; i < 20; i++) {
            strcpy(units[i].before, units[i].state);
            strcpy(units[i].state, "walk");
            if (strcmp(units[i].before, "run") == 0) result++;
        }
    }
})",
     R"(if not units then
    units = {}
    for i = 1, 20 do units[i] = {state = "", before = ""} end
end
local units, n = units, 0
for round = 1, 10000 do
    for i = 1, 20 do
        local u = units[i]
        u.before = u.state
        u.state = "walk"
        if u.before == "run" then n = n + 1 end
    end
end
return n)"},
    {"Defaults", // a literal for a parameter that the function may write
     R"(int result;
void OPEN() {} void CLOSE() {}
int width(char *label) {
    if (label[0] == 0) label = "none";
    return strlen(label);
}
void LOOP() {
    int i;
    for (i = 0; i < 200000; i++) { result += width("abc"); }
})",
     R"(local function width(label)
    if label == "" then label = "none" end
    return #label
end
local n = 0
for i = 1, 200000 do n = n + width("abc") end
return n)"},
    {"Descending", // each call has a text of its own
     R"(int result;
void OPEN() {} void CLOSE() {}
int walk(char *path, int depth) {
    char own[16];
    strcpy(own, path);
    if (depth == 0) return strlen(own);
    return walk(own, depth - 1) + 1;
}
void LOOP() {
    int i;
    for (i = 0; i < 10000; i++) { result += walk("abc", 9); }
})",
     R"(local function walk(path, depth)
    local own = path
    if depth == 0 then return #own end
    return walk(own, depth - 1) + 1
end
local n = 0
for i = 1, 10000 do n = n + walk("abc", 9) end
return n)"},
    {"Vectors",
     R"(vector p = {1, 2, 3};
vector v = {0.1, 0.2, 0.3};
matrix m;
float result;
void OPEN() {} void CLOSE() {}
void LOOP() {
    int i;
    vector a, b;
    m.Translation(1, 2, 3);
    for (i = 0; i < 100000; i++) {
        a = p + v * 0.5;
        b = a * m;
        p = b * 0.25 + (a ^ v);
    }
    result = p | v;
})",
     R"(local function vec(x, y, z) return {x = x, y = y, z = z} end
p = p or vec(1, 2, 3)
local v = vec(0.1, 0.2, 0.3)
local m = {1, 0, 0, 1, 0, 1, 0, 2, 0, 0, 1, 3}
local p = p
for i = 0, 99999 do
    local a = vec(p.x + v.x * 0.5, p.y + v.y * 0.5, p.z + v.z * 0.5)
    local b = vec(m[1] * a.x + m[2] * a.y + m[3] * a.z + m[4],
                  m[5] * a.x + m[6] * a.y + m[7] * a.z + m[8],
                  m[9] * a.x + m[10] * a.y + m[11] * a.z + m[12])
    p = vec(b.x * 0.25 + a.y * v.z - a.z * v.y, b.y * 0.25 + a.z * v.x - a.x * v.z,
            b.z * 0.25 + a.x * v.y - a.y * v.x)
end
return p.x * v.x + p.y * v.y + p.z * v.z)"},
    {"Objects",
     R"(struct Ball { vector pos, speed; int hits; };
struct Ball balls[100];
float step = 0.01;
void OPEN() {
    int i;
    for (i = 0; i < 100; i++) { balls[i].speed.Init(0, 0.5, i); }
}
void CLOSE() {}
void LOOP() {
    int i, round;
    for (round = 0; round < 1000; round++) {
        for (i = 0; i < 100; i++) {
            balls[i].pos += balls[i].speed * step;
            if (balls[i].pos.y > 10 || balls[i].pos.y < -10) {
                balls[i].speed = -balls[i].speed;
                balls[i].hits++;
            }
        }
    }
})",
     R"(if not balls then
    balls = {}
    for i = 1, 100 do balls[i] = {x = 0, y = 0, z = 0, sx = 0, sy = 0.5, sz = i - 1, hits = 0} end
end
local balls = balls
for round = 1, 1000 do
    for i = 1, 100 do
        local b = balls[i]
        b.x, b.y, b.z = b.x + b.sx * 0.01, b.y + b.sy * 0.01, b.z + b.sz * 0.01
        if b.y > 10 or b.y < -10 then
            b.sx, b.sy, b.sz = -b.sx, -b.sy, -b.sz
            b.hits = b.hits + 1
        end
    end
end)"},
    {"Engine",
     R"(void OPEN() {} void CLOSE() {}
int result;
void LOOP() {
    int i, s;
    s = 0;
    for (i = 0; i < 1000000; i++) { s = s + mouseButton(i); }
    result = s;
})",
     R"(local s = 0
for i = 0, 999999 do s = s + mouseButton(i) end
return s)"},
};

int32_t MouseButton(ScriptCall& call) {
    return call.Int(0) & 1;
}

// What a program needs to compile and run.
struct Engine {
    Engine() {
        InitScriptState(state);
        constexpr ScriptHandler handlers[] = {{"mouseButton", MouseButton}};
        BindScriptHandlers(state.api, handlers);
    }

    std::unique_ptr<ScriptProgram> Compile(std::string_view text) {
        ScriptCompiler compiler;
        compiler.api = &state.api;
        compiler.names = &state.names;
        return CompileScript(compiler, state, WrapScriptText(text));
    }

    ScriptState state;
};

void RunScript(benchmark::State& state, const Program& program) {
    Engine engine;
    const std::unique_ptr<ScriptProgram> compiled = engine.Compile(program.script);
    if (compiled == nullptr) {
        state.SkipWithError("the script doesn't compile");
        return;
    }
    ScriptContext context(engine.state, nullptr);
    RunScriptFunction(context, *compiled->OPEN);
    for (auto _ : state) {
        RunScriptFunction(context, *compiled->LOOP);
    }
}

// Both versions of Lua use the same names for their functions, so neither is linked.
struct Lua {
    using Function = int (*)(void* state);

    explicit Lua(const char* file) : library(dlopen(file, RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND)) {
        if (library == nullptr) {
            return;
        }
        state = Find<void* (*)()>("luaL_newstate")();
        Find<void (*)(void*)>("luaL_openlibs")(state);
        Find<void (*)(void*, Function, int)>("lua_pushcclosure")(state, MouseButton, 0);
        if (auto* setGlobal = Find<void (*)(void*, const char*)>("lua_setglobal")) {
            setGlobal(state, "mouseButton");
        } else {
            constexpr int globals = -10002;
            Find<void (*)(void*, int, const char*)>("lua_setfield")(state, globals, "mouseButton");
        }
        if (auto* toInteger = Find<long long (*)(void*, int, int*)>("lua_tointegerx")) {
            readInteger = toInteger;
        }
        pushInteger = Find<void (*)(void*, long long)>("lua_pushinteger");
    }

    ~Lua() {
        if (library != nullptr) {
            Find<void (*)(void*)>("lua_close")(state);
            dlclose(library);
        }
    }

    template <typename T>
    T Find(const char* name) const {
        return reinterpret_cast<T>(dlsym(library, name));
    }

    bool Load(const char* text) const {
        return Find<int (*)(void*, const char*)>("luaL_loadstring")(state, text) == 0;
    }

    // Runs the loaded chunk, which stays.
    bool Run() const {
        static_cast<void>(0);
        Find<void (*)(void*, int)>("lua_pushvalue")(state, -1);
        int result = 1;
        if (auto* call = Find<int (*)(void*, int, int, int, long, void*)>("lua_pcallk")) {
            result = call(state, 0, 0, 0, 0, nullptr);
        } else {
            result = Find<int (*)(void*, int, int, int)>("lua_pcall")(state, 0, 0, 0);
        }
        return result == 0;
    }

    static int MouseButton(void* state) {
        pushInteger(state, readInteger(state, 1, nullptr) & 1);
        return 1;
    }

    void* library;
    void* state = nullptr;
    static inline long long (*readInteger)(void*, int, int*) = nullptr;
    static inline void (*pushInteger)(void*, long long) = nullptr;
};

void RunLua(benchmark::State& state, const Program& program, const char* file) {
    const Lua lua(file);
    if (lua.library == nullptr) {
        state.SkipWithError("not installed");
        return;
    }
    if (!lua.Load(program.lua)) {
        state.SkipWithError("the text doesn't load");
        return;
    }
    for (auto _ : state) {
        if (!lua.Run()) {
            state.SkipWithError("the text fails");
            break;
        }
    }
}

const bool registered = [] {
    for (const Program& program : programs) {
        const std::string name = program.name;
        benchmark::RegisterBenchmark((name + "/Brackfen").c_str(), RunScript, program)
            ->Unit(benchmark::kMillisecond);
        benchmark::RegisterBenchmark((name + "/Lua 5.4").c_str(), RunLua, program, "liblua5.4.so.0")
            ->Unit(benchmark::kMillisecond);
        benchmark::RegisterBenchmark((name + "/LuaJIT").c_str(), RunLua, program,
                                     "libluajit-5.1.so.2")
            ->Unit(benchmark::kMillisecond);
    }
    return true;
}();

// ---- Compiling

std::string LongScript(int lines) {
    std::string text =
        "void OPEN() {}\nvoid CLOSE() {}\nvoid LOOP() {}\nint total;\nfloat speed;\nint "
        "list[100];\n";
    for (int i = 0; lines > 0; i++, lines -= 10) {
        const std::string n = std::to_string(i);
        text +=
            "int step" + n + "(int a, float b)\n{\n    int i, k;\n    k = a * 3 + " + n +
            ";\n    for (i = 0; i < k; i++)\n        list[i % 100] = i * 2 + total;\n" +
            "    if (k > 10 && b < speed) speed = speed + b * 0.5;\n    total += list[k % 100];\n" +
            "    return total + nbWO();\n}\n";
    }
    return text;
}

void CompileScripts(benchmark::State& state) {
    Engine engine;
    const std::string text = LongScript(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        if (engine.Compile(text) == nullptr) {
            state.SkipWithError("the script doesn't compile");
        }
    }
}
BENCHMARK(CompileScripts)
    ->Name("Compile/Brackfen")
    ->Arg(10)
    ->Arg(10000)
    ->Unit(benchmark::kMillisecond);

void MakeApi(benchmark::State& state) {
    for (auto _ : state) {
        benchmark::DoNotOptimize(MakeGameScriptApi());
    }
}
BENCHMARK(MakeApi)->Name("MakeTable/Brackfen")->Unit(benchmark::kMillisecond);

} // namespace
