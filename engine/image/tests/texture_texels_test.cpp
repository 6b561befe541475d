#include "engine/image/texture_texels.h"

#include <gtest/gtest.h>

#include <climits>

TEST(TextureTexels, BlackLinesStayInsideThePicture) {
    struct Case {
        const char* name;
        std::array<int, 4> line;
        const char* picture; // # is black
    };
    for (const Case& c : {
             Case{"flat", {0, 0, 4, 2}, "##.. ..## ...."},
             Case{"steep and back", {1, 2, 1, 0}, ".... .#.. .#.."},
             Case{"through it", {-1000000, 1, 1000000, 1}, ".... #### ...."},
             Case{"no length", {2, 1, 2, 1}, ".... .... ...."},
             Case{"out of reach", {INT_MIN, 1, INT_MAX, 1}, ".... .... ...."},
         }) {
        ImageBuffer picture = {std::vector<uint8_t>(4 * 4 * 3, 200), 4, 3};
        DrawBlackLine(picture, c.line[0], c.line[1], c.line[2], c.line[3]);
        std::string drawn;
        for (int i = 0; i < 12; i++) {
            drawn += i > 0 && i % 4 == 0 ? " " : "";
            drawn += picture.pixels[4 * i + 1] == 0 ? '#' : '.';
            EXPECT_EQ(picture.pixels[4 * i + 3], 200);
        }
        EXPECT_EQ(drawn, c.picture) << c.name;
    }
}
