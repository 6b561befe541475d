#include "engine/runtime/toolkit/toolkit.h"

#include <gtest/gtest.h>

TEST(Toolkit, MenusDontHoldThemselves) {
    Toolkit toolkit;
    const int outer = AddMenu(toolkit), inner = AddMenu(toolkit);
    EXPECT_TRUE(AppendSubMenu(toolkit, *toolkit.scriptMenus[outer], inner, "inner"));
    EXPECT_FALSE(AppendSubMenu(toolkit, *toolkit.scriptMenus[inner], outer, "outer"));
    EXPECT_FALSE(AppendSubMenu(toolkit, *toolkit.scriptMenus[inner], inner, "itself"));
    FreeMenu(toolkit, inner);
    EXPECT_EQ(toolkit.scriptMenus[outer]->entries[0].subMenu, -1);
}
