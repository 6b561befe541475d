#include "engine/game/text_parameters.h"

#include <gtest/gtest.h>

TEST(TextParameters, FillTheirPlaces) {
    const TextParams params = {{{.whole = 3}, {.real = 0.5f}, {.text = "left"}, {.whole = 'x'}}};
    EXPECT_EQ(FormatTextParams(params, "%d %f %s %c%d."), "3 0.500000 left x.");
    EXPECT_EQ(FormatTextParams(params, "%x %%d%"), "%x %3%");
    EXPECT_EQ(FormatTextParams(params, "[%s]"), "[]"); // a number has no text
}
