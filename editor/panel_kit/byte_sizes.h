#pragma once

// Numbers of bytes as short texts.

#include <string>

// Of an RGBA picture: "256.0 Ko".
std::string FormatByteSize(int width, int height);
// "1023.0o", "  2Ko".
std::string FormatByteSizeShort(double bytes);
