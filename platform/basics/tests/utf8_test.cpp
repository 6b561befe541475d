#include "platform/basics/utf8.h"

#include <gtest/gtest.h>

TEST(Utf8, EveryTextComesBackAndDamageIsSeen) {
    struct Case {
        const char* text;
        bool valid;
    };
    for (const Case& c : {Case{"a\u00e9\u20ac\U0001F600", true}, Case{"", true},
                          Case{"\xE9t\xE9", false}, Case{"\xC0\xAF", false}, // a slash in two bytes
                          Case{"\xED\xA0\x80", false},     // half of a surrogate pair
                          Case{"\xF4\x90\x80\x80", false}, // above the last character
                          Case{"\xE2\x82", false}, Case{"\x80", false}, Case{"\xFF", false}}) {
        EXPECT_EQ(IsUtf8(c.text), c.valid) << c.text;
        std::string copy;
        for (std::string_view rest = c.text; !rest.empty();) {
            AppendUtf8(copy, TakeUtf8(rest));
        }
        EXPECT_EQ(copy, c.text);
    }
    EXPECT_EQ(Utf8FromWindows1252("\x97 \x80 \xE9 a"), "\u2014 \u20ac \u00e9 a");
}

TEST(Utf8, FoldedTextsDifferInMoreThanCase) {
    EXPECT_EQ(FoldCase("\u00c9T\u00c9 \u0178 \u0141 \u03a3\u0391\u03a3 \u0401\u0416 \u1ebe\xC9"),
              "\u00e9t\u00e9 \u00ff \u0142 \u03c3\u03b1\u03c3 \u0451\u0436 \u1ebf\xC9");
    EXPECT_EQ(FoldCase("\u03c2"), FoldCase("\u03a3"));
    EXPECT_EQ(FoldCase("Ko\u0308ln A\u030AE\u0323\u0302 \u0418\u0306"),
              "k\u00f6ln \u00e5\u1ec7 \u0439");
    EXPECT_EQ(FoldCase("\u0301x\u0308q\u0308"), "\u0301\u1e8dq\u0308");
    EXPECT_EQ(FoldCase("\u1112\u1161\u11AB\u1100\u1173\u11AF\u1109\u1165"), "\uD55C\uAE00\uC11C");
    EXPECT_EQ(FoldCase("@[`{\u00d7\u00f7\u0138"), "@[`{\u00d7\u00f7\u0138");
}

TEST(Utf8, CutsBetweenCharacters) {
    const std::string_view text = "a\u00e9\u20ac";
    EXPECT_EQ(CutUtf8(text, 9), text);
    EXPECT_EQ(CutUtf8(text, 5), "a\u00e9");
    EXPECT_EQ(CutUtf8(text, 3), "a\u00e9");
    EXPECT_EQ(CutUtf8(text, 2), "a");
}
