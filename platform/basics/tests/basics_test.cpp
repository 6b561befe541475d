#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <new>
#include <vector>

#include "platform/basics/convert.h"
#include "platform/basics/random.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_rows.h"

// Stored tables of the system hold these first numbers.
TEST(Random, KnownSequence) {
    RandomGenerator generator;
    for (const int expected : {41, 18467, 6334, 26500}) {
        EXPECT_EQ(NextRandom(generator), expected);
    }
}

// The sanitizers bring memory functions of their own, which end the program here.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
// More than any machine has, and a size that must not wrap when it is rounded up.
TEST(Memory, RefusesWhatIsTooLarge) {
    for (const size_t size : {~size_t{0} / 4, ~size_t{0} - 100}) {
        EXPECT_THROW(::operator delete(::operator new(size)), std::bad_alloc);
        constexpr std::align_val_t line{64};
        EXPECT_THROW(::operator delete(::operator new(size, line), line), std::bad_alloc);
    }
}
#endif

TEST(Memory, LiesAsItIsAskedTo) {
    for (const size_t size : {size_t{0}, size_t{100}, size_t{20} << 20}) {
        for (const size_t alignment : {size_t{64}, size_t{4096}, size_t{4} << 20}) {
            void* const block = ::operator new (size, std::align_val_t{alignment});
            EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % alignment, 0u) << size;
            ::operator delete (block, std::align_val_t{alignment});
        }
    }
}

TEST(Random, OperationTable) {
    const std::array<int32_t, 1000>& table = OperationRandomTable();
    EXPECT_THAT(std::vector(table.begin(), table.begin() + 5),
                testing::ElementsAre(13716, 19932, 25452, 2741, 4954));
}

TEST(TextNumbers, ReadsWhatPeopleWrite) {
    struct Case {
        const char* text;
        double value;
    };
    for (const Case& c :
         {Case{"  12.5px", 12.5}, Case{"+3", 3}, Case{"-1e3", -1000}, Case{"none", 7}, Case{"", 7},
          Case{"1e999", INFINITY}, Case{"1e-999", 0}, Case{".5", 0.5}, Case{"0.5e999", INFINITY},
          Case{"-1000e-999", 0}, Case{"nan", 7}, Case{"information", 7}, Case{"-", 7},
          Case{"+-1", 7}, Case{"-.5.5", -0.5}, Case{"5e", 5}}) {
        EXPECT_EQ(ParseDouble(c.text, 7), c.value) << c.text;
    }
    EXPECT_EQ(ParseDouble(std::string(400, '9') + "e-5"), INFINITY);
    EXPECT_EQ(ParseDouble("-0." + std::string(400, '0') + "1e5"), 0);
    EXPECT_EQ(ParseInt("99999999999"), INT32_MAX);
    std::string_view row = "1 -2.5 x";
    EXPECT_EQ(TakeDouble(row), 1.0);
    EXPECT_EQ(TakeDouble(row), -2.5);
    EXPECT_EQ(TakeDouble(row), std::nullopt);
    EXPECT_EQ(FormatFixed(0.0625, 3), "0.062");
    EXPECT_EQ(FormatShortest(0.1f), "0.1");
}

TEST(Convert, EveryFloatHasAnInteger) {
    EXPECT_EQ(TruncateToInt(-2.9), -2);
    EXPECT_EQ(TruncateToInt(NAN), INT32_MIN);
    EXPECT_EQ(TruncateToInt(1e20), INT32_MIN);
    EXPECT_EQ(TruncateToRange(1e20, 0, 255), 255);
    EXPECT_EQ(TruncateToRange(NAN, 0, 255), 0);
}

TEST(Texts, LongLinesGoOnInFurtherRows) {
    using testing::ElementsAre;
    EXPECT_THAT(BreakIntoRows("one two three\n\nfour", 9),
                ElementsAre("one two", "three", "", "four"));
    EXPECT_THAT(BreakIntoRows("a \u00e9\u00e9\u00e9\u00e9 b", 7),
                ElementsAre("a \u00e9\u00e9", "\u00e9\u00e9 b"));
    EXPECT_THAT(BreakIntoRows("\x80\x80", 1), ElementsAre("\x80", "\x80")) << "damaged text";
}
