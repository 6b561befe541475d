#include "engine/runtime/toolkit/toolkit.h"

#include <gtest/gtest.h>

#include "engine/runtime/toolkit/toolkit_drawing.h"

TEST(Toolkit, MenusDontHoldThemselves) {
    Toolkit toolkit;
    const int outer = AddMenu(toolkit), inner = AddMenu(toolkit);
    EXPECT_TRUE(AppendSubMenu(toolkit, *toolkit.scriptMenus[outer], inner, "inner"));
    EXPECT_FALSE(AppendSubMenu(toolkit, *toolkit.scriptMenus[inner], outer, "outer"));
    EXPECT_FALSE(AppendSubMenu(toolkit, *toolkit.scriptMenus[inner], inner, "itself"));
    FreeMenu(toolkit, inner);
    EXPECT_EQ(toolkit.scriptMenus[outer]->entries[0].subMenu, -1);
}

TEST(Toolkit, LongTextsLoseAPart) {
    const Toolkit toolkit; // each letter of an empty font is 1 wide
    const auto shorten = [&](float width, KeptPart kept) {
        return ShortenWithEllipsis(toolkit, "abcdefghij", 1, width, kept);
    };
    EXPECT_EQ(shorten(10, KeptPart::Beginning), "abcdefghij");
    EXPECT_EQ(shorten(7, KeptPart::Beginning), "abcd...");
    EXPECT_EQ(shorten(7, KeptPart::End), "...ghij");
    EXPECT_EQ(shorten(7, KeptPart::BothEnds), "ab...ij");
    EXPECT_EQ(shorten(2, KeptPart::Beginning), "...");
}
