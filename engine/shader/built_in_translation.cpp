// Functions of the language: fills in the texts of their table.

#include <algorithm>

#include "engine/shader/translation.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

struct BuiltInCall {
    const BuiltInFunction& function;
    std::string_view text; // of the function for the target
    const Expression& call;
    const Operand& destination;
    std::string variant;                 // letters that stand for @
    std::vector<Operand> arguments = {}; // empty ones: textures
    int width = 1;                       // of arguments that the text names without a selector
    std::map<char, Operand> temporaries = {};
};

// The argument that numbers a texture; -1: the function reads none.
int TextureArgument(const BuiltInFunction& function) {
    const size_t found = function.text.find("$s");
    return found == function.text.npos ? -1 : function.text[found + 2] - '0';
}

std::string TextureText(Translation& t, const BuiltInCall& call, std::string place) {
    const Expression& number = call.call.parts[TextureArgument(call.function)];
    const int index = ParseInt(number.name, -1);
    if (number.kind != ExpressionKind::Number || index < 0 || index >= renderStateTextures) {
        Fail(t, EffectErrorKind::Syntax);
        return {};
    }
    const RenderStateBlock& states = t.stage.pass.renderStates;
    const bool vertex = call.function.texture == TextureReading::VertexLevel0;
    const std::string& texture = (vertex ? states.vertexTextures : states.textures)[index];
    if (texture.empty()) {
        Fail(t, EffectErrorKind::Parameters,
             std::string("unknown : \"") + (vertex ? "TextureVS[" : "Texture[") +
                 std::to_string(index) + "]\"");
    }
    if (t.stage.state.target == EffectTarget::Glsl &&
        call.call.name.starts_with("samplesecondary")) {
        place = "float2(0.0f,1.0f) + float2(1.0f,-1.0f) * " + place;
    }
    // Loops run differently for neighbouring pixels, so that their mip level can't be told there.
    const bool firstLevel = call.function.texture != TextureReading::Pixel ||
                            !t.loopCounters.empty() || states.slots[slotMip0 + index] == statePoint;
    const std::string sampler = vertex ? "smpvs" : "smp";
    return texture + (firstLevel ? ".SampleLevel(" : ".Sample(") + sampler + ", " + place +
           (firstLevel ? ",0)" : ")");
}

// The operand that a placeholder stands for; its mark is what follows the '$' or '%'.
Operand PlaceholderOperand(Translation& t, BuiltInCall& call, char mark) {
    if (mark >= '0' && mark <= '9') {
        return call.arguments[mark - '0'];
    }
    if (mark == 'd') {
        return call.destination;
    }
    const auto [found, isNew] = call.temporaries.try_emplace(mark);
    if (isNew) {
        found->second = TakeTemporary(t);
    }
    return found->second;
}

// Takes ".xyz" or ".@" off the front of the text.
std::string TakeSelector(std::string_view& text, const std::string& variant) {
    if (!text.starts_with('.')) {
        return {};
    }
    if (text.starts_with(".@")) {
        text.remove_prefix(2);
        return variant;
    }
    const size_t end = std::min(text.find_first_not_of(componentLetters, 1), text.size());
    const std::string letters(text.substr(1, end - 1));
    text.remove_prefix(end);
    return letters;
}

std::string FillIn(Translation& t, BuiltInCall& call, std::string_view text) {
    std::string result;
    while (!text.empty()) {
        const size_t plain = std::min(text.find_first_of("$%"), text.size());
        result += text.substr(0, plain);
        text.remove_prefix(plain);
        if (text.empty()) {
            break;
        }
        if (text.starts_with("$s")) {
            const size_t end = text.find('}');
            result += TextureText(t, call, FillIn(t, call, text.substr(4, end - 4)));
            text.remove_prefix(end + 1);
            const std::string channel = TakeSelector(text, call.variant);
            result += channel.empty() ? "" : "." + channel;
            continue;
        }
        Operand operand;
        const char mark = text[1];
        if (mark == '[') {
            const size_t end = text.find(']');
            const std::string_view name = text.substr(2, end - 2);
            if (const std::optional<Operand> named = FindNamed(t, name)) {
                operand = *named;
            } else {
                Fail(t, EffectErrorKind::UndefinedVariable, name);
            }
            text.remove_prefix(end + 1);
        } else {
            operand = PlaceholderOperand(t, call, mark);
            text.remove_prefix(2);
        }
        const std::string selector = TakeSelector(text, call.variant);
        const bool isArgument = mark >= '0' && mark <= '9';
        const bool isTemporary = mark >= 't' && mark <= 'v';
        const bool isSized = selector.empty() && operand.form != OperandForm::Matrix &&
                             (isArgument || (isTemporary && call.function.width == 0));
        result += OperandText(isSized ? SizedOperand(operand, call.width)
                                      : SelectedBy(t, operand, selector));
    }
    return result;
}

// A line that begins with '*' is written for each component of the value.
void AddFilledLine(Translation& t, BuiltInCall& call, std::string_view line) {
    if (!line.starts_with('*')) {
        AddLine(t, FillIn(t, call, line));
        return;
    }
    for (int i = 0; i < call.width; i++) {
        std::string own(line.substr(1));
        std::ranges::replace(own, '#', componentLetters[i]);
        AddLine(t, FillIn(t, call, own));
    }
}

// Components of the arguments that the text names without a selector: those of the narrowest that
// has several.
int WidthOfArguments(const BuiltInCall& call) {
    int width = 1;
    const std::string_view text = call.text;
    for (size_t i = 0; i + 1 < text.size(); i++) {
        const char mark = text[i + 1];
        const bool isArgument = (text[i] == '$' || text[i] == '%') &&
                                (mark == 'd' || (mark >= '0' && mark <= '9')) &&
                                (text.substr(i + 2, 1) != "." || text.substr(i + 3, 1) == "#");
        if (!isArgument) {
            continue;
        }
        const Operand& argument = mark == 'd' ? call.destination : call.arguments[mark - '0'];
        int own = argument.form == OperandForm::Matrix ? 1 : OperandWidth(argument);
        if (text[i] == '%' && argument.selector.empty()) {
            own = std::min(own, 3);
        }
        width = width == 1 || own == 1 ? std::max(width, own) : std::min(width, own);
    }
    return width;
}

// Components that an argument is worked out with: what the destination takes, but all where the
// text selects some itself.
int ArgumentWidth(const BuiltInFunction& function, int argument, const Operand& destination) {
    const std::string mark = "$" + std::to_string(argument) + ".";
    const size_t found = function.text.find(mark);
    const bool isSelected =
        found != function.text.npos && function.text[found + mark.size()] != '#';
    return function.width == 0 && !isSelected ? OperandWidth(destination) : 4;
}

// What the shader compiler would refuse, or take for something else.
void CheckArguments(Translation& t, const BuiltInCall& call) {
    const std::vector<Operand>& arguments = call.arguments;
    // Only functions that end in a product with a matrix take one, as the last argument.
    const size_t matrix = call.text.starts_with("mul(") ? arguments.size() - 1 : arguments.size();
    for (size_t i = 0; i < arguments.size(); i++) {
        if ((arguments[i].form == OperandForm::Matrix) != (i == matrix)) {
            Fail(t, EffectErrorKind::Modifiers);
        }
    }
    // A place in a texture has two components.
    if (TextureArgument(call.function) == 0 && !arguments[1].selector.empty() &&
        arguments[1].selector.size() != 2) {
        Fail(t, EffectErrorKind::Modifiers);
    }
    // Functions without a value change the last argument.
    if (call.text.ends_with('\n') && !(IsPlain(call.call.parts.back()) &&
                                       CanBeChanged(t, call.call.parts.back(), arguments.back()))) {
        Fail(t, EffectErrorKind::Parameters);
    }
}

// Components that the value goes to, as BuiltInFunction::written tells.
std::string_view WrittenComponents(const BuiltInCall& call) {
    const std::string_view written = call.function.written;
    if (written != "0") {
        return written == "@" ? call.variant : written;
    }
    const std::string& selector = call.arguments[0].selector;
    const bool isSelected = selector.size() > 1 && IsWriteMask(selector);
    return isSelected && call.arguments[1].isLiteral ? std::string_view(selector) : "x";
}

void FailArguments(Translation& t, const BuiltInFunction& function, const Expression& call) {
    const size_t wanted = function.arguments;
    if (function.check == ArgumentCheck::Parameters) {
        Fail(t, EffectErrorKind::Parameters);
    } else if (call.parts.size() < wanted) {
        Fail(t, EffectErrorKind::Syntax);
    } else { // all that stands behind the last comma that counts
        const char* start = call.parts[std::max<size_t>(wanted, 1) - 1].text.data();
        const std::string_view last = call.parts.back().text;
        Fail(t, EffectErrorKind::UndefinedParameters,
             StripBlanks({start, static_cast<size_t>(last.data() + last.size() - start)}));
    }
}

std::string VariantOf(const Expression& call) {
    return call.name == "gatherRed"     ? "x"
           : call.name == "gatherGreen" ? "y"
           : call.name == "gatherBlue"  ? "z"
                                        : NormalSelector(call.variant);
}

} // namespace

Operand TranslateBuiltIn(Translation& t, const BuiltInFunction& function, const Expression& call,
                         const Operand& destination) {
    const bool isOfStage = function.texture == TextureReading::None ||
                           (function.texture == TextureReading::VertexLevel0) ==
                               (t.stage.source.stage == EffectStage::Vertex);
    if (!isOfStage) {
        Fail(t, EffectErrorKind::UndefinedFunction, call.text);
        return destination;
    }
    if (function.arguments != anyArguments &&
        call.parts.size() != static_cast<size_t>(function.arguments)) {
        FailArguments(t, function, call);
        return destination;
    }
    std::string_view text =
        t.stage.state.target == EffectTarget::Glsl && !function.openGlText.empty()
            ? function.openGlText
            : function.text;
    BuiltInCall filling{function, text, call, destination, VariantOf(call)};
    if (!call.variant.empty() && filling.variant.empty()) {
        Fail(t, EffectErrorKind::Modifiers);
        return destination;
    }
    const int texture = TextureArgument(function);
    for (int i = 0; i < function.arguments; i++) {
        filling.arguments.push_back(
            i == texture ? Operand()
                         : ValueOf(t, call.parts[i], ArgumentWidth(function, i, destination)));
    }
    CheckArguments(t, filling);
    const bool hasOwnWidth = function.width == 0 && !filling.variant.empty();
    filling.width =
        hasOwnWidth ? static_cast<int>(filling.variant.size()) : WidthOfArguments(filling);
    if (function.width == widthOfArguments && filling.width == 1) { // no direction
        Fail(t, EffectErrorKind::Modifiers);
    }
    if (function.width == 0 && filling.width > 1 && !hasOwnWidth) {
        filling.width = CommonWidth(filling.width, 1, destination);
    }
    t.stage.program.fsr = function.name == "fsrEASU"   ? FsrFunctions::Easu
                          : function.name == "fsrRCAS" ? FsrFunctions::Rcas
                                                       : t.stage.program.fsr;

    for (size_t end; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1)) {
        AddFilledLine(t, filling, text.substr(0, end));
    }
    if (text.empty()) {
        return destination;
    }
    const std::string value = FillIn(t, filling, text);
    return Write(t, destination, value, function.width <= 0 ? filling.width : function.width,
                 WrittenComponents(filling));
}
