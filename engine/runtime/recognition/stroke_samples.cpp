#include "engine/runtime/recognition/stroke_samples.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <span>

#include "platform/basics/random.h"

namespace {

// The ways of the pen: for each point its x and y, 0 to 9, downwards. A part behind a blank goes on
// where the last one ended, or the pen is lifted. Parts that begin with ~ are curves. Several ways
// to write a symbol stand behind each other with | between them.
struct Glyph {
    char symbol;
    std::string_view ways;
};

constexpr Glyph font[] = {
    {'A', "094089 2565|0940 4089 2565"},
    {'B', "0009 ~0050625404 ~0465785909|0900 ~0050625404 ~0465785909"},
    {'C', "~82501205185987"},
    {'D', "0009 ~005184774909|0900 ~005184774909"},
    {'E', "70000979 0454|0009 0070 0454 0979"},
    {'F', "700009 0454|0009 0070 0454"},
    {'G', "~82501205185987 878555"},
    {'H', "0009 0484 8089"},
    {'I', "4049"},
    {'J', "6066 ~66583907"},
    {'K', "0009 700579|0009 7005 0579"},
    {'L', "000969"},
    {'M', "0900458089|0009 00458089"},
    {'N', "09008980|0009 008980"},
    {'O', "~401104184978847140"},
    {'P', "0009 ~0050725505|0900 ~0050725505"},
    {'Q', "~401104184978847140 5689"},
    {'R',
     "0009 ~0050725505 0579|0900 ~0050725505 0579|~09000150624404 ~042569|0009 ~0040644404 0459"},
    {'S', "~81401244865908"},
    {'T', "0080 4049|4049 0080"},
    {'U', "~000629698680"},
    {'V', "004980"},
    {'W', "0029436980|0029406980|0029456980|~0007192937404659697880"},
    {'X', "0089 8009"},
    {'Y', "0044 804449|0044 8044 4449"},
    {'Z', "00800989"},
    {'a', "~714012052958 5871 717789"},
    {'b', "000906 ~063465683908"},
    {'c', "~72401205184977"},
    {'d', "~653406194967 676069"},
    {'e', "~05745011052978"},
    {'f', "~61402229 0454"},
    {'g', "~613002154561 ~61674908"},
    {'h', "000906 ~06346669"},
    {'i', "4349 4041"},
    {'j', "~53573908 5051"},
    {'k', "0009 630669"},
    {'l', "~303759"},
    {'m', "020904 ~04224449 4944 ~44628489"},
    {'n', "010904 ~04316369"},
    {'o', "~30020739676230"},
    {'p', "000902 ~023062552605"},
    {'q', "~613002154562 626069"},
    {'r', "010904 ~042151"},
    {'s', "~61301244664908"},
    {'t', "~30375978 0363"},
    {'u', "~0007295870 7079"},
    {'v', "003960"},
    {'w', "~00193944597980"},
    {'x', "0079 7009"},
    {'y', "0034 7019"},
    {'z', "00700979"},
    {'0', "~20030629565320"},
    {'1', "043039|4049"},
    {'2', "~0230624609 0979"},
    {'3', "~01406234 ~34664908|~02306134 ~34664908|~0130613465664908|006034 ~34664908"},
    {'4', "400676 5359|400676 4449|100555 5059"},
    {'5', "601004 ~0443664908|1004 ~0443664908 1060|601004 ~0434664908|~601004 ~0443664908"},
    {'6', "~50140739674507|~40020739675406|~6030020639675406"},
    {'7', "006029|006029 1555"},
    {'8', "~512002346739073451|~340220513407396734|~300234673907345130|~61300234673907345261"},
    {'9', "~6230022562 6259|~5120022452 5249|~613002245261573908|~5220022552 5239"},
    {',', "303609"},
    {'.', "~1001122110"},
    {';', "2021 ~252709"},
    {':', "0001 0809"},
    {'?', "~0230623537 3839"},
    {'!', "0006 0809"},
    {'+', "4048 0484"},
    {'-', "0080"},
    {'/', "6009"},
    {'*', "4048 0286 0682"},
    {'=', "0080 0484"},
};
static_assert(std::size(font) == symbolAlphabet.size());

// Part of a pen's way, as many points close to each other.
using Leg = std::vector<Vec2>;

// ---- From the font to legs

std::vector<std::string_view> Split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    while (true) {
        const size_t end = text.find(separator);
        parts.push_back(text.substr(0, end));
        if (end == std::string_view::npos) {
            return parts;
        }
        text.remove_prefix(end + 1);
    }
}

// A hand, as what it does to the points of the font.
struct Hand {
    float slant, width, turn; // turn in radians
    float tremble;
    RandomGenerator random;

    explicit Hand(int number) {
        random.state = static_cast<uint32_t>(number) * 2654435761u + 1;
        const auto within = [&](float most) { return most * (2 * NextRandomFraction(random) - 1); };
        for (int i = 0; i < 4; i++) {
            NextRandom(random); // the first numbers of like states are alike
        }
        slant = within(0.2f);
        width = 0.85f + within(0.25f);
        turn = within(0.08f);
        tremble = 0.35f;
    }

    Vec2 Place(char x, char y) {
        const auto at = [&](char digit) {
            return static_cast<float>(digit - '0') + tremble * (2 * NextRandomFraction(random) - 1);
        };
        const Vec2 point = {at(x), at(y)};
        const Vec2 slanted = {(point.x - slant * point.y) * width, point.y};
        return {slanted.x * std::cos(turn) - slanted.y * std::sin(turn),
                slanted.x * std::sin(turn) + slanted.y * std::cos(turn)};
    }
};

// Through all points, with soft bends.
Leg CurveThrough(const std::vector<Vec2>& points) {
    constexpr int stepsBetween = 12;
    const int last = static_cast<int>(points.size()) - 1;
    Leg leg = {points[0]};
    for (int i = 0; i < last; i++) {
        const Vec2 &a = points[i], &b = points[i + 1];
        const Vec2 before = i > 0 ? points[i - 1] : a, after = i + 2 <= last ? points[i + 2] : b;
        const Vec2 leaving = (b - before) * 0.5f, coming = (after - a) * 0.5f;
        for (int step = 1; step <= stepsBetween; step++) {
            const float t = static_cast<float>(step) / stepsBetween, t2 = t * t, t3 = t2 * t;
            leg.push_back(a * (2 * t3 - 3 * t2 + 1) + leaving * (t3 - 2 * t2 + t) +
                          b * (3 * t2 - 2 * t3) + coming * (t3 - t2));
        }
    }
    return leg;
}

std::vector<Leg> LegsOf(std::string_view way, Hand& hand) {
    std::vector<Leg> legs;
    std::string_view lastPoint;
    for (std::string_view part : Split(way, ' ')) {
        const bool isCurve = part.starts_with('~');
        part.remove_prefix(isCurve ? 1 : 0);
        std::vector<Vec2> points;
        for (size_t i = 0; i + 1 < part.size(); i += 2) {
            const bool goesOn = i == 0 && part.substr(0, 2) == lastPoint;
            points.push_back(goesOn ? legs.back().back() : hand.Place(part[i], part[i + 1]));
        }
        lastPoint = part.substr(part.size() - 2);
        if (isCurve) {
            legs.push_back(CurveThrough(points));
            continue;
        }
        for (size_t i = 0; i + 1 < points.size(); i++) {
            legs.push_back({points[i], points[i + 1]});
        }
    }
    return legs;
}

// ---- From legs to lines

float LengthOf(const Leg& leg) {
    float length = 0;
    for (size_t i = 0; i + 1 < leg.size(); i++) {
        length += Vec2Length(leg[i + 1] - leg[i]);
    }
    return length;
}

Vec2 PointAt(const Leg& leg, float way) {
    for (size_t i = 0; i + 1 < leg.size(); i++) {
        const Vec2 step = leg[i + 1] - leg[i];
        const float length = Vec2Length(step);
        if (way <= length && length > 0) {
            return leg[i] + step * (way / length);
        }
        way -= length;
    }
    return leg.back();
}

// Each leg gets one line, and the longest of them another one until all are used.
std::vector<StrokeLine> DivideLegs(const std::vector<Leg>& legs, int lineCount) {
    std::vector<float> lengths;
    std::ranges::transform(legs, std::back_inserter(lengths), LengthOf);
    std::vector<int> counts(legs.size(), 1);
    for (int left = lineCount - static_cast<int>(legs.size()); left > 0; left--) {
        size_t longest = 0;
        for (size_t i = 1; i < legs.size(); i++) {
            const auto lineOf = [&](size_t leg) {
                return lengths[leg] / static_cast<float>(counts[leg]);
            };
            longest = lineOf(i) > lineOf(longest) ? i : longest;
        }
        counts[longest]++;
    }
    std::vector<StrokeLine> lines;
    for (size_t i = 0; i < legs.size(); i++) {
        const auto pointAt = [&](int line) {
            const float share = static_cast<float>(line) / static_cast<float>(counts[i]);
            const Vec2 point =
                line == counts[i] ? legs[i].back() : PointAt(legs[i], lengths[i] * share);
            return Vec3{point.x, point.y, 0};
        };
        for (int line = 0; line < counts[i]; line++) {
            lines.push_back({pointAt(line), pointAt(line + 1)});
        }
    }
    NormaliseStrokes(lines, StrokeScale::KeepAspect);
    return lines;
}

// A pen that is recorded gives a point after about so much of its way.
int UsualLineCount(std::string_view ways) {
    constexpr float wayOfLine = 1.7f;
    constexpr int mostLines = 32;
    Hand steady(0);
    steady.tremble = 0;
    float length = 0;
    for (const Leg& leg : LegsOf(Split(ways, '|')[0], steady)) {
        length += LengthOf(leg);
    }
    return std::clamp(static_cast<int>(length / wayOfLine), 1, mostLines);
}

} // namespace

std::vector<StrokeLine> WriteSymbol(char symbol, int hand, int lines) {
    const auto glyph = std::ranges::find(font, symbol, &Glyph::symbol);
    if (glyph == std::end(font)) {
        return {};
    }
    const std::vector<std::string_view> ways = Split(glyph->ways, '|');
    Hand writer(hand);
    // The first way is the usual one.
    const size_t way = static_cast<size_t>(hand) % (ways.size() + 1) % ways.size();
    return DivideLegs(LegsOf(ways[way], writer), lines);
}

namespace {

// The first sample of each kind was drawn by a person, point after point.
constexpr Vec2 drawnOne[] = {{0, 0.492f},      {0.326f, 0.326f}, {0.647f, 0.163f},
                             {1, 0},           {0.973f, 0.213f}, {0.842f, 0.409f},
                             {0.804f, 0.607f}, {0.859f, 0.804f}, {0.94f, 1}};
constexpr Vec2 drawnA[] = {{0, 1},           {0, 0.91f},       {0.036f, 0.714f}, {0.084f, 0.526f},
                           {0.145f, 0.307f}, {0.211f, 0.177f}, {0.352f, 0},      {0.43f, 0.164f},
                           {0.49f, 0.37f},   {0.526f, 0.526f}, {0.566f, 0.695f}, {0.587f, 0.8f},
                           {0.594f, 0.876f}};
constexpr Vec2 drawnBarOfA[] = {
    {0.103f, 0.438f}, {0.316f, 0.429f}, {0.45f, 0.429f}, {0.51f, 0.429f}};

std::vector<StrokeLine> DrawnLines(std::initializer_list<std::span<const Vec2>> strokes) {
    std::vector<StrokeLine> lines;
    for (const std::span<const Vec2> points : strokes) {
        for (size_t i = 0; i + 1 < points.size(); i++) {
            const Vec2 &from = points[i], &to = points[i + 1];
            lines.push_back({{from.x, from.y, 0}, {to.x, to.y, 0}});
        }
    }
    return lines;
}

} // namespace

std::vector<StrokeLine> SymbolSample(int sample) {
    if (sample == 0) {
        return DrawnLines({drawnA, drawnBarOfA});
    }
    const Glyph& glyph = font[sample % std::size(font)];
    const int set = sample / static_cast<int>(std::size(font));
    return WriteSymbol(glyph.symbol, set, UsualLineCount(glyph.ways));
}

namespace {

constexpr std::string_view sampleDigits =
    "111116222333344444555566675777888999900217595516667699622996267949267777";
static_assert(sampleDigits.size() == digitSampleCount);

constexpr std::array<uint8_t, digitSampleCount> sampleLineCounts = {
    8,  6,  7,  7,  3,  8,  10, 10, 12, 11, 12, 13, 11, 10, 11, 16, 10, 13, 14, 13, 10, 10, 13, 12,
    12, 10, 11, 12, 10, 11, 15, 16, 17, 12, 14, 11, 10, 11, 10, 10, 9,  8,  7,  14, 9,  9,  7,  10,
    10, 8,  10, 8,  9,  7,  10, 8,  7,  9,  9,  9,  9,  8,  7,  9,  12, 13, 10, 10, 13, 14, 14, 13};

} // namespace

int DigitOfSample(int sample) {
    return sampleDigits[sample] - '0';
}

std::vector<StrokeLine> DigitSample(int sample) {
    if (sample == 0) {
        return DrawnLines({drawnOne});
    }
    return WriteSymbol(sampleDigits[sample], 100 + sample, sampleLineCounts[sample]);
}
