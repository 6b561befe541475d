#include "editor/viewport/mode_strip.h"

#include <gtest/gtest.h>

TEST(ModeStrip, ChoosesTheEntryUnderTheCursor) {
    const ModeStrip strip = {.entries = {{0, 96, 5}, {112, 208, 9}}, .offset = -10.5f};
    struct Case {
        int x, entry, chosen;
    };
    for (const Case& c :
         {Case{0, 0, 5}, {84, 0, 5}, {85, -1, 1}, {101, -1, 1}, {102, 1, 9}, {197, -1, 1}}) {
        int chosen = 1; // also the number of the second entry
        EXPECT_EQ(ModeUnderCursor(strip, c.x, chosen), c.entry) << c.x;
        EXPECT_EQ(chosen, c.chosen) << c.x;
    }
}
