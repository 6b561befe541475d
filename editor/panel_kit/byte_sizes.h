#pragma once

// Numbers of bytes as short texts.

#include <string>

// "1023.0o", "  2Ko".
std::string FormatByteSizeShort(double bytes);
