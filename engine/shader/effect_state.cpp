#include "engine/shader/effect_state.h"

#include <algorithm>

namespace {

struct ErrorMessage {
    EffectErrorKind kind;
    std::string_view text; // %d: the line, %s: the statement, then the name that is meant
};

constexpr ErrorMessage messages[] = {
    {EffectErrorKind::SemicolonInBraces, "Semi colon error in braces in line : %d : \"%s\""},
    {EffectErrorKind::Loop, "Loop rep/endrep error in line : %d : \"%s\""},
    {EffectErrorKind::Parameters, "Parameters error in line : %d : \"%s\" %s"},
    {EffectErrorKind::Condition, "Incorrect condition error in line : %d : %s"},
    {EffectErrorKind::RenderState, "Syntax error on '%s' render states in line : %d"},
    {EffectErrorKind::UndefinedFunction, "Undefined function in line : %d : \"%s\" unknown \"%s\""},
    {EffectErrorKind::UndefinedParameters,
     "Problem with parameters in line : %d : \"%s\" unknown \"%s\""},
    {EffectErrorKind::UndefinedVariable, "Variable undefined in line : %d : \"%s\" unknown \"%s\""},
    {EffectErrorKind::NothingAssigned, "Something undefined in line : %d : \"%s\" unknown \"%s\""},
    {EffectErrorKind::UnusedVariable,
     "Deprecated unused variable in line : %d : \"%s\" obsolete : \"%s\""},
    {EffectErrorKind::Syntax, "Syntax error in line : %d : \"%s\""},
    {EffectErrorKind::Modifiers, "Syntax error on modifiers in line : %d : \"%s\""},
};

// "Blend(...)" of "Blend(float a,float b)" and of "(Blend(a,b))".
std::string ShortFunctionSignature(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of('('), text.size()));
    const size_t parenthesis = text.find('(');
    return std::string(text.substr(0, parenthesis)) + (parenthesis == text.npos ? "" : "(...)");
}

bool IsUniform(const EffectConstant& constant, std::string_view name) {
    return constant.values.empty() && constant.name == name;
}

} // namespace

int ConstantRegisters(const EffectConstant& constant) {
    return (constant.kind == ConstantKind::Matrix ? 4 : 1) * std::max(constant.arrayLength, 1);
}

const EffectConstant* FindEffectDeclaration(const EffectCompilerState& state,
                                            std::string_view name) {
    const auto found = std::ranges::find_if(
        state.constants, [&](const EffectConstant& each) { return IsUniform(each, name); });
    return found == state.constants.end() ? nullptr : &*found;
}

std::string FormatEffectParseError(const EffectCompilerState& state) {
    if (!state.error) {
        return {};
    }
    const EffectError& error = *state.error;
    const auto message = std::ranges::find(messages, error.kind, &ErrorMessage::kind);
    const bool isShort = error.kind == EffectErrorKind::SemicolonInBraces ||
                         error.kind == EffectErrorKind::UnusedVariable;
    const bool isFunction = error.kind == EffectErrorKind::UndefinedFunction;
    const std::string names[] = {isShort ? ShortFunctionSignature(error.text) : error.text,
                                 isFunction ? ShortFunctionSignature(error.detail) : error.detail};
    std::string result;
    int next = 0;
    for (std::string_view text = message->text; !text.empty();) {
        if (text.starts_with("%d")) {
            result += std::to_string(error.line);
            text.remove_prefix(2);
        } else if (text.starts_with("%s")) {
            result += names[next++];
            text.remove_prefix(2);
        } else {
            result += text[0];
            text.remove_prefix(1);
        }
    }
    return result;
}
