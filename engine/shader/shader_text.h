#pragma once

// The text of a generated program, and how its lines lead back to the effect's source.

#include <string>
#include <vector>

struct ShaderText {
    std::string text;
    std::vector<int> sourceLines; // of the effect's source for each line of the text; -1: none
};

// The line of the effect's source, counted from 0, that a compiler's message about the text means;
// its lines count from 1. -1: none.
int MapGeneratedLineToScript(const ShaderText& text, int line);
