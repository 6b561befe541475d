// Numbers and words read from a text. The formats are those of C's scanf, but a format can't make
// the scan write anywhere else than into the variables, nor does the locale matter.

#include <bitset>
#include <charconv>

#include "engine/scriptapi/texts/text_arguments.h"
#include "platform/basics/convert.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

constexpr std::string_view blanks = " \t\r\n\v\f";

void SkipBlanks(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
}

bool Skip(std::string_view& text, char character) {
    const bool isThere = text.starts_with(character);
    text.remove_prefix(isThere ? 1 : 0);
    return isThere;
}

// ---- The format

struct Conversion {
    char letter = 0;
    bool isStored = true;      // false: "%*d"
    size_t width = 0;          // most characters; 0: any number
    std::bitset<256> accepted; // of "%s", "%c" and "%[...]"
};

// From behind the '['.
std::bitset<256> TakeCharacterSet(std::string_view& format) {
    const bool isInverted = Skip(format, '^');
    const std::string_view list = format.substr(0, format.find(']', 1));
    format.remove_prefix(std::min(list.size() + 1, format.size()));
    std::bitset<256> set;
    for (size_t i = 0; i < list.size(); i++) {
        const int first = static_cast<uint8_t>(list[i]);
        i += i + 2 < list.size() && list[i + 1] == '-' ? 2 : 0;
        for (int character = first; character <= static_cast<uint8_t>(list[i]); character++) {
            set.set(character);
        }
    }
    return isInverted ? ~set : set;
}

// From behind the '%'.
Conversion TakeConversion(std::string_view& format) {
    Conversion conversion;
    conversion.isStored = !Skip(format, '*');
    std::from_chars(format.data(), format.data() + format.size(), conversion.width);
    format.remove_prefix(std::min(format.find_first_not_of("0123456789hlL"), format.size()));
    if (format.empty()) {
        return conversion;
    }
    conversion.letter = format.front();
    format.remove_prefix(1);
    conversion.accepted.set();
    if (conversion.letter == '[') {
        conversion.accepted = TakeCharacterSet(format);
    } else if (conversion.letter == 's') {
        for (const char blank : blanks) {
            conversion.accepted.reset(blank);
        }
    } else if (conversion.letter == 'c') {
        conversion.width = std::max<size_t>(conversion.width, 1);
    }
    return conversion;
}

// ---- The fields

// Base 0: as C writes numbers.
std::optional<double> TakeWhole(std::string_view& text, int base) {
    const bool isNegative = Skip(text, '-');
    if (!isNegative) {
        Skip(text, '+');
    }
    if ((base == 0 || base == 16) && (text.starts_with("0x") || text.starts_with("0X"))) {
        text.remove_prefix(2);
        base = 16;
    } else if (base == 0) {
        base = text.starts_with('0') ? 8 : 10;
    }
    uint64_t value = UINT64_MAX;
    const char* end = std::from_chars(text.data(), text.data() + text.size(), value, base).ptr;
    if (end == text.data()) {
        return std::nullopt;
    }
    text.remove_prefix(static_cast<size_t>(end - text.data()));
    return static_cast<int32_t>(isNegative ? 0 - value : value);
}

std::optional<double> TakeNumber(std::string_view& text, char letter) {
    switch (letter) {
        case 'd':
        case 'u':
            return TakeWhole(text, 10);
        case 'i':
            return TakeWhole(text, 0);
        case 'o':
            return TakeWhole(text, 8);
        case 'x':
        case 'X':
            return TakeWhole(text, 16);
        default:
            return std::string_view("eEfFgG").find(letter) != std::string_view::npos
                       ? TakeDouble(text)
                       : std::nullopt;
    }
}

// Whatever the conversion, the variable gets the value in its own kind.
void StoreNumber(const ScriptValue& variable, double value) {
    if (!variable.Ints().empty()) {
        variable.Ints()[0] = TruncateToInt(value);
    } else if (!variable.Floats().empty()) {
        variable.Floats()[0] = static_cast<float>(value);
    }
}

// False: the text doesn't fit the conversion. `argument` names the variable.
bool ScanField(const ScriptCall& call, int argument, const Conversion& conversion,
               std::string_view& text) {
    if (conversion.letter != 'c' && conversion.letter != '[') {
        SkipBlanks(text);
    }
    const std::string_view field = conversion.width > 0 ? text.substr(0, conversion.width) : text;
    std::string_view rest = field;
    std::optional<double> number;
    if (conversion.letter == 's' || conversion.letter == 'c' || conversion.letter == '[') {
        while (!rest.empty() && conversion.accepted[static_cast<uint8_t>(rest.front())]) {
            rest.remove_prefix(1);
        }
        if (conversion.letter == 'c' && !field.empty()) {
            number = static_cast<uint8_t>(field.front());
        }
    } else if (number = TakeNumber(rest, conversion.letter); !number) {
        return false;
    }
    const std::string_view taken = field.substr(0, field.size() - rest.size());
    text.remove_prefix(taken.size());
    if (conversion.isStored && !taken.empty()) {
        TextByName(call, argument).Write(taken);
        if (number) {
            StoreNumber(NamedVariable(call, argument), *number);
        }
    }
    return !taken.empty();
}

int CountStoredConversions(std::string_view format) {
    int count = 0;
    while (!format.empty()) {
        if (!Skip(format, '%')) {
            format.remove_prefix(1);
        } else if (!Skip(format, '%')) {
            count += TakeConversion(format).isStored;
        }
    }
    return count;
}

int32_t ScanByFormat(ScriptCall& call) {
    constexpr int firstName = 2, mostNames = 12;
    // Copies, since the scan may write into these very strings.
    const std::string wholeText(call.count > 0 ? call.Text(0) : ""),
        wholeFormat(call.count > 1 ? call.Text(1) : "");
    const int names = CountStoredConversions(wholeFormat);
    for (int i = firstName; i < firstName + names; i++) {
        if (i >= call.count || NamedVariable(call, i).kind == ScriptKind::None) {
            return call.Fail(unknownTextVariable);
        }
    }
    std::string_view text = wholeText, format = wholeFormat;
    bool fits = names <= mostNames;
    for (int argument = firstName; fits && !format.empty();) {
        const char character = format.front();
        format.remove_prefix(1);
        if (IsBlank(character)) {
            SkipBlanks(text);
        } else if (character != '%') {
            fits = Skip(text, character);
        } else if (Skip(format, '%')) {
            SkipBlanks(text);
            fits = Skip(text, '%');
        } else {
            const Conversion conversion = TakeConversion(format);
            fits = ScanField(call, argument, conversion, text);
            argument += conversion.isStored;
        }
    }
    return 0;
}

template <TextFinder find>
int32_t ScanInt(ScriptCall& call) {
    const TextBuffer text = find(call, 0);
    return text.exists ? ParseInt(text.Text()) : call.Fail(unknownTextVariable);
}

template <TextFinder find>
float ScanFloat(ScriptCall& call) {
    const TextBuffer text = find(call, 0);
    return text.exists ? ParseFloat(text.Text())
                       : static_cast<float>(call.Fail(unknownTextVariable));
}

constexpr ScriptHandler handlers[] = {
    {"scanInt", ScanInt<GivenText>},
    {"scanFloat", ScanFloat<GivenText>},
    {"strretrieveint", ScanInt<GivenText>},
    {"strretrievefloat", ScanFloat<GivenText>},
    {"retrieveint", ScanInt<TextByName>},
    {"retrievefloat", ScanFloat<TextByName>},
    {"strscan", ScanByFormat},
};

} // namespace

void BindTextsTextScanFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Free);
}
