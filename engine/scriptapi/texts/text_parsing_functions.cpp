// The words of a text, and what stands in its brackets.

#include "engine/scriptapi/texts/text_arguments.h"
#include "platform/basics/text_scan.h"
#include "platform/basics/word_edges.h"

namespace {

using Piece = std::optional<std::string_view>;
constexpr size_t nowhere = std::string_view::npos;

// No value: both are strings, and the function goes on. Else its result.
std::optional<int32_t> Refusal(const ScriptCall& call, const TextBuffer& a, const TextBuffer& b) {
    if (!a.exists || !b.exists) {
        return call.Fail(unknownTextVariable);
    }
    return a.isText && b.isText ? std::nullopt : std::optional(0);
}

// ---- Words

struct WordRules {
    bool atCommas = false; // and not at spaces; these functions also take an offset
    bool quotesGroup = true;
    bool parenthesesGroup = false;
};

// Empty at the text's end.
std::string_view TakeWord(std::string_view& text, WordRules rules) {
    const auto separates = [&](char c) {
        return rules.atCommas ? c == ',' || (c != ' ' && IsBlank(c)) : IsBlank(c);
    };
    while (!text.empty() && separates(text.front())) {
        text.remove_prefix(1);
    }
    size_t length = 0;
    bool isQuoted = false;
    for (int depth = 0; length < text.size() && (isQuoted || depth > 0 || !separates(text[length]));
         length++) {
        isQuoted ^= rules.quotesGroup && text[length] == '"';
        depth += rules.parenthesesGroup ? (text[length] == '(') - (text[length] == ')') : 0;
    }
    const std::string_view word = text.substr(0, length);
    text.remove_prefix(length);
    return word;
}

template <TextFinder find, WordRules rules>
int32_t Dissociate(ScriptCall& call) {
    const int arrayArgument = rules.atCommas ? 2 : 1;
    const TextBuffer source = find(call, 0), array = find(call, arrayArgument);
    if (const auto result = Refusal(call, source, array)) {
        return *result;
    }
    const std::string copy(source.TextAt(rules.atCommas ? call.Int(1) : 0));
    const int size = call.Int(arrayArgument + 1);
    const int room = size > 0 && array.bytes.writable ? array.ElementsWithin(INT32_MAX, size) : 0;
    std::string_view text = copy;
    int count = 0;
    for (std::string_view word; count < room && !(word = TakeWord(text, rules)).empty(); count++) {
        const int offset = count * size;
        std::fill_n(array.bytes.data + offset, std::min(size, array.bytes.size - offset), 0);
        array.WriteElement(count, size, word);
    }
    return count;
}

template <size_t (*findEdge)(std::string_view, size_t)>
int32_t FindWordEdge(ScriptCall& call) {
    const TextBuffer text = TextByName(call, 0);
    if (const auto result = Refusal(call, text, text)) {
        return *result;
    }
    const int position = call.Int(1);
    return position < 0
               ? position
               : static_cast<int32_t>(findEdge(text.Text(), static_cast<size_t>(position)));
}

// ---- What is enclosed

Piece TextInsideDoubleQuotes(std::string_view text) {
    return TextBetweenMarkers(text, "\"", "\"");
}

// From the first '(' to the first blank outside of parentheses, or right behind it.
Piece ParenthesisedExpression(std::string_view text) {
    const size_t start = text.find('(');
    if (start == nowhere) {
        return std::nullopt;
    }
    size_t end = start + 1;
    int depth = 1;
    while (end < text.size() && !IsBlank(text[end])) {
        do {
            depth += (text[end] == '(') - (text[end] == ')');
            end++;
        } while (depth > 0 && end < text.size());
    }
    return end == text.size() && depth > 0 ? Piece() : text.substr(start, end - start);
}

int32_t GivePiece(const TextBuffer& target, Piece piece) {
    target.Write(piece.value_or(""));
    return piece.has_value();
}

template <TextFinder find, Piece (*extract)(std::string_view)>
int32_t Extract(ScriptCall& call) {
    const TextBuffer source = find(call, 0), target = find(call, 1);
    if (const auto result = Refusal(call, source, target)) {
        return *result;
    }
    return GivePiece(target, extract(source.Text()));
}

template <TextFinder find>
int32_t ExtractBracketsFrom(ScriptCall& call) {
    const TextBuffer source = find(call, 0), target = find(call, 2);
    if (const auto result = Refusal(call, source, target)) {
        return *result;
    }
    const Piece piece = TextInsideBrackets(source.TextAt(call.Int(1)));
    GivePiece(target, piece);
    return piece ? static_cast<int32_t>(piece->data() - source.bytes.data + std::ssize(*piece) + 1)
                 : 0;
}

int32_t ExtractBetweenMarkers(ScriptCall& call) {
    return GivePiece(GivenText(call, 1),
                     TextBetweenMarkers(call.Text(0), call.Text(2), call.Text(3)));
}

constexpr WordRules withAllGroups = {.parenthesesGroup = true}, atCommas = {.atCommas = true};

constexpr ScriptHandler handlers[] = {
    {"dissociate", Dissociate<TextByName, withAllGroups>},
    {"dissociatenoprth", Dissociate<TextByName, WordRules{}>},
    {"dissociatenostring", Dissociate<TextByName, WordRules{.quotesGroup = false}>},
    {"dissociatecomma", Dissociate<TextByName, atCommas>},
    {"strdissociate", Dissociate<GivenText, withAllGroups>},
    {"strdissociatecomma", Dissociate<GivenText, atCommas>},
    {"leftspacechar", FindWordEdge<StartOfWord>},
    {"rightspacechar", FindWordEdge<EndOfWord>},
    {"brackets", Extract<TextByName, TextInsideBrackets>},
    {"strbrackets", Extract<GivenText, TextInsideBrackets>},
    {"bracketsoffset", ExtractBracketsFrom<TextByName>},
    {"strbracketsoffset", ExtractBracketsFrom<GivenText>},
    {"parentheses", Extract<TextByName, TextInsideParentheses>},
    {"strparentheses", Extract<GivenText, TextInsideParentheses>},
    {"guillemets", Extract<TextByName, TextInsideDoubleQuotes>},
    {"strguillemets", Extract<GivenText, TextInsideDoubleQuotes>},
    {"strparenthesesbool", Extract<GivenText, ParenthesisedExpression>},
    {"strmatchingntervals", ExtractBetweenMarkers},
};

} // namespace

void BindTextsTextParsingFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Free);
}
