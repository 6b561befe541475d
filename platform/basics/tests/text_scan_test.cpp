#include "platform/basics/text_scan.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

using testing::ElementsAre;

TEST(TextScan, TokensAndLines) {
    const auto tokens = [](std::string_view text, char delimiter) {
        std::vector<std::string_view> list;
        size_t position = 0;
        while (const auto token = NextTokenUntil(text, position, delimiter)) {
            list.push_back(*token);
        }
        return list;
    };
    EXPECT_THAT(tokens("x,,y", ','), ElementsAre("x", "", "y"));
    EXPECT_THAT(tokens("x,", ','), ElementsAre("x"));
    EXPECT_THAT(tokens("", ','), ElementsAre());
    EXPECT_THAT(tokens("a\r\n\nb", '\n'), ElementsAre("a\r", "", "b"));
    EXPECT_EQ(StripBlanks(" a b\tc\r\nd"), "abcd");
}

TEST(TextScan, EnclosedTexts) {
    EXPECT_EQ(TextInsideBrackets("a[b[c]]d"), "b[c]");
    EXPECT_EQ(TextInsideBrackets("a[]"), "");
    EXPECT_EQ(TextInsideBrackets("a[b"), std::nullopt);
    EXPECT_EQ(TextInsideParentheses("f(g(x),y)(z)"), "g(x),y");
    EXPECT_EQ(TextInsideParentheses("ab"), std::nullopt);
}
