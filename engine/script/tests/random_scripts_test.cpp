// Programs that nobody wrote: they compile or not, run or stop, but never do harm.

#include "engine/script/tests/program_contents.h"
#include "engine/script/tests/script_fixture.h"
#include "platform/basics/random.h"

namespace {

constexpr std::string_view sample = R"(#define SIZE 6
struct Item { char name[8]; vector pos; int count, list[3]; float speed; }
struct Item items[4];
int total, list[SIZE][2];
float speed = 1.5, curve[4] = {1, 2.5, 3, 4};
string title = "title";
char buffer[16];
vector up = {0, 1, 0};
matrix turn;
pixel spot;
int add(int a, float b) { return a + b; }
void fill(struct Item item, char *text, int n) {
    char own[4];
    own[n % 4] = 'a';
    strcpy(item.name, text);
    item.list[n] += n;
    text[1] = 'x';
    if (n > 0) fill(items[n], text, n - 1);
}
int f() {
    int i, k, found[3] = {1, 2, 3};
    float x;
    char *text;
    vector v, w;
    text = malloc(20);
    for (i = 0; i < SIZE; i++) {
        list[i][1] = i * 2;
        if (i == 3 && speed > 1 || total) continue_ = 0;
        switch (i) {
            case 1: total += list[i][1]; break;
            case 2: x = sin(i) * cosp(speed) / (i - 2);
        }
    }
    while (k < 20) { k++; if (k == 15) break; found[k % 3] -= k; }
    v = up * 2 + items[1].pos - v ^ up;
    turn.Rotation(x, 0.5, k);
    w = v * turn;
    fill(items[2], "abc", 2);
    sprintf(buffer, "%d %s %.2f %v", add(k, x), title, w | v, v);
    sscanf("12 7.5", "%d %f", items[k % 4].list[1], curve[2]);
    spot.Init(1, 2);
    spot = spot * speed;
    curve[i % 4] *= abs(spot.x - TIME_DT) + strlen(text) + nbWO();
    free(text);
    return total + found[0] << 2;
}
int continue_;)";

std::vector<std::string_view> Words(std::string_view text) {
    std::vector<std::string_view> words;
    for (size_t i = 0; i < text.size();) {
        size_t end = i + 1;
        const auto isLetter = [&](size_t at) {
            return at < text.size() && std::isalnum(text[at]) != 0;
        };
        while (isLetter(i) && isLetter(end)) {
            end++;
        }
        words.push_back(text.substr(i, end - i));
        i = end;
    }
    return words;
}

} // namespace

class RandomScriptTest : public ScriptFixture {
protected:
    int Random(size_t count) { return NextRandom(random) % static_cast<int>(count); }

    // An expression whose operands are written as literals and, in the other text, as variables of
    // all sorts that hold the same values.
    void AddExpression(int depth, std::string& literals, std::string& variables) {
        if (depth == 0 || Random(5) == 0) {
            const int operand = Random(12);
            static constexpr const char* values[] = {
                "0",    "1",    "7", "-3",  "100000.0",     "0.5",
                "2.25", "-1.5", "3", "0.1", "2000000000.0", "2"};
            static constexpr const char* names[] = {"i0",  "g1",   "t[2]", "i3",  "i4",  "x5",
                                                    "gx6", "u[7]", "s.a",  "s.b", "i10", "s.c[1]"};
            literals += operand == 3 || operand == 7 ? "(" + std::string(values[operand]) + ")"
                                                     : values[operand];
            variables += names[operand];
            return;
        }
        static constexpr const char* operators[] = {"+", "-",  "*",  "/", "%",  "+",  "-",
                                                    "*", "<<", ">>", "<", "==", "&&", "||"};
        static constexpr const char* functions[] = {"(",     "(",    "-(",   "abs(",
                                                    "sqrt(", "sin(", "cosp("};
        const std::string function = functions[Random(std::size(functions))];
        const std::string sign = operators[Random(std::size(operators))];
        literals += function;
        variables += function;
        AddExpression(depth - 1, literals, variables);
        literals += sign;
        variables += sign;
        AddExpression(depth - 1, literals, variables);
        literals += ')';
        variables += ')';
    }

    RandomGenerator random;
};

// Whether operands are known when compiling or not makes no difference, but that whole numbers
// wrap: so the large ones have a point.
TEST_F(RandomScriptTest, FoldedExpressionsGiveTheSame) {
    constexpr int count = 60;
    for (int round = 0; round < 20; round++) {
        std::string known =
            "struct S { int a, c[2]; float b; } struct S s; float r[200]; int n[200];\n"
            "int g1 = 1, t[3] = {0, 0, 7}; float gx6 = 2.25, u[8] = {0, 0, 0, 0, 0, 0, 0, -1.5};\n"
            "int f() { int i0, i3, i4, i10; float x5; i0 = 0; i3 = -3; i4 = 100000; i10 = "
            "2000000000;"
            "x5 = 0.5; s.a = 3; s.b = 0.1; s.c[1] = 2;\n";
        for (int i = 0; i < count; i++) {
            std::string literals, variables;
            AddExpression(3, literals, variables);
            const std::string a = "[" + std::to_string(i) + "]=",
                              b = "[" + std::to_string(i + 100) + "]=";
            known += "r" + a + literals + "; n" + a + literals + ";\nr" + b + variables + "; n" +
                     b + variables + ";\n";
        }
        Run(known + "}");
        ASSERT_NE(program, nullptr);
        EXPECT_FALSE(context.failed) << context.scriptErrorMessage;
        const auto* data = reinterpret_cast<const char*>(program->data.cells.data());
        for (const char* name : {"r", "n"}) {
            const auto* values = reinterpret_cast<const uint32_t*>(
                data + program->globals[FindGlobalVariableIndex(*program, name)].place);
            for (int i = 0; i < count; i++) {
                // A NaN's sign bit says nothing.
                const bool isNaN = (values[i] & 0x7FFFFFFF) > 0x7F800000 &&
                                   (values[i + 100] & 0x7FFFFFFF) > 0x7F800000;
                EXPECT_TRUE(values[i] == values[i + 100] || isNaN) << name << i << known;
            }
        }
    }
}

TEST_F(RandomScriptTest, DamagedSourcesDoNoHarm) {
    const std::vector<std::string_view> words = Words(sample);
    int compiled = 0;
    Run(std::string(sample));
    for (int round = 0; round < 3000; round++) {
        std::vector<std::string_view> damaged = words;
        for (int change = 1 + Random(3); change > 0; change--) {
            const size_t at = static_cast<size_t>(Random(damaged.size()));
            if (Random(4) == 0) {
                damaged.erase(damaged.begin() + static_cast<ptrdiff_t>(at));
            } else {
                damaged[at] = words[static_cast<size_t>(Random(words.size()))];
            }
        }
        std::string text;
        for (const std::string_view word : damaged) {
            text += word;
        }
        // Both ways to run leave the same behind.
        state.badIndexIsError = Random(2) == 0;
        std::string contents[2];
        bool wasStopped = false;
        for (const bool native : {false, true}) {
            compiler.nativeCode = native;
            program = Compile(text);
            const int f = program == nullptr ? -1 : FindScriptFunction(*program, "f");
            if (f < 0) {
                break;
            }
            compiled++;
            context.failed = false;
            context.scriptErrorMessage.clear();
            context.roundsLeft = 300000;
            RunScriptFunction(context, *FunctionAt(*program, f));
            contents[native] = context.scriptErrorMessage + ContentsOf(*program);
            wasStopped = wasStopped || context.scriptErrorMessage == "Stopped.";
        }
        EXPECT_TRUE(wasStopped || contents[0] == contents[1]) << text;
    }
    EXPECT_GT(compiled, 100);
    program.reset();
    EXPECT_EQ(state.heap.BytesInUse(), 0);
}
