#pragma once

// Characters of UTF-8 text, and texts in the Windows code page that older files hold.

#include <string>
#include <string_view>

// Takes the first character off the front of a text that is not empty. A byte that is no UTF-8
// gives 0xDC00 plus the byte, which no character has.
char32_t TakeUtf8(std::string_view& text);
void AppendUtf8(std::string& text, char32_t character);

constexpr std::string_view utf8Mark = "\xEF\xBB\xBF"; // many editors begin a file with it
std::string_view WithoutUtf8Mark(std::string_view text);

bool IsUtf8(std::string_view text);
// As many whole characters of the text as so many bytes can hold.
std::string_view CutUtf8(std::string_view text, size_t longest);

// Every byte of the code page 1252 has a character, so these can't fail.
char32_t CharacterOfWindows1252(char byte);
std::string Utf8FromWindows1252(std::string_view text);
// Characters that it lacks become '?'.
std::string Windows1252FromUtf8(std::string_view text);

// Texts of scripts and of older files are in that code page, and the system speaks UTF-8. What is
// UTF-8 already stays as it is.
std::string ToUtf8(std::string_view text);
// A text with characters that the code page lacks stays UTF-8.
std::string ToScriptText(std::string_view text);
// Bitmap fonts have the characters of the code page.
std::string ToFontText(std::string_view text);

// Two texts that differ only in letter case (Latin, Greek and Cyrillic letters) fold to the same,
// and so do an accented letter and its two parts, as which some systems store it in names of files.
std::string FoldCase(std::string_view text);
