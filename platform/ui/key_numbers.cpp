#include "platform/ui/key_numbers.h"
#include "platform/input/keyboard.h"

#include <QtCore/qnamespace.h>
#include <string_view>

namespace {

struct NamedKey {
    unsigned symbol;
    int qtKey;
    int number;
};

// Where two symbols share a Qt key, the first one stands for it.
constexpr NamedKey namedKeys[] = {
    {0xff08, Qt::Key_Backspace, Key::Backspace},
    {0xff09, Qt::Key_Tab, Key::Tab},
    {0xfe20, Qt::Key_Backtab, Key::Tab},
    {0xff0d, Qt::Key_Return, Key::Return},
    {0xff8d, Qt::Key_Enter, Key::Return},
    {0xff13, Qt::Key_Pause, Key::Pause},
    {0xffe5, Qt::Key_CapsLock, Key::CapsLock},
    {0xff1b, Qt::Key_Escape, Key::Escape},
    {0x0020, Qt::Key_Space, Key::Space},
    {0xff55, Qt::Key_PageUp, Key::PageUp},
    {0xff56, Qt::Key_PageDown, Key::PageDown},
    {0xff57, Qt::Key_End, Key::End},
    {0xff50, Qt::Key_Home, Key::Home},
    {0xff51, Qt::Key_Left, Key::Left},
    {0xff52, Qt::Key_Up, Key::Up},
    {0xff53, Qt::Key_Right, Key::Right},
    {0xff54, Qt::Key_Down, Key::Down},
    {0xff61, Qt::Key_Print, Key::PrintScreen},
    {0xff63, Qt::Key_Insert, Key::Insert},
    {0xffff, Qt::Key_Delete, Key::Delete},
    {0xffeb, Qt::Key_Meta, Key::LeftMeta},
    {0xffec, Qt::Key_Super_R, Key::RightMeta},
    {0xff67, Qt::Key_Menu, Key::Menu},
    {0xff7f, Qt::Key_NumLock, Key::NumLock},
    {0xff14, Qt::Key_ScrollLock, Key::ScrollLock},
    {0xffe1, Qt::Key_Shift, Key::LeftShift},
    {0xffe2, 0, Key::RightShift},
    {0xffe3, Qt::Key_Control, Key::LeftCtrl},
    {0xffe4, 0, Key::RightCtrl},
    {0xffe9, Qt::Key_Alt, Key::LeftAlt},
    {0xffe7, 0, Key::LeftAlt}, // Shift turns Alt into this
    {0xfe03, Qt::Key_AltGr, Key::RightAlt},
    {0xffea, 0, Key::RightAlt},
    {0xffe8, 0, Key::RightAlt},
    {0xff7e, Qt::Key_Mode_switch, Key::RightAlt},
    // The number pad with Num Lock off ...
    {0xff95, 0, Key::Home},
    {0xff96, 0, Key::Left},
    {0xff97, 0, Key::Up},
    {0xff98, 0, Key::Right},
    {0xff99, 0, Key::Down},
    {0xff9a, 0, Key::PageUp},
    {0xff9b, 0, Key::PageDown},
    {0xff9c, 0, Key::End},
    {0xff9d, 0, Key::Pad0 + 5},
    {0xff9e, 0, Key::Insert},
    {0xff9f, 0, Key::Delete},
    // ... and its signs.
    {0xffaa, 0, Key::PadMultiply},
    {0xffab, 0, Key::PadAdd},
    {0xffac, 0, Key::PadDecimal},
    {0xffad, 0, Key::PadSubtract},
    {0xffae, 0, Key::PadDecimal},
    {0xffaf, 0, Key::PadDivide},
};

constexpr unsigned symbolPad0 = 0xffb0;
constexpr unsigned firstPadArrow = 0xff95;
constexpr int digitsOfPadArrows[] = {7, 4, 8, 6, 2, 9, 3, 1, 5, 0};
constexpr unsigned symbolF1 = 0xffbe;

// By scan code, on an American keyboard.
struct PlacedKey {
    int scanCode;
    int number;
};
constexpr PlacedKey placedSigns[] = {
    {12, Key::Minus},     {13, Key::Plus},   {26, Key::LeftBracket}, {27, Key::RightBracket},
    {39, Key::Semicolon}, {40, Key::Quote},  {41, Key::Grave},       {43, Key::Backslash},
    {51, Key::Comma},     {52, Key::Period}, {53, Key::Slash},       {86, Key::Angle},
};
constexpr struct {
    int firstScanCode;
    const char* keys;
} placedRows[] = {{2, "1234567890"}, {16, "QWERTYUIOP"}, {30, "ASDFGHJKL"}, {44, "ZXCVBNM"}};

int LetterNumber(unsigned character) {
    if (character >= 'a' && character <= 'z') {
        return static_cast<int>(character - 'a' + 'A');
    }
    return character >= 'A' && character <= 'Z' ? static_cast<int>(character) : 0;
}

int PlaceNumber(int scanCode) {
    for (const PlacedKey& key : placedSigns) {
        if (key.scanCode == scanCode) {
            return key.number;
        }
    }
    for (const auto& row : placedRows) {
        for (int i = 0; row.keys[i] != 0; i++) {
            if (scanCode == row.firstScanCode + i) {
                return row.keys[i];
            }
        }
    }
    return 0;
}

// On French keyboards the sign "," has the place of M, and Dvorak's have others there.
bool IsSignInPlaceOfLetter(unsigned character, int number) {
    constexpr std::string_view signs = ",?;.:'\"<>";
    // Greek, Bulgarian and Hebrew keyboards have these there, and no other key for the letter.
    const std::string_view onlyKeys = number == 'Q' ? ";:," : number == 'W' ? "'" : "";
    const auto isAmong = [character](std::string_view all) {
        return character < 128 && all.find(static_cast<char>(character)) != all.npos;
    };
    return LetterNumber(static_cast<unsigned>(number)) != 0 && isAmong(signs) && !isAmong(onlyKeys);
}

} // namespace

int KeyNumber(const NativeKey& key) {
    if (key.meansPadDigit && key.symbol >= firstPadArrow &&
        key.symbol < firstPadArrow + std::size(digitsOfPadArrows)) {
        return Key::Pad0 + digitsOfPadArrows[key.symbol - firstPadArrow];
    }
    for (const NamedKey& named : namedKeys) {
        const bool same = key.symbol != 0 ? key.symbol == named.symbol
                                          : key.qtKey != 0 && key.qtKey == named.qtKey;
        if (same) {
            return named.number;
        }
    }
    if (key.symbol >= symbolPad0 && key.symbol < symbolPad0 + 10) {
        return Key::Pad0 + static_cast<int>(key.symbol - symbolPad0);
    }
    if (key.symbol >= symbolF1 && key.symbol < symbolF1 + 24) {
        return Key::F1 + static_cast<int>(key.symbol - symbolF1);
    }
    if (key.symbol == 0 && key.qtKey >= Qt::Key_F1 && key.qtKey <= Qt::Key_F24) {
        return Key::F1 + key.qtKey - Qt::Key_F1;
    }

    const unsigned character = key.symbol != 0 ? key.symbol : static_cast<unsigned>(key.qtKey);
    if (const int letter = LetterNumber(character)) {
        return letter;
    }
    if (const int number = PlaceNumber(key.scanCode)) {
        return IsSignInPlaceOfLetter(character, number) ? 0 : number;
    }
    return character >= '0' && character <= '9' ? static_cast<int>(character) : 0;
}
