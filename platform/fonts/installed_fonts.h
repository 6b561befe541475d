#pragma once

// The fonts that fontconfig knows, the user's own among them, by the names of their files. The
// first call reads its caches, which takes a moment; the program's start uses FindSystemFont.

#include <string>
#include <string_view>
#include <vector>

// The path of the font with outlines whose file has this name, in any letter case. Empty: there is
// none.
std::string FindInstalledFont(std::string_view fileName);

// The path of a scalable font to use in the place of one that isn't installed, such as
// "arialbd.ttf". Empty: the machine has none at all.
std::string FindSubstituteFont(std::string_view fileName);

// The names of all their files that end in ".ttf", each once, by the alphabet.
std::vector<std::string> ListInstalledFonts();
