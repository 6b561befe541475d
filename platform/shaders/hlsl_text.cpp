#include "platform/shaders/hlsl_text.h"

#include <strings.h>

#include <algorithm>
#include <map>
#include <set>

#include "platform/shaders/hlsl_tokens.h"

namespace {

// For each parameter that takes a single number the name of its type, otherwise nothing.
using NumberParameters = std::vector<std::string_view>;

// What is declared outside all functions. Places are indices of tokens.
struct Outline {
    std::set<std::string_view> structures;
    std::map<std::string_view, NumberParameters> functions;
    std::set<size_t> bodies; // the '{' of each function
    size_t entryBody = 0;    // and that of the entry point; 0: none
    bool entryReturnsNothing = false;
};

bool IsOneOf(std::string_view word, std::initializer_list<std::string_view> words) {
    return std::find(words.begin(), words.end(), word) != words.end();
}

bool IsNumber(std::string_view type) {
    return IsOneOf(type, {"float", "int", "uint", "bool", "half", "double"});
}

// "float", "int4" or "float4x4".
bool IsNumericType(std::string_view type) {
    const size_t nameLength = type.find_last_not_of("1234x") + 1;
    return IsNumber(type.substr(0, nameLength)) && type.size() - nameLength <= 3;
}

bool IsPositionSemantic(std::string_view word) {
    constexpr std::string_view name = "SV_POSITION";
    return word.size() == name.size() && strncasecmp(word.data(), name.data(), name.size()) == 0;
}

// Nothing: a parameter has no name.
std::optional<NumberParameters> ReadParameters(const std::vector<HlslToken>& tokens, size_t open) {
    NumberParameters parameters;
    const size_t close = tokens[open].partner;
    for (size_t k = open + 1; k < close; ++k) {
        bool isOutput = false;
        while (IsOneOf(tokens[k].text, {"in", "out", "inout", "const", "uniform"})) {
            isOutput = isOutput || tokens[k].text.ends_with("out");
            ++k;
        }
        if (!IsHlslWord(tokens[k].text) || !IsHlslWord(tokens[k + 1].text)) {
            return std::nullopt;
        }
        const bool isNumber = IsNumber(tokens[k].text) && !isOutput && tokens[k + 2].text != "[";
        parameters.push_back(isNumber ? tokens[k].text : std::string_view());
        while (k < close && tokens[k].text != ",") {
            ++k;
        }
    }
    return parameters;
}

// A declaration outside all functions, as token indices.
struct Declaration {
    size_t first = 0;
    size_t parameters = 0; // a function's '('; 0: none
    size_t body = 0;       // the '{', or the ';' when there is none
    size_t last = 0;       // the '}' or that ';'
};

// Nothing: the text ends within it.
std::optional<Declaration> ReadDeclaration(const std::vector<HlslToken>& tokens, size_t first) {
    Declaration declaration{first, 0, first, 0};
    size_t& k = declaration.body;
    std::string_view sign; // the last ':' or '='
    while (k < tokens.size() && tokens[k].text != ";" && (tokens[k].text != "{" || sign == "=")) {
        if (tokens[k].text == ":" || tokens[k].text == "=") {
            sign = tokens[k].text;
        } else if (tokens[k].text == "(" && sign.empty() && declaration.parameters == 0) {
            declaration.parameters = k;
        }
        k = std::max(k, tokens[k].partner) + 1;
    }
    if (k >= tokens.size()) {
        return std::nullopt;
    }
    declaration.last = std::max(k, tokens[k].partner);
    return declaration;
}

// False: glslang would crash on it.
bool AddFunction(const std::vector<HlslToken>& tokens, const Declaration& declaration,
                 std::string_view entryPoint, Outline& outline) {
    const size_t name = declaration.parameters - 1;
    const size_t next = tokens[declaration.parameters].partner + 1;
    const std::optional<NumberParameters> numbers = ReadParameters(tokens, declaration.parameters);
    if (declaration.parameters != declaration.first + 2 || !numbers ||
        (next != declaration.body && tokens[next].text != ":")) {
        return false;
    }
    const auto [function, isNew] = outline.functions.try_emplace(tokens[name].text, *numbers);
    if (!isNew && function->second != *numbers) {
        function->second.clear(); // one name for several functions: leave its calls alone
    }
    if (declaration.last > declaration.body) {
        outline.bodies.insert(declaration.body);
        if (tokens[name].text == entryPoint) {
            outline.entryBody = declaration.body;
            outline.entryReturnsNothing = tokens[declaration.first].text == "void";
        }
    }
    return true;
}

std::optional<HlslProblem> ReadOutline(const std::vector<HlslToken>& tokens,
                                       std::string_view entryPoint, Outline& outline) {
    // Of the language's own functions this one takes vectors and a number.
    outline.functions["refract"] = {"", "", "float"};

    size_t next = 0;
    while (next < tokens.size()) {
        const HlslToken& first = tokens[next];
        const std::optional<Declaration> declaration = ReadDeclaration(tokens, next);
        if (!declaration) {
            return HlslProblem{first.offset, "the declaration has no end"};
        }
        next = declaration->last + 1;

        if (declaration->parameters > 0) {
            if (!AddFunction(tokens, *declaration, entryPoint, outline)) {
                return HlslProblem{first.offset, "the function's head isn't understood"};
            }
        } else if (first.text == "struct") {
            outline.structures.insert(tokens[declaration->first + 1].text);
            if (next == tokens.size() || tokens[next].text != ";") {
                return HlslProblem{first.offset, "';' expected behind the structure"};
            }
        } else if (declaration->last == declaration->body && first.text != ";" &&
                   !IsOneOf(first.text, {"static", "const", "typedef"}) &&
                   !first.text.starts_with("Texture") && !first.text.starts_with("Sampler")) {
            return HlslProblem{first.offset,
                               "a global variable must be static or stand in a cbuffer"};
        }
    }
    return std::nullopt;
}

// Mistakes on which glslang crashes instead of reporting them.
std::optional<HlslProblem> FindFatalMistake(const std::vector<HlslToken>& tokens,
                                            std::string_view entryPoint) {
    for (size_t k = 0; k + 1 < tokens.size(); ++k) {
        if (tokens[k].text == entryPoint && tokens[k + 1].text != "(") {
            return HlslProblem{tokens[k].offset,
                               "'" + std::string(entryPoint) + "' : the entry point's name"};
        }
    }
    std::map<std::string_view, bool> matrices; // true: an array of them
    std::set<std::string_view> others;
    for (size_t k = 0; k + 2 < tokens.size(); ++k) {
        const std::string_view type = tokens[k].text;
        const std::string_view name = tokens[k + 1].text;
        if (!IsNumericType(type) || !IsHlslWord(name)) {
            continue;
        }
        if (type[type.size() - 2] == 'x') {
            matrices[name] = tokens[k + 2].text == "[";
        } else {
            others.insert(name);
        }
        if (type != "float4" && tokens[k + 2].text == ":" && k + 3 < tokens.size() &&
            IsPositionSemantic(tokens[k + 3].text)) {
            return HlslProblem{tokens[k].offset, "a position must be a float4"};
        }
    }
    for (size_t k = 0; k + 3 < tokens.size(); ++k) {
        const auto matrix = matrices.find(tokens[k].text);
        if (matrix == matrices.end() || others.contains(matrix->first)) {
            continue;
        }
        // matrix.x = 1
        const bool isElement = tokens[k + 1].text == "[";
        const size_t dot = isElement ? tokens[k + 1].partner + 1 : k + 1;
        if (isElement == matrix->second && dot + 1 < tokens.size() && tokens[dot].text == "." &&
            !tokens[dot + 1].text.starts_with('_')) {
            return HlslProblem{tokens[dot + 1].offset,
                               "invalid subscript '" + std::string(tokens[dot + 1].text) + "'"};
        }
    }
    return std::nullopt;
}

struct Edit {
    size_t offset = 0;
    size_t removed = 0; // letters from there on
    std::string text;
};

// Direct3D's registers start at 0, Vulkan's variables with anything.
void StartVariables(const std::vector<HlslToken>& tokens, const Outline& outline,
                    std::vector<Edit>& edits) {
    size_t functionEnd = 0;
    for (size_t k = 0; k + 2 < tokens.size(); ++k) {
        functionEnd = outline.bodies.contains(k) ? tokens[k].partner : functionEnd;
        const bool isVariable = k < functionEnd || (k > 0 && tokens[k - 1].text == "static");
        const std::string_view type = tokens[k].text;
        if (isVariable && tokens[k + 2].text == ";" && IsHlslWord(tokens[k + 1].text) &&
            (IsNumericType(type) || outline.structures.contains(type))) {
            edits.push_back({tokens[k + 2].offset, 0, " = (" + std::string(type) + ")0"});
        }
    }
}

// Discarded pixels run on to the entry point's end and are dropped there.
void DelayDiscard(const std::vector<HlslToken>& tokens, const Outline& outline,
                  std::vector<Edit>& edits) {
    const size_t entryEnd = tokens[outline.entryBody].partner;
    const std::string drop = "if (brackfenDiscarded) discard; ";
    bool discards = false;
    for (size_t k = 0; k + 1 < tokens.size(); ++k) {
        if (tokens[k].text == "discard" && tokens[k + 1].text == ";") {
            edits.push_back({tokens[k].offset, tokens[k].text.size(), "brackfenDiscarded = true"});
            discards = true;
        }
    }
    if (!discards) {
        return;
    }
    edits.push_back({tokens[0].offset, 0, "static bool brackfenDiscarded = false; "});
    for (size_t k = outline.entryBody; k < entryEnd; ++k) {
        if (tokens[k].text == "return") {
            edits.push_back({tokens[k].offset, 0, "{ " + drop});
            while (k < entryEnd && tokens[k].text != ";") {
                ++k;
            }
            edits.push_back({tokens[k].offset + 1, 0, " }"});
        }
    }
    if (outline.entryReturnsNothing) {
        edits.push_back({tokens[entryEnd].offset, 0, drop});
    }
}

void CutArguments(const std::vector<HlslToken>& tokens, const Outline& outline,
                  std::vector<Edit>& edits) {
    for (const size_t body : outline.bodies) {
        for (size_t k = body + 1; k < tokens[body].partner; ++k) {
            const auto function = outline.functions.find(tokens[k].text);
            if (function == outline.functions.end() || tokens[k + 1].text != "(") {
                continue;
            }
            size_t begin = k + 2;
            for (const std::string_view type : function->second) {
                size_t end = begin;
                while (tokens[end].text != "," && tokens[end].text != ")") {
                    end = std::max(end, tokens[end].partner) + 1;
                }
                if (!type.empty() && end > begin) {
                    edits.push_back({tokens[begin].offset, 0, std::string(type) + "("});
                    edits.push_back({tokens[end].offset, 0, ")"});
                }
                if (tokens[end].text == ")") {
                    break;
                }
                begin = end + 1;
            }
        }
    }
}

std::string ApplyEdits(std::string_view source, std::vector<Edit> edits) {
    std::stable_sort(edits.begin(), edits.end(),
                     [](const Edit& a, const Edit& b) { return a.offset < b.offset; });
    std::string text;
    size_t copied = 0;
    for (const Edit& edit : edits) {
        text += source.substr(copied, edit.offset - copied);
        text += edit.text;
        copied = edit.offset + edit.removed;
    }
    return text += source.substr(copied);
}

} // namespace

PreparedHlsl PrepareHlsl(const HlslSource& source) {
    std::vector<HlslToken> tokens = ReadHlslTokens(source.text);
    Outline outline;
    std::optional<HlslProblem> problem = PairHlslBrackets(tokens);
    if (!problem) {
        problem = ReadOutline(tokens, source.entryPoint, outline);
    }
    if (!problem) {
        problem = FindFatalMistake(tokens, source.entryPoint);
    }
    if (!problem && outline.entryBody == 0) {
        problem = {0, "'" + source.entryPoint + "' : no such function"};
    }
    if (problem) {
        return {{}, HlslMessage(source.text, *problem)};
    }

    std::vector<Edit> edits;
    StartVariables(tokens, outline, edits);
    CutArguments(tokens, outline, edits);
    if (source.stage == ShaderStage::Pixel) {
        DelayDiscard(tokens, outline, edits);
    }
    return {ApplyEdits(source.text, std::move(edits)), {}};
}
