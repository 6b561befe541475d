// Copying, formatting, comparing and evaluating texts.

#include "engine/script/text_evaluation.h"
#include "engine/scriptapi/texts/text_arguments.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

// ---- Copying

int32_t Append(const ScriptCall& call, std::string_view text) {
    const TextBuffer target = GivenText(call, 0);
    target.WriteAt(std::ssize(target.Text()), text);
    return 0;
}

int32_t AppendCharacter(ScriptCall& call) {
    const char character = static_cast<char>(call.Int(1));
    return Append(call, {&character, 1});
}

int32_t SetText(ScriptCall& call) {
    if (call.HasText(1)) {
        call.SetText(0, call.Text(1));
    }
    return 0;
}

int32_t CopyFromOffset(ScriptCall& call) {
    const std::string_view source = call.Text(1);
    if (static_cast<size_t>(call.Int(2)) < source.size()) {
        call.SetText(0, source.substr(static_cast<size_t>(call.Int(2))));
    }
    return 0;
}

template <char first, char last, int shift>
int32_t ChangeCase(ScriptCall& call) {
    const int character = static_cast<signed char>(call.Int(0));
    return character >= first && character <= last ? character + shift : character;
}

template <TextFinder find>
int32_t Clean(ScriptCall& call) {
    const TextBuffer text = find(call, 0);
    if (!text.exists) {
        return call.Fail(unknownTextVariable);
    }
    text.Write(StripBlanks(text.Text()));
    return 0;
}

template <TextFinder find>
int32_t FindCharacter(ScriptCall& call) {
    constexpr int noSuchVariable = -666;
    const TextBuffer text = find(call, 0);
    const size_t position = text.Text().find(static_cast<char>(call.Int(1)));
    return !text.exists                         ? noSuchVariable
           : position == std::string_view::npos ? -1
                                                : static_cast<int>(position);
}

// ---- Numbers

using NumberFormat = std::string (*)(const ScriptCall&, int argument);

std::string WholeText(const ScriptCall& call, int argument) {
    return std::to_string(call.Int(argument));
}

template <int decimals>
std::string FixedText(const ScriptCall& call, int argument) {
    return FormatFixed(call.Float(argument), decimals);
}

template <NumberFormat format>
std::string InParentheses(const ScriptCall& call, int argument) {
    return "(" + format(call, argument) + ")";
}

template <NumberFormat format>
int32_t AppendNumber(ScriptCall& call) {
    return Append(call, format(call, 1));
}

template <NumberFormat format>
int32_t SetNumber(ScriptCall& call) {
    call.SetText(0, format(call, 1));
    return 0;
}

template <NumberFormat format>
int32_t PutNumber(ScriptCall& call) {
    const std::string text = format(call, 2);
    GivenText(call, 0).WriteAt(call.Int(1), text);
    return static_cast<int32_t>(call.Int(1) + std::ssize(text));
}

// ---- Comparing

int32_t Compare(ScriptCall& call) {
    const int order = call.Text(0).compare(call.Text(1));
    return (order > 0) - (order < 0);
}

int32_t CompareAtOffset(ScriptCall& call) {
    return GivenText(call, 0).TextAt(call.Int(1)).starts_with(call.Text(2));
}

// ---- Evaluating

// The script's string loses its blanks too.
std::string TakeExpression(const ScriptCall& call) {
    std::string expression = StripBlanks(call.Text(0));
    call.SetText(0, expression);
    return expression;
}

template <auto evaluate>
int32_t Evaluate(ScriptCall& call) {
    return evaluate(TakeExpression(call));
}

float EvaluateFloat(ScriptCall& call) {
    return EvaluateFloatText(TakeExpression(call), degreesToRadians);
}

constexpr ScriptHandler handlers[] = {
    {"stradd", AppendCharacter},
    {"strset", SetText},
    {"strCopyOffset", CopyFromOffset},
    {"upChar", ChangeCase<'a', 'z', 'A' - 'a'>},
    {"downChar", ChangeCase<'A', 'Z', 'a' - 'A'>},
    {"strClean", Clean<GivenText>},
    {"strCleanString", Clean<TextByName>},
    {"strChar", FindCharacter<GivenText>},
    {"strCharString", FindCharacter<TextByName>},
    {"sprintfd", AppendNumber<WholeText>},
    {"sprintff", AppendNumber<FixedText<3>>},
    {"sprintfs", +[](ScriptCall& call) { return Append(call, call.Text(1)); }},
    {"setStrInt", SetNumber<WholeText>},
    {"setStrEngInt", SetNumber<InParentheses<WholeText>>},
    {"setStrFloat", SetNumber<FixedText<5>>},
    {"setStrEngFloat", SetNumber<InParentheses<FixedText<5>>>},
    {"addStrInt", PutNumber<WholeText>},
    {"addStrEngInt", PutNumber<InParentheses<WholeText>>},
    {"strcompare", Compare},
    {"strcompareofs", CompareAtOffset},
    {"evalBoolString", Evaluate<EvaluateConditionText>},
    {"evalBoolStringBasic", Evaluate<EvaluateConditionTextBasic>},
    {"evalIntString", Evaluate<EvaluateIntText>},
    {"evalFloatString", EvaluateFloat},
};

} // namespace

void BindTextsTextFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Free);
}
