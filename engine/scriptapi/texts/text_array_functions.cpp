// One string as an array of texts that all have the same room.

#include "engine/scriptapi/texts/text_arguments.h"
#include "platform/basics/text_scan.h"

namespace {

constexpr int noSuchVariable = -666;

template <TextFinder find>
int32_t SetString(ScriptCall& call) {
    const TextBuffer array = find(call, 0), text = find(call, 1);
    if (!array.exists || !text.exists) {
        return -1;
    }
    array.WriteElement(call.Int(3), call.Int(2), text.Text());
    return 0;
}

template <TextFinder find, int count>
int32_t GetStrings(ScriptCall& call) {
    const TextBuffer array = find(call, 0);
    for (int i = 0; i < count; i++) {
        const TextBuffer text = find(call, 1 + i);
        if (!array.exists || !text.exists) {
            return -1;
        }
        text.Write(array.TextAt((int64_t{call.Int(count + 2)} + i) * call.Int(count + 1)));
    }
    return 0;
}

template <TextFinder find>
int32_t CompareString(ScriptCall& call) {
    const TextBuffer array = find(call, 0);
    if (!array.exists) {
        return noSuchVariable;
    }
    return array.TextAt(ElementOffset(call, 2, 3)) == call.Text(1) ? 0 : -1;
}

template <TextFinder find>
int32_t FindString(ScriptCall& call) {
    const TextBuffer array = find(call, 0), text = find(call, 1);
    if (!array.exists || !text.exists) {
        return noSuchVariable;
    }
    const int size = call.Int(2);
    const std::string_view wanted = text.Text();
    for (int i = 0, count = array.ElementsWithin(call.Int(3), size); i < count; i++) {
        if (array.TextAt(int64_t{i} * size) == wanted) {
            return i;
        }
    }
    return -1;
}

template <TextFinder find>
int32_t JoinStrings(ScriptCall& call) {
    const TextBuffer array = find(call, 0), text = find(call, 1);
    if (!array.exists || !text.exists) {
        return -1;
    }
    const int size = call.Int(2), count = array.ElementsWithin(call.Int(4), size);
    std::string joined;
    for (int i = std::max(call.Int(3), 0); i < count && std::ssize(joined) < text.bytes.size; i++) {
        joined.append(array.TextAt(int64_t{i} * size)) += ' ';
    }
    text.Write(joined);
    return 0;
}

int32_t NextCodeLine(ScriptCall& call) {
    const TextBuffer code = GivenText(call, 0);
    const int size = call.Int(2), count = code.ElementsWithin(call.Int(3), size);
    for (int64_t i = std::max(call.Int(1), -1) + int64_t{1}; i < count; i++) {
        if (!code.TextAt(i * size).empty()) {
            return static_cast<int32_t>(i);
        }
    }
    return -1;
}

int32_t FindLongestAtOffset(ScriptCall& call) {
    const std::string_view text = GivenText(call, 0).TextAt(call.Int(1));
    const TextBuffer array = GivenText(call, 2);
    const int size = call.Int(4);
    int found = -1;
    size_t longest = 0;
    for (int i = 0, count = array.ElementsWithin(call.Int(3), size); i < count; i++) {
        const std::string_view element = array.TextAt(int64_t{i} * size);
        if (element.size() > longest && text.starts_with(element)) {
            found = i;
            longest = element.size();
        }
    }
    return found;
}

// Lines leave out the empty ones. Other pieces end at the first one that is very long.
template <bool isLines>
int32_t SplitIntoStrings(ScriptCall& call) {
    constexpr size_t longestPiece = 256;
    const TextBuffer array = TextByName(call, 0), source = TextByName(call, 1);
    if (!array.isText || !source.isText) {
        return 0;
    }
    std::string text(source.Text());
    std::erase(text, '\r');
    const char delimiter = isLines ? '\n' : static_cast<char>(call.Int(3));
    int count = 0;
    size_t position = 0;
    while (const auto piece = NextTokenUntil(text, position, delimiter)) {
        if (!isLines && piece->size() > longestPiece) {
            break;
        }
        if (!isLines || !piece->empty()) {
            array.WriteElement(count++, call.Int(2), *piece);
        }
    }
    return count;
}

constexpr ScriptHandler handlers[] = {
    {"setString", SetString<GivenText>},
    {"strSetString", SetString<TextByName>},
    {"getString", GetStrings<GivenText, 1>},
    {"strGetString", GetStrings<TextByName, 1>},
    {"get2Strings", GetStrings<GivenText, 2>},
    {"get3Strings", GetStrings<GivenText, 3>},
    {"get4Strings", GetStrings<GivenText, 4>},
    {"cmpString", CompareString<GivenText>},
    {"strCmpString", CompareString<TextByName>},
    {"getNum", FindString<GivenText>},
    {"strGetNum", FindString<TextByName>},
    {"lastString", JoinStrings<GivenText>},
    {"strLastString", JoinStrings<TextByName>},
    {"nextcodeline", NextCodeLine},
    {"strarraycompare", FindLongestAtOffset},
    {"strSetFormattedString", SplitIntoStrings<true>},
    {"strSetFormattedStringChar", SplitIntoStrings<false>},
};

} // namespace

void BindTextsTextArrayFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Free);
}
