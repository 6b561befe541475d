#include "engine/script/string_builtins.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <deque>
#include <thread>
#include <utility>

#include "engine/script/arithmetic.h"
#include "engine/script/call.h"
#include "engine/script/frames.h"
#include "engine/script/text_words.h"
#include "platform/basics/convert.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr int maximumWidth = 255; // of a formatted number
constexpr int maximumDecimals = 30;

// What ScriptCall does for all functions, for those of this file alone: scripts call them so often
// that it counts.
[[gnu::always_inline]] inline ScriptText BytesOf(const ScriptCall& call, int argument) {
    const ScriptCell* cells = call.cells + argumentCells * argument;
    const bool isText = argument < call.count && (call.numbers >> argument & 1) == 0 &&
                        cells[1].tag.kind == ScriptKind::String;
    return isText ? TextOfArgument(cells) : ScriptText{};
}

int32_t IntOf(const ScriptCall& call, int argument) {
    const bool isNumber = argument < call.count && (call.numbers >> argument & 1) != 0;
    return isNumber ? ToScriptInt(call.cells[argumentCells * argument].d) : 0;
}

std::string_view TextOf(const ScriptCall& call, int argument) {
    return ViewText(BytesOf(call, argument));
}

size_t Count(const ScriptCall& call, int argument, size_t limit) {
    return std::min(static_cast<size_t>(std::max(0, IntOf(call, argument))), limit);
}

std::string_view First(std::string_view text, const ScriptCall& call, int count) {
    return text.substr(0, Count(call, count, text.size()));
}

// ---- Memory

int32_t FillMemory(ScriptCall& call) {
    const ScriptText target = BytesOf(call, 0);
    if (target.writable) {
        std::fill_n(target.data, Count(call, 2, static_cast<size_t>(target.size)),
                    static_cast<char>(IntOf(call, 1)));
    }
    return 0;
}

int32_t CopyMemory(ScriptCall& call) {
    const ScriptText target = BytesOf(call, 0), source = BytesOf(call, 1);
    if (target.writable && source.data != nullptr) {
        const auto room = static_cast<size_t>(std::min(target.size, source.size));
        std::memmove(target.data, source.data, Count(call, 2, room));
    }
    return 0;
}

int32_t FreeText(ScriptCall& call) {
    CollectTexts(call.context);
    const ScriptCell* text = call.cells;
    if (BytesOf(call, 0).data != nullptr && text[1].tag.place == ScriptTextPlace::Variable) {
        ReplaceBuffer(call.context.state.heap, *static_cast<ScriptCell*>(text[0].pointer), nullptr);
    }
    return 0;
}

int32_t AllocateText(ScriptCall& call) {
    // The memory may be taken by texts that were given up, until other threads have passed them.
    constexpr int longestWaitMilliseconds = 2000;
    for (int waited = 0; waited < longestWaitMilliseconds; waited++) {
        CollectTexts(call.context);
        const bool mayGetRoom = call.context.state.heap.HasReleased();
        if (call.AllocateText(0, IntOf(call, 1))) {
            return 0;
        }
        if (!mayGetRoom || call.context.runDepth > 1 || call.context.stopRequested) {
            break;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return call.Fail("There is no memory of this size.", 0);
}

int32_t AssignText(ScriptCall& call) {
    CollectTexts(call.context);
    const ScriptCell* target = call.cells;
    if (target[1].tag.place != ScriptTextPlace::Variable) {
        WriteText(BytesOf(call, 0), TextOf(call, 1));
    } else if (BytesOf(call, 1).data != nullptr) {
        ::AssignText(call.context.state.heap, *static_cast<ScriptCell*>(target[0].pointer),
                     TextOf(call, 1));
    } else {
        FreeText(call);
    }
    return 0;
}

int32_t HasText(ScriptCall& call) {
    return BytesOf(call, 0).data != nullptr ? 1 : 0;
}

int32_t KeepArguments(ScriptCall& call) {
    const ScriptFrame& frame = *call.context.frame;
    if (!call.context.isParallel) { // these may run the function at the same time
        std::vector<ScriptCell>& kept = frame.function->keptArguments;
        std::copy_n(frame.cells, kept.size(), kept.begin());
    }
    return 0;
}

// ---- Texts

int32_t CompareTexts(ScriptCall& call) {
    return EqualTexts(BytesOf(call, 0), BytesOf(call, 1)) ? 0 : 1;
}

int32_t MatchText(ScriptCall& call) {
    return TextOf(call, 0).find(TextOf(call, 1)) == std::string_view::npos ? 0 : 1;
}

int32_t TextLength(ScriptCall& call) {
    return static_cast<int32_t>(TextOf(call, 0).size());
}

int32_t CopyText(ScriptCall& call) {
    WriteText(BytesOf(call, 0), TextOf(call, 1));
    return 0;
}

int32_t CopyTextFrom(ScriptCall& call) {
    const std::string_view text = TextOf(call, 1);
    const int offset = IntOf(call, 2);
    if (offset >= 0 && offset < static_cast<int>(text.size())) {
        WriteText(BytesOf(call, 0), text.substr(static_cast<size_t>(offset)));
    }
    return 0;
}

bool Overlap(const ScriptText& a, const ScriptText& b) {
    return a.data < b.data + b.size && b.data < a.data + a.size;
}

int32_t JoinTexts(ScriptCall& call) {
    const ScriptText target = BytesOf(call, 0);
    const ScriptText first = BytesOf(call, 1), second = BytesOf(call, 3);
    if (first.data == nullptr || second.data == nullptr || target.data == nullptr) {
        return 0;
    }
    const std::string_view start = First(ViewText(first), call, 2);
    std::string_view end = First(ViewText(second), call, 4);
    if (Overlap(target, second)) {
        end = call.context.scratch = end;
    }
    if (WriteText(target, start) && start.size() < static_cast<size_t>(target.size)) {
        WriteText(
            {target.data + start.size(), target.size - static_cast<int32_t>(start.size()), true},
            end);
    }
    return 0;
}

int32_t CopyStart(ScriptCall& call) {
    const ScriptText source = BytesOf(call, 1);
    if (source.data != nullptr) {
        WriteText(BytesOf(call, 0), First(ViewText(source), call, 2));
    }
    return 0;
}

int32_t FindCharacter(ScriptCall& call) {
    const auto character = static_cast<char>(IntOf(call, 1));
    const size_t found = TextOf(call, 0).find(character);
    return found == std::string_view::npos ? -1 : static_cast<int32_t>(found);
}

int32_t CopyApostrophes(ScriptCall& call) {
    const std::string_view text = TextOf(call, 1);
    const size_t start = text.find('\'');
    const size_t end = start == std::string_view::npos ? start : text.find('\'', start + 1);
    WriteText(BytesOf(call, 0),
              end == std::string_view::npos ? "" : text.substr(start + 1, end - start - 1));
    return 0;
}

int32_t CopyBrackets(ScriptCall& call) {
    const std::string_view text = TextOf(call, 1);
    const size_t start = text.find('[');
    int depth = 0;
    for (size_t i = start; i < text.size(); i++) {
        depth += text[i] == '[' ? 1 : text[i] == ']' ? -1 : 0;
        if (depth == 0) {
            WriteText(BytesOf(call, 0), text.substr(start + 1, i - start - 1));
            return 0;
        }
    }
    WriteText(BytesOf(call, 0), "");
    return 0;
}

// ---- Formatting

// "%-08.3f": what stands between the % and the letter.
struct Format {
    bool isLeft = false, hasZeros = false, hasPlus = false;
    int width = 0;
    int decimals = -1;
    char letter = '\0';
};

int TakeDigits(std::string_view text, size_t& position, int limit) {
    int value = 0;
    while (position < text.size() && text[position] >= '0' && text[position] <= '9') {
        value = std::min(limit, 10 * value + text[position++] - '0');
    }
    return value;
}

Format TakeFormat(std::string_view text, size_t& position) {
    Format format;
    if (position < text.size() && (text[position] == 's' || text[position] == 'd')) { // as most are
        format.letter = text[position++];
        return format;
    }
    for (; position < text.size(); position++) {
        const char flag = text[position];
        if (flag != '-' && flag != '0' && flag != '+' && flag != ' ' && flag != '#') {
            break;
        }
        format.isLeft |= flag == '-';
        format.hasZeros |= flag == '0';
        format.hasPlus |= flag == '+';
    }
    format.width = TakeDigits(text, position, maximumWidth);
    if (position < text.size() && text[position] == '.') {
        position++;
        format.decimals = TakeDigits(text, position, maximumDecimals);
    }
    format.letter = position < text.size() ? text[position++] : '\0';
    if (format.letter == 'l') {
        position +=
            position < text.size() && (text[position] == 'd' || text[position] == 'f') ? 1 : 0;
        format.letter = text[position - 1] == 'f' ? 'f' : 'd';
    }
    return format;
}

// A text that grows in the context's scratch memory. Appending to a std::string takes twice as
// long.
struct TextBuilder {
    std::string& memory;
    size_t length = 0;
};

// Where so many more bytes go; there is room for a zero behind them.
char* Extend(TextBuilder& target, size_t count) {
    const size_t start = std::exchange(target.length, target.length + count);
    if (target.length >= target.memory.size()) [[unlikely]] {
        target.memory.resize(2 * target.length + 1);
    }
    return target.memory.data() + start;
}

void Append(TextBuilder& target, std::string_view text) {
    ::CopyText(Extend(target, text.size()), text);
}

void AppendPadded(TextBuilder& target, std::string_view text, const Format& format) {
    if (text.size() >= static_cast<size_t>(format.width)) {
        Append(target, text);
        return;
    }
    const size_t padding = static_cast<size_t>(format.width) - text.size();
    if (format.isLeft) {
        Append(target, text);
        std::fill_n(Extend(target, padding), padding, ' ');
        return;
    }
    if (format.hasZeros && !text.empty() && (text[0] == '-' || text[0] == '+')) {
        *Extend(target, 1) = text[0];
        text.remove_prefix(1);
    }
    std::fill_n(Extend(target, padding), padding, format.hasZeros ? '0' : ' ');
    Append(target, text);
}

void AppendInt(TextBuilder& target, int32_t value, const Format& format) {
    char digits[16];
    char* start = digits;
    if (format.hasPlus && value >= 0) {
        *start++ = '+';
    }
    const auto end = std::to_chars(start, std::end(digits), value).ptr;
    AppendPadded(target, {digits, static_cast<size_t>(end - digits)}, format);
}

void AppendFloat(TextBuilder& target, double value, const Format& format) {
    const std::string digits = FormatFixed(value, format.decimals < 0 ? 6 : format.decimals);
    AppendPadded(target, format.hasPlus && value >= 0 ? "+" + digits : digits, format);
}

void AppendVector(TextBuilder& target, const Vec3& v) {
    Append(target,
           '(' + FormatFixed(v.x, 4) + ',' + FormatFixed(v.y, 4) + ',' + FormatFixed(v.z, 4) + ')');
}

// With all its helpers inside it takes a fifth less time.
[[gnu::flatten]] int32_t FormatText(ScriptCall& call) {
    const int intCell = (call.numbers & intsBesideNumbers) != 0 ? 1 : 0;
    const auto takeInt = [&](int argument) {
        const bool isNumber = argument < call.count && (call.numbers >> argument & 1) != 0;
        return isNumber ? ToScriptInt(call.cells[argumentCells * argument + intCell].d) : 0;
    };
    TextBuilder result = {call.context.scratch};
    const std::string_view text = TextOf(call, 1);
    const ScriptText target = BytesOf(call, 0);
    int argument = 2;
    for (size_t i = 0; i < text.size() && result.length < static_cast<size_t>(target.size);) {
        const size_t start = i++;
        if (text[start] != '%') {
            *Extend(result, 1) = text[start];
            continue;
        }
        if (i < text.size() && text[i] == '%') {
            *Extend(result, 1) = text[i++];
            continue;
        }
        const Format format = TakeFormat(text, i);
        switch (format.letter) {
            case 'd':
            case 'i':
                AppendInt(result, takeInt(argument++), format);
                break;
            case 'c':
                *Extend(result, 1) = static_cast<char>(takeInt(argument++));
                break;
            case 's':
                AppendPadded(result, TextOf(call, argument++), format);
                break;
            case 'v':
                AppendVector(result, call.Vector(argument++));
                break;
            case 'f':
                AppendFloat(result, call.Number(argument++), format);
                break;
            default: // no format of ours
                Append(result, text.substr(start, i - start));
        }
    }
    WriteText(target, {result.memory.data(), result.length});
    return 0;
}

// ---- Scanning

void SetNumber(const ScriptCall& call, int argument, double value) {
    if (argument < call.count && (call.numbers >> argument & 1) != 0) {
        call.cells[argumentCells * argument].d = value;
    }
}

int32_t ScanText(ScriptCall& call) {
    std::string_view text = TextOf(call, 0);
    const std::string_view format = TextOf(call, 1);
    const auto takeWhile = [&](std::string_view characters, bool inside) {
        const size_t end =
            std::min(inside ? text.find_first_not_of(characters) : text.find_first_of(characters),
                     text.size());
        const std::string_view taken = text.substr(0, end);
        text.remove_prefix(end);
        return taken;
    };
    int argument = 2;
    for (size_t i = 0; i < format.size(); i++) {
        if (format[i] != '%') {
            text.remove_prefix(text.empty() ? 0 : 1);
            continue;
        }
        const char letter = i + 1 < format.size() ? format[i + 1] : '\0';
        if (letter == 'd' || letter == 'l') {
            const std::string_view digits = takeWhile("0123456789", true);
            if (!digits.empty()) {
                SetNumber(call, argument, ParseInt(digits));
            }
        } else if (letter == 'f') {
            const std::string_view digits = takeWhile("0123456789.", true);
            if (!digits.empty()) {
                SetNumber(call, argument, ParseFloat(digits));
            }
        } else if (letter == 'c') {
            if (!text.empty()) {
                SetNumber(call, argument, static_cast<unsigned char>(text[0]));
                text.remove_prefix(1);
            }
        } else if (letter == 's') {
            WriteText(BytesOf(call, argument), takeWhile(" \t\n", false));
        } else {
            continue;
        }
        argument++;
        i += letter == 'l' && i + 2 < format.size() && format[i + 2] == 'd' ? 2 : 1;
    }
    return 0;
}

struct Entry {
    std::string_view name;
    ScriptIntHandler handler;
    bool writes;
    int firstTarget = -1;
    TextOperation operation = TextOperation::None;
};

constexpr Entry entries[] = {
    {"memset", FillMemory, true},
    {"memcpy", CopyMemory, true},
    {"free", FreeText, true},
    {"alloc", AllocateText, true},
    {"malloc", AllocateText, true},
    {"newstring", AllocateText, true},
    {"stralloc", AllocateText, true},
    {"strcmp", CompareTexts, false, -1, TextOperation::Compare},
    {"strcpy", CopyText, true, -1, TextOperation::Copy},
    {"strmatch", MatchText, false},
    {"sprintf", FormatText, true},
    {"sprint", FormatText, true},
    {"strlen", TextLength, false, -1, TextOperation::Measure},
    {"strncpy", JoinTexts, true},
    {"strconcat", CopyStart, true},
    {"strchar", FindCharacter, false},
    {"strapostrophes", CopyApostrophes, true},
    {"strcrochets", CopyBrackets, true},
    {"sscanf", ScanText, false, 2},
    {"sscan", ScanText, false, 2},
    {"strcpyofs", CopyTextFrom, true},
    // Names that no script can write.
    {"=", AssignText, true, -1, TextOperation::Copy},
    {"?", HasText, false, -1, TextOperation::LookFor},
    {"()", KeepArguments, false},
};

} // namespace

const StringBuiltin* FindStringBuiltin(std::string_view name) {
    static const std::deque<StringBuiltin> builtins = [] {
        std::deque<StringBuiltin> made;
        for (const Entry& entry : entries) {
            StringBuiltin& builtin = made.emplace_back();
            builtin.function.name = entry.name;
            builtin.function.callMode = ScriptCallMode::Int;
            builtin.function.isVariadic = true;
            builtin.function.intHandler = entry.handler;
            builtin.function.textOperation = entry.operation;
            builtin.writes = entry.writes;
            builtin.formats = entry.handler == FormatText;
            builtin.firstTarget = entry.firstTarget;
        }
        return made;
    }();
    const auto found = std::ranges::find_if(
        builtins, [&](const StringBuiltin& builtin) { return builtin.function.name == name; });
    return found == builtins.end() ? nullptr : &*found;
}

const ScriptFunction& KeepArgumentsBuiltin() {
    static const ScriptFunction& function = FindStringBuiltin("()")->function;
    return function;
}

std::string FormatLetters(std::string_view format) {
    std::string letters;
    for (size_t i = 0; i < format.size();) {
        if (format[i++] != '%') {
            continue;
        }
        if (i < format.size() && format[i] == '%') {
            i++;
            continue;
        }
        const char letter = TakeFormat(format, i).letter;
        if (std::string_view("dicsvf").find(letter) != std::string_view::npos && letter != '\0') {
            letters += letter;
        }
    }
    return letters;
}

const ScriptFunction& AssignTextBuiltin() {
    static const ScriptFunction& function = FindStringBuiltin("=")->function;
    return function;
}

const ScriptFunction& HasTextBuiltin() {
    static const ScriptFunction& function = FindStringBuiltin("?")->function;
    return function;
}
