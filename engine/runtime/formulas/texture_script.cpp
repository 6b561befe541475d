#include "engine/runtime/formulas/texture_script.h"

#include <array>

#include "engine/script/call.h"

namespace {

constexpr int64_t mostRounds = 1000000; // of the loops for one point

// What stands around the text has no line of its own, so errors name the lines of the text.
std::string WholeText(const std::string& text) {
    return "int col; int alpha; int height; float x,y,z; float u,v; "
           "void OPEN() {} void CLOSE() {} "
           "void LOOP() { alpha=255; col=Color(); height=Bump(); } " +
           text + "\n";
}

} // namespace

struct TextureScript::Program {
    ScriptState state;
    AuxiliaryProgram compiled;
    std::unique_ptr<ScriptContext> context;
    std::array<float*, 5> inputs = {}; // x, y, z, u and v
    int32_t *colour = nullptr, *alpha = nullptr, *height = nullptr;
};

TextureScript::TextureScript(const std::string& text) : program(std::make_unique<Program>()) {
    program->state.log = [](std::string_view) {};
    program->compiled = CompileAuxiliaryProgram(FormulaLanguage(), program->state, WholeText(text));
    if (program->compiled.program == nullptr) {
        return;
    }
    ScriptProgram& compiled = *program->compiled.program;
    constexpr std::array names = {"x", "y", "z", "u", "v"};
    for (size_t i = 0; i < names.size(); i++) {
        program->inputs[i] = FindGlobalVariable(compiled, names[i])->Floats().data();
    }
    program->colour = FindGlobalVariable(compiled, "col")->Ints().data();
    program->alpha = FindGlobalVariable(compiled, "alpha")->Ints().data();
    program->height = FindGlobalVariable(compiled, "height")->Ints().data();
    program->context = std::make_unique<ScriptContext>(program->state, nullptr);
}

TextureScript::~TextureScript() = default;

const std::vector<std::string>& TextureScript::Errors() const {
    return program->compiled.errors;
}

bool TextureScript::Evaluate(const FormulaSubjects& subjects, const Vec3& point, Vec2 map,
                             TexturePoint& result) {
    if (program->context == nullptr || program->context->failed) {
        return false;
    }
    FormulaSubjects seen = subjects;
    seen.alpha = program->alpha;
    const UseFormulaSubjects use(seen);
    const std::array values = {point.x, point.y, point.z, map.x, map.y};
    for (size_t i = 0; i < values.size(); i++) {
        *program->inputs[i] = values[i];
    }
    program->context->roundsLeft = mostRounds;
    RunScriptFunction(*program->context, *program->compiled.program->LOOP);
    const auto colour = static_cast<uint32_t>(*program->colour);
    result = {static_cast<uint8_t>(colour >> 16), static_cast<uint8_t>(colour >> 8),
              static_cast<uint8_t>(colour), static_cast<uint8_t>(*program->alpha),
              static_cast<uint8_t>(*program->height)};
    return !program->context->failed;
}
