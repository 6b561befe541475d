#include "engine/script/source_stream.h"

#include <algorithm>
#include <span>
#include <unordered_map>
#include <utility>

#include "engine/script/compiler.h"
#include "engine/script/structure_methods.h"
#include "platform/basics/utf8.h"

namespace {

constexpr size_t maximumTokens = 4'000'000; // definitions and includes can multiply a short text
constexpr size_t bytesPerToken = 16;        // long tokens, and files, count as several
constexpr size_t tokensPerInclude = 400;
constexpr int maximumIncludeDepth = 16;
constexpr int firstIncludedLine = 100'000'000; // no script is that long
constexpr int maximumDefineDepth = 64;

struct Definition {
    std::vector<ScriptToken> value;
    bool isClass = false;
    bool isOpen = false; // being put in place of its name right now
};

// The name of a definition that is more than one word, like K() or my-name.
struct LongName {
    std::vector<ScriptToken> tokens;
    std::string_view text;
};

struct Preprocessor {
    ScriptCompiler& compiler;
    ScriptSource& source;
    std::unordered_map<std::string_view, Definition> definitions = {};
    std::unordered_map<std::string_view, std::vector<LongName>> longNames = {}; // by first token
    size_t tokenCount = 0; // all that were ever made
    int nextIncludedLine = firstIncludedLine;
};

// Where the quote of a text is missing, if one is: then it ends where the next one begins.
struct OddText {
    int line = 0;
    size_t errors = 0; // that were there before
};

// Reads one text: the source, an included file or the value of a definition.
struct Scanner {
    Preprocessor& preprocessor;
    std::string_view text;
    size_t position = 0;
    int line = 1;
    bool keepLine = false; // the value of a definition stands on one
    int braces = 0;
    int parentheses = 0;
    int includeDepth = 0;
    bool isDefinition = false;
    bool startsLine = true;
    std::optional<OddText> oddText = {};
    std::vector<ScriptToken> tokens = {}; // before definitions are put in place

    char At(size_t offset = 0) const {
        return position + offset < text.size() ? text[position + offset] : '\0';
    }
};

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

// Letters of other alphabets count, too.
bool IsNameCharacter(char c) {
    return IsDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' ||
           static_cast<unsigned char>(c) >= 128;
}

bool IsBlank(char c) {
    return c == ' ' || c == '\t' || c == '\r' || c == '\n' || c == '\f' || c == '\v' || c == '\0';
}

// Steps over a character and counts its line end: \n, \r\n or a single \r.
void Step(Scanner& s) {
    const char c = s.text[s.position++];
    if (c == '\n' || (c == '\r' && s.At() != '\n')) {
        s.line += s.keepLine ? 0 : 1;
        s.startsLine = true;
    }
}

// False: there are too many.
bool CountTokens(Preprocessor& preprocessor, size_t count) {
    preprocessor.tokenCount += count;
    return preprocessor.tokenCount < maximumTokens;
}

void AddToken(Scanner& s, ScriptTokenKind kind, std::string_view text) {
    if (CountTokens(s.preprocessor, 1)) {
        s.tokens.push_back({kind, s.startsLine, s.line, text});
    }
    s.startsLine = false;
}

std::string_view KeepText(Preprocessor& preprocessor, std::string text) {
    preprocessor.source.texts.push_back(std::move(text));
    return preprocessor.source.texts.back();
}

void ReportAt(Preprocessor& preprocessor, int line, std::string_view message,
              std::string_view text = {}) {
    preprocessor.compiler.compileLine = line;
    ReportCompileError(preprocessor.compiler, message, text);
}

// Behind the quote that ends a text, and not before one that begins it.
bool IsBehindText(const Scanner& s) {
    const size_t next = s.text.find_first_not_of(" \t\r\n", s.position);
    return next != s.text.npos &&
           std::string_view(",;)]}+=!<>&|\"$/#").find(s.text[next]) != std::string_view::npos;
}

// A text may go on over line ends only inside parentheses.
void ScanText(Scanner& s) {
    const char quote = s.At();
    const size_t start = s.position;
    const int line = s.line;
    const bool startsLine = s.startsLine;
    const OddText here = {line, s.preprocessor.compiler.scriptCompileErrors.size()};
    Step(s);
    while (s.position < s.text.size() && s.At() != quote) {
        if (s.At() == '\n' && s.parentheses == 0) {
            break;
        }
        if (s.At() == '\\' && s.position + 1 < s.text.size() && s.At(1) != '\n') {
            Step(s);
        }
        Step(s);
    }
    if (s.At() != quote) {
        const OddText odd = s.oddText.value_or(here);
        s.preprocessor.compiler.scriptCompileErrors.resize(odd.errors);
        s.preprocessor.source.isBroken = true;
        ReportAt(s.preprocessor, odd.line, "quote missing ???");
        return;
    }
    s.position++;
    if (s.line != line && !s.oddText && !IsBehindText(s)) {
        s.oddText = here;
    }
    const int endLine = std::exchange(s.line, line);
    s.startsLine = startsLine;
    AddToken(s, ScriptTokenKind::Text, s.text.substr(start, s.position - start));
    s.line = endLine;
}

void ScanCharacter(Scanner& s) {
    char c = s.At(1);
    size_t length = 3;
    if (c == '\\' && s.At(3) == '\'') {
        constexpr std::string_view escapes("0\0n\nt\tr\r", 8); // it holds a zero byte
        const size_t found = escapes.find(s.At(2));
        c = found % 2 == 0 ? escapes[found + 1] : s.At(2);
        length = 4;
    }
    if (s.At(length - 1) != '\'') {
        ReportAt(s.preprocessor, s.line, "apostrophe missing ???");
        s.position++;
        return;
    }
    s.position += length;
    AddToken(s, ScriptTokenKind::Number,
             KeepText(s.preprocessor, std::to_string(static_cast<unsigned char>(c))));
}

// ship.fire(1) with ship defined as 3 calls fire in the script of scene 3, and shipf.fire(1) asks
// for a float: they become secondarySceneExecuteMethod(3,"fire",1) and its float twin.
struct MethodCall {
    Definition* scene = nullptr; // null: there is none here
    bool isFloat = false;
};

MethodCall FindMethodCall(Preprocessor& preprocessor, std::span<const ScriptToken> tokens) {
    if (tokens.size() < 4 || tokens[1].text != "." || tokens[2].kind != ScriptTokenKind::Name ||
        tokens[3].text != "(") {
        return {};
    }
    auto found = preprocessor.definitions.find(tokens[0].text);
    const bool isFloat = found == preprocessor.definitions.end() && tokens[0].text.ends_with('f');
    if (isFloat) {
        found = preprocessor.definitions.find(tokens[0].text.substr(0, tokens[0].text.size() - 1));
    }
    // A #define may also be another name for a structure.
    if (found == preprocessor.definitions.end() || found->second.isOpen ||
        (!found->second.isClass && IsStructureMethod(tokens[2].text))) {
        return {};
    }
    return {&found->second, isFloat};
}

// The long name that the tokens begin with, written as it was defined: without other blanks.
const LongName* FindLongName(const Preprocessor& preprocessor,
                             std::span<const ScriptToken> tokens) {
    const auto isHere = [&](const LongName& name) {
        const size_t count = name.tokens.size();
        for (size_t i = 0; i < count; i++) {
            if (i >= tokens.size() || tokens[i].text != name.tokens[i].text ||
                (i > 0 &&
                 tokens[i].text.data() != tokens[i - 1].text.data() + tokens[i - 1].text.size())) {
                return false;
            }
        }
        return true;
    };
    if (preprocessor.longNames.empty()) {
        return nullptr;
    }
    const auto names = preprocessor.longNames.find(tokens[0].text);
    if (names == preprocessor.longNames.end()) {
        return nullptr;
    }
    const auto found = std::ranges::find_if(names->second, isHere);
    return found == names->second.end() ? nullptr : &*found;
}

void Expand(Preprocessor& preprocessor, std::span<const ScriptToken> tokens,
            std::vector<ScriptToken>& result, int depth);

void ExpandDefinition(Preprocessor& preprocessor, Definition& definition, const ScriptToken& name,
                      std::vector<ScriptToken>& result, int depth) {
    const size_t first = result.size();
    definition.isOpen = true;
    Expand(preprocessor, definition.value, result, depth + 1);
    definition.isOpen = false;
    for (size_t i = first; i < result.size(); i++) {
        result[i].line = name.line;
        result[i].startsLine = i == first && name.startsLine;
    }
}

// Adds the tokens to the result, with definitions in the place of their names.
void Expand(Preprocessor& preprocessor, std::span<const ScriptToken> tokens,
            std::vector<ScriptToken>& result, int depth) {
    const auto add = [&](ScriptTokenKind kind, std::string_view text, int line) {
        result.push_back({kind, false, line, text});
    };
    for (size_t i = 0; i < tokens.size(); i++) {
        const ScriptToken& token = tokens[i];
        if (depth > 0 && !CountTokens(preprocessor, 1 + token.text.size() / bytesPerToken)) {
            return;
        }
        if (const LongName* name = FindLongName(preprocessor, tokens.subspan(i));
            name != nullptr && depth <= maximumDefineDepth) {
            if (Definition& definition = preprocessor.definitions[name->text]; !definition.isOpen) {
                i += name->tokens.size() - 1;
                ExpandDefinition(preprocessor, definition, token, result, depth);
                continue;
            }
        }
        if (token.kind != ScriptTokenKind::Name || preprocessor.definitions.empty() ||
            depth > maximumDefineDepth) {
            result.push_back(token);
            continue;
        }
        if (const MethodCall call = FindMethodCall(preprocessor, tokens.subspan(i)); call.scene) {
            add(ScriptTokenKind::Name,
                call.isFloat ? "secondarySceneExecuteMethodFloat" : "secondarySceneExecuteMethod",
                token.line);
            result.back().startsLine = token.startsLine;
            add(ScriptTokenKind::Symbol, "(", token.line);
            ExpandDefinition(preprocessor, *call.scene, token, result, depth);
            add(ScriptTokenKind::Symbol, ",", token.line);
            const std::string method = '"' + std::string(tokens[i + 2].text) + '"';
            if (!CountTokens(preprocessor, method.size() / bytesPerToken)) {
                return;
            }
            add(ScriptTokenKind::Text, KeepText(preprocessor, method), token.line);
            if (i + 4 < tokens.size() && tokens[i + 4].text != ")") {
                add(ScriptTokenKind::Symbol, ",", token.line);
            }
            i += 3;
            continue;
        }
        const auto found = preprocessor.definitions.find(token.text);
        if (found == preprocessor.definitions.end() || found->second.isOpen) {
            result.push_back(token);
        } else {
            ExpandDefinition(preprocessor, found->second, token, result, depth);
        }
    }
}

// Moves the scanned tokens to the source.
void FlushTokens(Scanner& s) {
    std::vector<ScriptToken>& result = s.preprocessor.source.tokens;
    if (s.preprocessor.definitions.empty() && result.empty()) {
        result.swap(s.tokens); // as for most scripts
    } else {
        Expand(s.preprocessor, s.tokens, result, 0);
    }
    s.tokens.clear();
}

void ScanAll(Scanner& s);

void IncludeFile(Scanner& s, std::string_view line) {
    const size_t start = std::min(line.find_first_of("\"$"), line.size());
    const size_t end = std::min(line.find_first_of("\"$", start + 1), line.size());
    const std::string_view name =
        start == line.size() ? "" : line.substr(start + 1, end - start - 1);
    const auto& readInclude = s.preprocessor.compiler.readInclude;
    std::optional<std::string> text;
    if (s.includeDepth < maximumIncludeDepth && readInclude &&
        CountTokens(s.preprocessor, tokensPerInclude)) {
        text = readInclude(name);
    }
    if (!text || !CountTokens(s.preprocessor, text->size() / bytesPerToken)) {
        ReportAt(s.preprocessor, s.line, "Error include file", name);
        return;
    }
    Scanner included = {s.preprocessor, KeepText(s.preprocessor, std::move(*text))};
    included.line = s.preprocessor.nextIncludedLine;
    s.preprocessor.compiler.includedTexts.push_back({std::string(name), included.line, s.line});
    const auto isLineEnd = [](char c) { return c == '\n' || c == '\r'; };
    s.preprocessor.nextIncludedLine +=
        static_cast<int>(std::ranges::count_if(included.text, isLineEnd)) + 1;
    included.braces = s.braces;
    included.includeDepth = s.includeDepth + 1;
    ScanAll(included);
    FlushTokens(included);
    s.braces = included.braces;
}

std::string_view TakeWord(std::string_view& text) {
    const size_t start = std::min(text.find_first_not_of(" \t"), text.size());
    const size_t end = std::min(text.find_first_of(" \t", start), text.size());
    const std::string_view word = text.substr(start, end - start);
    text.remove_prefix(end);
    return word;
}

void Define(Scanner& s, std::string_view line, bool isClass) {
    s.preprocessor.source.definitions +=
        (isClass ? "#class" : "#define") + std::string(line) + '\n';
    const bool hasBlank = line.starts_with(' ') || line.starts_with('\t');
    const std::string_view name = TakeWord(line);
    if (!hasBlank || name.empty() || line.empty()) {
        ReportAt(s.preprocessor, s.line, isClass ? "error in class define" : "error in define");
        return;
    }
    // Names in the value are replaced where it is used: they may be defined later.
    Scanner value = {s.preprocessor, line};
    value.line = s.line;
    value.keepLine = true;
    value.isDefinition = true;
    ScanAll(value);
    const bool isNew = s.preprocessor.definitions
                           .insert_or_assign(name, Definition{std::move(value.tokens), isClass})
                           .second;
    if (isNew && !std::ranges::all_of(name, IsNameCharacter) &&
        name.find_first_of("\"'$#") == std::string_view::npos) {
        Scanner words = {s.preprocessor, name};
        words.isDefinition = true;
        ScanAll(words);
        if (!words.tokens.empty()) {
            const std::string_view first = words.tokens[0].text;
            s.preprocessor.longNames[first].push_back({std::move(words.tokens), name});
        }
    }
}

// A # starts a comment, but outside of functions also the lines for us.
void ScanHash(Scanner& s) {
    const size_t start = s.position + 1;
    s.position = std::min(s.text.find_first_of("\r\n", start), s.text.size());
    if (s.braces != 1 || s.isDefinition) {
        return;
    }
    const std::string_view line = s.text.substr(start, s.position - start);
    FlushTokens(s); // what stands before the line keeps its names
    if (line.starts_with("include")) {
        IncludeFile(s, line.substr(7));
    } else if (line.starts_with("define")) {
        Define(s, line.substr(6), false);
    } else if (line.starts_with("class")) {
        Define(s, line.substr(5), true);
    }
}

void ScanSymbol(Scanner& s) {
    static constexpr std::string_view pairs[] = {"==", "<=", ">=", "!=", "&&", "||", "++",
                                                 "--", "+=", "-=", "*=", "/=", "<<", ">>"};
    const size_t start = s.position;
    const std::string_view two = s.text.substr(s.position, 2);
    s.position += std::find(std::begin(pairs), std::end(pairs), two) != std::end(pairs) ? 2 : 1;
    const char c = s.text[start];
    s.braces += c == '{' ? 1 : c == '}' ? -1 : 0;
    s.parentheses = std::max(0, s.parentheses + (c == '(' ? 1 : c == ')' ? -1 : 0));
    if (c == '{' || c == '}') {
        s.parentheses = 0;
    }
    AddToken(s, ScriptTokenKind::Symbol, s.text.substr(start, s.position - start));
}

void SkipBlockComment(Scanner& s) {
    const size_t end = s.text.find("*/", s.position + 2);
    if (end == std::string_view::npos) { // the rest of the script would be lost without a word
        ReportAt(s.preprocessor, s.line, "syntax error...", "/*");
    }
    const size_t stop = end == std::string_view::npos ? s.text.size() : end + 2;
    while (s.position < stop) {
        Step(s);
    }
}

void ScanAll(Scanner& s) {
    while (s.position < s.text.size()) {
        const char c = s.At();
        if (IsBlank(c)) {
            Step(s);
        } else if (c == utf8Mark[0] && s.text.substr(s.position).starts_with(utf8Mark)) {
            s.position += utf8Mark.size();
        } else if (c == '/' && s.At(1) == '/') {
            s.position = std::min(s.text.find_first_of("\r\n", s.position), s.text.size());
        } else if (c == '/' && s.At(1) == '*') {
            SkipBlockComment(s);
        } else if (c == '#') {
            ScanHash(s);
        } else if (c == '"' || c == '$') {
            ScanText(s);
        } else if (c == '\'') {
            ScanCharacter(s);
        } else if (IsNameCharacter(c) || (c == '.' && IsDigit(s.At(1)))) {
            const size_t start = s.position;
            const bool isNumber = IsDigit(c) || c == '.';
            while (IsNameCharacter(s.At()) || (isNumber && s.At() == '.')) {
                s.position++;
            }
            AddToken(s, isNumber ? ScriptTokenKind::Number : ScriptTokenKind::Name,
                     s.text.substr(start, s.position - start));
        } else {
            ScanSymbol(s);
        }
    }
}

} // namespace

void ScriptTextToStream(ScriptCompiler& compiler, ScriptSourceStream& stream, std::string_view text,
                        std::string_view definitions) {
    stream.source = std::make_shared<ScriptSource>();
    stream.position = 0;
    compiler.includedTexts.clear();
    Preprocessor preprocessor = {compiler, *stream.source};
    Scanner others = {preprocessor, KeepText(preprocessor, std::string(definitions))};
    others.braces = 1;
    ScanAll(others);
    Scanner scanner = {preprocessor, KeepText(preprocessor, std::string(text))};
    constexpr size_t shortTokenBytes =
        2; // few scripts have more tokens; what isn't used costs nothing
    scanner.tokens.reserve(std::min(text.size() / shortTokenBytes, maximumTokens) + 1);
    ScanAll(scanner);
    FlushTokens(scanner);
    if (preprocessor.tokenCount >= maximumTokens) {
        ReportAt(preprocessor, scanner.line, "the text is too long...");
    }
    stream.source->tokens.push_back({ScriptTokenKind::End, true, scanner.line, {}});
}

std::string WrapScriptText(std::string_view text) {
    return "{\n" + std::string(text) + "\n}\n";
}

std::string DecodeScriptText(std::string_view token) {
    std::string text;
    const std::string_view inside = token.substr(1, token.size() - 2);
    for (size_t i = 0; i < inside.size(); i++) {
        const char next = i + 1 < inside.size() ? inside[i + 1] : '\0';
        if (inside[i] != '\\' || std::string_view("nt\"'").find(next) == std::string_view::npos ||
            next == '\0') {
            text += inside[i];
            continue;
        }
        i++;
        if (next == 'n') {
            text += "\r\n";
        } else {
            text += next == 't' ? '\t' : next;
        }
    }
    return text;
}

std::string TextOfTokens(const ScriptSource& source, size_t first, size_t end) {
    std::string text;
    for (size_t i = first; i < std::min(end, source.tokens.size() - 1); i++) {
        const std::string_view token = source.tokens[i].text;
        if (!text.empty() && IsNameCharacter(text.back()) && IsNameCharacter(token.front())) {
            text += ' ';
        }
        text += token;
    }
    return text;
}
