// Both ways to run give the same.

#include "engine/script/native_code.h"

#include "engine/script/tests/program_contents.h"
#include "engine/script/tests/random_program.h"
#include "engine/script/tests/script_fixture.h"

class NativeCodeTest : public ScriptFixture {
protected:
    // All that a run of the function f leaves behind. Nothing when it took too long.
    std::string Outcome(const std::string& text, bool native) {
        compiler.nativeCode = native;
        log.clear();
        program = Compile(text);
        if (program == nullptr) {
            return "doesn't compile";
        }
        EXPECT_EQ(program->LOOP->nativeCode != nullptr, native);
        std::string outcome;
        context.roundsLeft = 1000000;
        const ScriptFunction& f = *FunctionAt(*program, FindScriptFunction(*program, "f"));
        for (int run = 0; run < 2; run++) {
            context.failed = false;
            context.scriptErrorMessage.clear();
            const float result = RunScriptFunctionFloat(context, f);
            outcome += std::isnan(result) ? "nan" : std::to_string(result);
            outcome += "\n";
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
};

TEST_F(NativeCodeTest, RandomProgramsGiveTheSame) {
    for (uint32_t seed = 1; seed <= 2000; seed++) {
        const std::string text = RandomProgram(seed * 7919).Make();
        state.badIndexIsError = seed % 8 == 0;
        const std::string checked = Outcome(text, false);
        ASSERT_NE(checked, "doesn't compile") << compiler.scriptCompileErrors[0] << text;
        const std::string native = Outcome(text, true);
        if (!checked.empty() && !native.empty()) {
            ASSERT_EQ(checked, native) << text;
        }
    }
}
