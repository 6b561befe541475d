#include "platform/basics/utf8.h"

#include <algorithm>

namespace {

constexpr char32_t damagedByte = 0xDC00;

// The characters of the bytes 0x80 to 0x9F. The five free ones keep their number.
constexpr char16_t windows1252[32] = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

// Ranges of capital letters. Step 1: the small letters follow at this distance; step 2: each
// capital is followed by its small letter.
struct CapitalRange {
    char32_t first;
    char32_t last;
    int step;
    int distance;
};

constexpr CapitalRange capitals[] = {
    {'A', 'Z', 1, 32},     {0xC0, 0xD6, 1, 32},   {0xD8, 0xDE, 1, 32},    {0x100, 0x12E, 2, 1},
    {0x132, 0x136, 2, 1},  {0x139, 0x147, 2, 1},  {0x14A, 0x176, 2, 1},   {0x178, 0x178, 1, -121},
    {0x179, 0x17D, 2, 1},  {0x1A0, 0x1A4, 2, 1},  {0x1AF, 0x1AF, 1, 1},   {0x1F8, 0x21E, 2, 1},
    {0x386, 0x386, 1, 38}, {0x388, 0x38A, 1, 37}, {0x38C, 0x38C, 1, 64},  {0x38E, 0x38F, 1, 63},
    {0x391, 0x3A1, 1, 32}, {0x3A3, 0x3AB, 1, 32}, {0x400, 0x40F, 1, 80},  {0x410, 0x42F, 1, 32},
    {0x48A, 0x4BE, 2, 1},  {0x4D0, 0x52E, 2, 1},  {0x1E00, 0x1E94, 2, 1}, {0x1EA0, 0x1EFE, 2, 1}};

// Small letters, each followed by what it becomes with the accent, which is a character of its own.
struct Accent {
    char32_t mark;
    std::u32string_view letters;
};

constexpr Accent accents[] = {
    {0x300, U"aàeèiìoòuùüǜnǹеѐиѝēḕōṑwẁâầăằêềôồơờưừyỳ"},
    {0x301,
     U"aáeéiíoóuúyýcćlĺnńrŕsśzźüǘgǵåǻϊΐαάεέηήιίϋΰοόυύωώгѓкќçḉēḗïḯkḱmḿõṍōṓpṕũṹwẃâấăắêếôốơớưứ"},
    {0x302, U"aâeêiîoôuûcĉgĝhĥjĵsŝwŵyŷzẑạậẹệọộ"},
    {0x303, U"aãnñoõiĩuũvṽâẫăẵeẽêễôỗơỡưữyỹ"},
    {0x304, U"aāeēiīoōuūüǖäǟȧǡǫǭöȫõȭȯȱyȳиӣуӯgḡḷḹṛṝ"},
    {0x306, U"aăeĕgğiĭoŏuŭийуўжӂаӑеӗȩḝạặ"},
    {0x307, U"cċeėgġzżaȧoȯbḃdḋfḟhḣmṁnṅpṗrṙsṡśṥšṧṣṩtṫwẇxẋyẏ"},
    {0x308, U"aäeëiïoöuüyÿιϊυϋеёіїаӓжӝзӟиӥоӧөӫэӭуӱчӵыӹhḧõṏūṻwẅxẍtẗ"},
    {0x309, U"aảâẩăẳeẻêểiỉoỏôổơởuủưửyỷ"},
    {0x30A, U"aåuůwẘyẙ"},
    {0x30B, U"oőuűуӳ"},
    {0x30C, U"cčdďeělľnňrřsštťzžaǎiǐoǒuǔüǚgǧkǩjǰhȟ"},
    {0x31B, U"oơuư"},
    {0x323, U"bḅdḍhḥkḳlḷmṃnṇrṛsṣtṭvṿwẉzẓaạeẹiịoọơợuụưựyỵ"},
    {0x326, U"sștț"},
    {0x327, U"cçgģkķlļnņrŗsştţeȩdḑhḩ"},
    {0x328, U"aąeęiįuųoǫ"},
    {0x331, U"bḇdḏkḵlḻnṉrṟtṯzẕhẖ"},
    {0x653, U"اآ"},
    {0x654, U"اأوؤيئ"},
    {0x655, U"اإ"},
    {0x3099,
     U"かがきぎくぐけげこごさざしじすずせぜそぞただちぢつづてでとどはばひびふぶへべほぼうゔゝゞカガ"
     U"キギクグケゲコゴサザシジスズセゼソゾタダチヂツヅテデトドハバヒビフブヘベホボウヴワヷヰヸヱヹ"
     U"ヲヺヽヾ"},
    {0x309A, U"はぱひぴふぷへぺほぽハパヒピフプヘペホポ"},
};

// Korean syllables are numbered by their first sound, their vowel and their last sound, if any.
// 0: these two are no such parts.
char32_t KoreanSyllable(char32_t start, char32_t next) {
    constexpr char32_t firstSyllable = 0xAC00, lastSyllable = 0xD7A3, firstSound = 0x1100,
                       vowel = 0x1161, beforeLastSounds = 0x11A7, sounds = 19, vowels = 21,
                       endings = 28;
    if (start - firstSound < sounds && next - vowel < vowels) {
        return firstSyllable + ((start - firstSound) * vowels + next - vowel) * endings;
    }
    const bool isOpen =
        start >= firstSyllable && start <= lastSyllable && (start - firstSyllable) % endings == 0;
    return isOpen && next > beforeLastSounds && next < beforeLastSounds + endings
               ? start + next - beforeLastSounds
               : 0;
}

// 0: there is no such character.
char32_t WithAccent(char32_t letter, char32_t mark) {
    const auto accent = std::ranges::find(accents, mark, &Accent::mark);
    if (accent != std::end(accents)) {
        for (size_t i = 0; i < accent->letters.size(); i += 2) {
            if (accent->letters[i] == letter) {
                return accent->letters[i + 1];
            }
        }
    }
    return KoreanSyllable(letter, mark);
}

char32_t SmallLetter(char32_t character) {
    if (character < 'A') {
        return character;
    }
    if (character == 0x3C2) {
        return 0x3C3; // the sigma at the end of a word
    }
    for (const CapitalRange& range : capitals) {
        if (character < range.first) {
            break;
        }
        if (character <= range.last && (character - range.first) % range.step == 0) {
            return character + range.distance;
        }
    }
    return character;
}

} // namespace

char32_t TakeUtf8(std::string_view& text) {
    const auto byte = [&](size_t i) -> char32_t {
        return i < text.size() ? static_cast<unsigned char>(text[i]) : 0;
    };
    const char32_t first = byte(0);
    if (first < 0x80) {
        text.remove_prefix(1);
        return first;
    }
    const size_t length = first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
    char32_t character = first & (0x7F >> length);
    bool valid = first >= 0xC0 && first < 0xF8;
    for (size_t i = 1; i < length; i++) {
        valid = valid && (byte(i) & 0xC0) == 0x80;
        character = character << 6 | (byte(i) & 0x3F);
    }
    constexpr char32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
    const bool surrogate = character >= 0xD800 && character < 0xE000;
    if (!valid || character < smallest[length] || surrogate || character > 0x10FFFF) {
        text.remove_prefix(1);
        return damagedByte + first;
    }
    text.remove_prefix(length);
    return character;
}

void AppendUtf8(std::string& text, char32_t character) {
    const auto append = [&](char32_t byte) { text += static_cast<char>(byte); };
    const auto appendTail = [&](int shift) { append(0x80 | (character >> shift & 0x3F)); };
    if (character >= damagedByte + 0x80 && character <= damagedByte + 0xFF) {
        append(character - damagedByte); // as it was taken
    } else if (character < 0x80) {
        append(character);
    } else if (character < 0x800) {
        append(0xC0 | character >> 6);
        appendTail(0);
    } else if (character < 0x10000) {
        append(0xE0 | character >> 12);
        appendTail(6);
        appendTail(0);
    } else {
        append(0xF0 | (character >> 18 & 7));
        appendTail(12);
        appendTail(6);
        appendTail(0);
    }
}

std::string_view WithoutUtf8Mark(std::string_view text) {
    text.remove_prefix(text.starts_with(utf8Mark) ? utf8Mark.size() : 0);
    return text;
}

bool IsUtf8(std::string_view text) {
    while (!text.empty()) {
        const char32_t character = TakeUtf8(text);
        if (character >= damagedByte && character <= damagedByte + 0xFF) {
            return false;
        }
    }
    return true;
}

std::string_view CutUtf8(std::string_view text, size_t longest) {
    size_t length = std::min(text.size(), longest);
    // The bytes of a character behind its first one begin with the bits 10.
    while (length < text.size() && length > 0 && (text[length] & 0xC0) == 0x80) {
        length--;
    }
    return text.substr(0, length);
}

char32_t CharacterOfWindows1252(char byte) {
    const auto code = static_cast<unsigned char>(byte);
    return code >= 0x80 && code < 0xA0 ? windows1252[code - 0x80] : code;
}

std::string Utf8FromWindows1252(std::string_view text) {
    std::string result;
    for (const char byte : text) {
        AppendUtf8(result, CharacterOfWindows1252(byte));
    }
    return result;
}

std::string Windows1252FromUtf8(std::string_view text) {
    std::string result;
    while (!text.empty()) {
        const char32_t character = TakeUtf8(text);
        if (character < 0x80) {
            result += static_cast<char>(character);
            continue;
        }
        const auto special = std::ranges::find(windows1252, character);
        if (special != std::end(windows1252)) {
            result += static_cast<char>(0x80 + (special - std::begin(windows1252)));
        } else {
            result += character < 0x100 ? static_cast<char>(character) : '?';
        }
    }
    return result;
}

std::string ToUtf8(std::string_view text) {
    return IsUtf8(text) ? std::string(text) : Utf8FromWindows1252(text);
}

std::string ToScriptText(std::string_view text) {
    if (IsUtf8(text)) {
        std::string western = Windows1252FromUtf8(text);
        if (Utf8FromWindows1252(western) == text) {
            return western;
        }
    }
    return std::string(text);
}

std::string ToFontText(std::string_view text) {
    return IsUtf8(text) ? Windows1252FromUtf8(text) : std::string(text);
}

std::string FoldCase(std::string_view text) {
    constexpr char32_t firstMark = 0x300;
    std::string result;
    result.reserve(text.size());
    char32_t last = 0;
    size_t lastStart = 0;
    while (!text.empty()) {
        char32_t character = SmallLetter(TakeUtf8(text));
        const char32_t joined = character < firstMark ? 0 : WithAccent(last, character);
        if (joined != 0) {
            result.resize(lastStart);
            character = joined;
        }
        last = character;
        lastStart = result.size();
        AppendUtf8(result, character);
    }
    return result;
}
