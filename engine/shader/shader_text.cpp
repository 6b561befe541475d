#include "engine/shader/shader_text.h"

#include <algorithm>

int MapGeneratedLineToScript(const ShaderText& text, int line) {
    const int last = std::min(line, static_cast<int>(text.sourceLines.size()));
    for (int i = last - 1; i >= 0; i--) {
        if (text.sourceLines[i] >= 0) {
            return text.sourceLines[i];
        }
    }
    return -1;
}
