#include <gtest/gtest.h>

#include <numeric>

#include "engine/runtime/recognition/stroke_samples.h"
#include "engine/runtime/recognition/stroke_text.h"

namespace {

constexpr int fewProbes = 500;

const SymbolTemplates& Templates() {
    static const SymbolTemplates templates = BuildSymbolTemplates(fewProbes);
    return templates;
}

// As on a screen, each symbol 60 wide.
std::vector<StrokeLine> Write(std::string_view text, int hand) {
    constexpr float size = 60, apart = 90;
    std::vector<StrokeLine> lines;
    for (size_t i = 0; i < text.size(); i++) {
        for (const StrokeLine& line : WriteSymbol(text[i], hand, 20)) {
            const Vec3 place = {apart * static_cast<float>(i), 100, 0};
            lines.push_back({line.start * size + place, line.end * size + place});
        }
    }
    return lines;
}

std::string Read(const std::vector<StrokeLine>& lines, std::string_view format, bool plausibly) {
    return RecogniseStrokeText(lines, Templates().templates, Templates().signatures,
                               {format, plausibly, fewProbes});
}

// Hands that wrote no samples.
TEST(Recognition, ReadsOtherHands) {
    struct Case {
        std::string_view format, symbols;
        int fewestRight; // per cent
    };
    for (const Case& c : {Case{"AZ", symbolAlphabet.substr(0, 26), 90},
                          Case{"AZ09", symbolAlphabet.substr(52, 10), 85}}) {
        SCOPED_TRACE(c.format);
        int right = 0, all = 0;
        std::string misread;
        for (int hand = 1000; hand < 1020; hand++) {
            for (const char symbol : c.symbols) {
                const std::string read = Read(Write({&symbol, 1}, hand), c.format, false);
                right += read[0] == symbol ? 1 : 0;
                misread += read[0] == symbol ? "" : std::string{symbol, read[0], ' '};
                all++;
            }
        }
        EXPECT_GE(100 * right, c.fewestRight * all) << misread;
    }
}

// Drawn by people, and not from the font of the samples.
TEST(Recognition, ReadsOtherWaysToWrite) {
    struct Case {
        char symbol;
        std::vector<std::vector<Vec2>> strokes;
    };
    for (const Case& c : {
             Case{'3', {{{5, 0}, {60, 0}, {30, 38}, {60, 55}, {62, 80}, {35, 99}, {0, 90}}}},
             Case{'4', {{{40, 0}, {0, 65}, {65, 65}}, {{45, 40}, {45, 99}}}},
             Case{'7', {{{0, 0}, {60, 0}, {25, 99}}, {{10, 50}, {55, 50}}}},
             Case{'5',
                  {{{15, 0}, {8, 45}, {45, 42}, {60, 65}, {45, 95}, {5, 95}}, {{15, 0}, {60, 3}}}},
             Case{'6',
                  {{{55, 5},
                    {30, 20},
                    {10, 50},
                    {8, 80},
                    {30, 99},
                    {55, 85},
                    {55, 60},
                    {35, 48},
                    {12, 65}}}},
             Case{'8',
                  {{{30, 0},
                    {10, 20},
                    {30, 45},
                    {55, 75},
                    {30, 99},
                    {5, 75},
                    {30, 45},
                    {50, 20},
                    {30, 0}}}},
             Case{'9', {{{50, 25}, {28, 0}, {5, 25}, {28, 48}, {50, 25}, {45, 99}}}},
             Case{'R', {{{5, 0}, {5, 99}}, {{0, 5}, {45, 3}, {50, 40}, {8, 50}, {55, 99}}}},
             Case{'W',
                  {{{0, 0},
                    {10, 50},
                    {20, 99},
                    {30, 55},
                    {40, 10},
                    {52, 55},
                    {65, 99},
                    {78, 50},
                    {90, 0}}}},
         }) {
        std::vector<StrokeLine> lines;
        for (const std::vector<Vec2>& stroke : c.strokes) {
            for (size_t i = 1; i < stroke.size(); i++) {
                const Vec2 &from = stroke[i - 1], &to = stroke[i];
                lines.push_back({{from.x, from.y, 0}, {to.x, to.y, 0}});
            }
        }
        EXPECT_EQ(Read(lines, "AZ09", false), std::string(1, c.symbol));
    }
}

TEST(Recognition, Samples) {
    for (int i = 0; i < symbolSampleCount; i++) {
        const int count = static_cast<int>(SymbolSample(i).size());
        EXPECT_TRUE(count >= 1 && count <= 32) << i;
    }
    int lines = 0;
    for (int i = 0; i < digitSampleCount; i++) {
        lines += static_cast<int>(DigitSample(i).size());
    }
    EXPECT_EQ(lines, 751);
}

TEST(Recognition, SymbolsOfDrawing) {
    const std::vector<StrokeLine> lines = Write("AB", 3);
    EXPECT_EQ(SplitStrokeSymbols(lines).size(), 2u);
    EXPECT_EQ(FindLastSymbolStart(lines), 20);
    EXPECT_EQ(FindLastSymbolStart(std::span(lines).first(20)), 0);
    EXPECT_EQ(FindLastSymbolStart({}), 0);
    const auto twoStrokes = [](float gap) {
        return std::vector<StrokeLine>{
            {{0, 0, 0}, {0, 5, 0}}, {{0, 5, 0}, {0, 9, 0}}, {{gap, 0, 0}, {gap, 9, 0}}};
    };
    EXPECT_EQ(SplitStrokeSymbols(twoStrokes(9)).size(), 1u);
    EXPECT_EQ(SplitStrokeSymbols(twoStrokes(11)).size(), 2u);
}

TEST(Recognition, PlausibleLetters) {
    struct Case {
        std::string_view text, accepted, refused;
    };
    for (const Case& c : {Case{"", "BZ4", ""}, Case{"B", "SLAa4", "CZ"}, Case{"ST", "SA", "RT"},
                          Case{"NT", "RS", "T"}, Case{"NL", "SP", "L"}, Case{"A", "QXE", ""},
                          Case{"Q", "A", "Z"}, Case{"7", "ZQ", ""}}) {
        SCOPED_TRACE(c.text);
        for (const char next : c.accepted) {
            EXPECT_TRUE(IsPlausibleNextLetter(c.text, next)) << next;
        }
        for (const char next : c.refused) {
            EXPECT_FALSE(IsPlausibleNextLetter(c.text, next)) << next;
        }
    }
}

// Dots and straight lines have no width or height to divide by.
TEST(Recognition, FlatDrawings) {
    const std::vector<StrokeLine> dot = {{{5, 5, 0}, {5, 5, 0}}}, line = {{{5, 5, 0}, {9, 5, 0}}};
    for (const auto& drawing : {dot, line, std::vector<StrokeLine>()}) {
        const CrossingSignature signature =
            StrokeCrossingSignature(drawing, fewProbes, StrokeScale::Stretched);
        EXPECT_EQ(std::accumulate(signature.begin(), signature.end(), 0), 11 * fewProbes);
        EXPECT_EQ(SignatureDistance(signature, signature), 0);
        EXPECT_EQ(Read(drawing, "AZ", true).size(), drawing.size());
    }
    EXPECT_EQ(StrokeFeatureCodes(line).selfCrossings, 0);
}

TEST(Recognition, Features) {
    const std::vector<StrokeLine> plus = {{{4, 0, 0}, {4, 8, 0}}, {{0, 4, 0}, {8, 4, 0}}};
    EXPECT_EQ(CountStrokeCrossings(plus), 1);
    EXPECT_EQ(StrokeFeatureCodes(plus).lifts, 1);
    EXPECT_EQ(StrokeFeatureCodes(plus).selfCrossings, 1);
    const std::vector<StrokeLine> corner = {{{0, 0, 0}, {0, 8, 0}}, {{0, 8, 0}, {3, 8, 0}}};
    EXPECT_EQ(CountStrokeCrossings(corner), 0);
    EXPECT_EQ(StrokeFeatureCodes(corner).corners, 2 | 8 | 32);
    const std::vector<StrokeLine> back = {
        {{0, 0, 0}, {0, 10, 0}}, {{0, 10, 0}, {6, 10, 0}}, {{6, 10, 0}, {1, 9.9f, 0}}};
    EXPECT_EQ(StrokeFeatureCodes(back).selfCrossings, 16);
    EXPECT_EQ(StrokeFeatureCodes(back).lifts, 16);
}

} // namespace
