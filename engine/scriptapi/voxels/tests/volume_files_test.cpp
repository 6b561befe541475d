#include <bit>

#include "engine/scriptapi/testing/tests/test_game.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

using testing::ElementsAre;

namespace {

// A volume whose columns are all filled up to the last layer.
std::vector<uint8_t> FilledErl(std::string_view mark, int n) {
    std::vector<uint8_t> bytes(mark.begin(), mark.end());
    const auto write = [&bytes](uint32_t value, int size) {
        for (int i = 0; i < size; i++) {
            bytes.push_back(static_cast<uint8_t>(value >> (8 * i)));
        }
    };
    write(n, 4);
    for (const float corner : {-1.0f, -2.0f, -3.0f, 4.0f, 5.0f, 6.0f}) {
        write(std::bit_cast<uint32_t>(corner), 4);
    }
    const bool isFirst = mark.starts_with("ERLv1.0"), isLast = mark.starts_with("ERLv1.2");
    for (int column = 0; column < n * n; column++) {
        write(2, 2);
        for (const int z : {0, n}) {
            write(z, 2);
            write(0xF00, isFirst || isLast ? 2 : 0);
            write(0, isFirst && z == 0 ? 1 : 0);
        }
    }
    return bytes;
}

} // namespace

// Smoothing takes from the corner what lies outside.
TEST(VolumeFiles, AllVersionsHoldTheSame) {
    for (const char* mark : {"ERLv1.0(c)GUX", "ERLv1.1(c)GUX", "ERLv1.2(c)GUX"}) {
        SCOPED_TRACE(mark);
        TestGame game;
        ASSERT_TRUE(SaveWholeFile(JoinPath(game.folder.Path(), "full.erl"), FilledErl(mark, 10)));
        EXPECT_THAT(game.Run("vector v; LOGi(volumLoad(3, \"full.erl\")); volumGetMax(3, v);"
                             "LOGall(v, volumGetDimension(3), volumPeek(3, 0, 0, 0),"
                             "volumPeek(3, 5, 5, 5), volumNew(0, 9), volumNew(0, 10));"),
                    ElementsAre("0", "4 5 6 10 82 255 -1 0"));
    }
}
