#include "editor/viewport/mode_strip.h"

#include "platform/basics/convert.h"

int ModeUnderCursor(const ModeStrip& strip, int x, int& chosen) {
    const auto inView = [&](int place) {
        return TruncateToInt(static_cast<float>(place) + strip.offset);
    };
    for (int i = 0; const ModeEntry& entry : strip.entries) {
        if (inView(entry.start) < x && x < inView(entry.end)) {
            chosen = entry.value;
            return i;
        }
        i++;
    }
    return -1;
}
