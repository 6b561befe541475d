#include "engine/runtime/recognition/stroke_shapes.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "platform/basics/random_table.h"

namespace {

Vec2 Flat(const Vec3& v) {
    return {v.x, v.y};
}

struct FlatLine {
    Vec2 start, end;
};

float CrossOf(Vec2 a, Vec2 b) {
    return a.x * b.y - a.y * b.x;
}

// Where the lines cross, unless it is at an end of one.
std::optional<Vec2> FindCrossing(const FlatLine& a, const FlatLine& b) {
    constexpr float fromEnds = 0.001f;
    const Vec2 alongA = a.end - a.start, alongB = b.end - b.start;
    const float startSide = CrossOf(alongA, b.start - a.start);
    const float endSide = CrossOf(alongA, b.end - a.start);
    if (!(startSide * endSide < 0)) {
        return std::nullopt; // most pairs end here
    }
    const float startOfA = CrossOf(alongB, a.start - b.start);
    const float endOfA = CrossOf(alongB, a.end - b.start);
    const float onA = startOfA / (startOfA - endOfA), onB = startSide / (startSide - endSide);
    if (!(startOfA * endOfA < 0) || !(onA >= fromEnds && onA <= 1 - fromEnds) ||
        !(onB >= fromEnds && onB <= 1 - fromEnds)) {
        return std::nullopt;
    }
    return b.start + alongB * onB;
}

std::vector<FlatLine> NormalisedLines(std::span<const StrokeLine> lines, StrokeScale scale,
                                      Vec2& size) {
    std::vector<StrokeLine> normalised(lines.begin(), lines.end());
    size = NormaliseStrokes(normalised, scale);
    std::vector<FlatLine> flat;
    for (const StrokeLine& line : normalised) {
        flat.push_back({Flat(line.start), Flat(line.end)});
    }
    return flat;
}

bool IsNearAny(std::span<const Vec2> points, Vec2 point, float distance) {
    return std::ranges::any_of(points,
                               [&](Vec2 other) { return Vec2Length(other - point) < distance; });
}

Vec2 DirectionOf(const FlatLine& line) {
    Vec2 direction = line.end - line.start;
    Vec2Normalize(direction);
    return direction;
}

int CountCrossed(const FlatLine& probe, std::span<const FlatLine> lines) {
    return static_cast<int>(std::ranges::count_if(
        lines, [&](const FlatLine& line) { return FindCrossing(probe, line).has_value(); }));
}

// ---- Turns back

struct Turns {
    int count = 0;
    bool low = false, high = false;
};

// Follows the pen back from a line to one that it drew the other way close by. Returns that line;
// -1: there is none.
int FindLineBack(std::span<const FlatLine> lines, int from, int firstFree) {
    constexpr float longestJump = 0.3f; // squared
    constexpr float smallest = 0.05f, largest = 0.75f, mostOpposite = -0.7f;
    Vec2 min = lines[from].start, max = min;
    const auto include = [&](Vec2 point) {
        min = {std::min(min.x, point.x), std::min(min.y, point.y)};
        max = {std::max(max.x, point.x), std::max(max.y, point.y)};
    };
    include(lines[from].end);
    for (int i = from - 1; i >= firstFree; i--) {
        const Vec2 jump = lines[i + 1].start - lines[i].end;
        if (Vec2Dot(jump, jump) >= longestJump) {
            return -1;
        }
        include(lines[i].start);
        include(lines[i].end);
        const Vec2 size = max - min;
        if ((size.x > smallest || size.y > smallest) && size.x < largest && size.y < largest &&
            Vec2Dot(DirectionOf(lines[from]), DirectionOf(lines[i])) < mostOpposite) {
            return i;
        }
    }
    return -1;
}

Turns FindTurns(std::span<const FlatLine> lines, float height) {
    Turns turns;
    int firstFree = 0; // lines before a turn take no part in others
    for (int i = 1; i < static_cast<int>(lines.size()); i++) {
        const int back = FindLineBack(lines, i, firstFree);
        if (back < 0) {
            continue;
        }
        for (const FlatLine& line : lines.subspan(back, i - back)) {
            for (const float y : {line.start.y, line.end.y}) {
                turns.low |= y > 0.7f * height;
                turns.high |= y < 0.3f * height;
            }
        }
        turns.count++;
        firstFree = i;
    }
    return turns;
}

int CountSelfCrossings(std::span<const FlatLine> lines) {
    constexpr float mostParallel = 0.7f, apart = 0.05f;
    constexpr size_t mostPoints = 1024;
    std::vector<Vec2> points;
    for (size_t i = 0; i < lines.size(); i++) {
        for (size_t k = i + 1; k < lines.size(); k++) {
            const std::optional<Vec2> point = FindCrossing(lines[i], lines[k]);
            if (point && points.size() < mostPoints &&
                std::abs(Vec2Dot(DirectionOf(lines[i]), DirectionOf(lines[k]))) < mostParallel &&
                !IsNearAny(points, *point, apart)) {
                points.push_back(*point);
            }
        }
    }
    return static_cast<int>(points.size());
}

int CornerBits(Vec2 point, Vec2 size) {
    const bool left = point.x<0.17f * size.x, right = point.x> 0.83f * size.x;
    const bool top = point.y<0.17f * size.y, bottom = point.y> 0.83f * size.y;
    const bool middle = point.y > 0.35f * size.y && point.y < 0.65f * size.y;
    return (bottom && left ? 1 : 0) | (top && left ? 2 : 0) | (top && right ? 4 : 0) |
           (bottom && right ? 8 : 0) | (middle && right ? 16 : 0);
}

} // namespace

Vec2 NormaliseStrokes(std::span<StrokeLine> lines, StrokeScale scale) {
    constexpr float most = std::numeric_limits<float>::max();
    Vec2 min = {most, most}, max = {-most, -most};
    for (const StrokeLine& line : lines) {
        for (const Vec3& point : {line.start, line.end}) {
            min = {std::min(min.x, point.x), std::min(min.y, point.y)};
            max = {std::max(max.x, point.x), std::max(max.y, point.y)};
        }
    }
    const Vec2 size = max - min;
    const auto inverse = [](float length) { return length > 0 ? 1 / length : 1; };
    const float ofLonger = inverse(std::max(size.x, size.y));
    const Vec2 factor = scale == StrokeScale::KeepAspect ? Vec2{ofLonger, ofLonger}
                                                         : Vec2{inverse(size.x), inverse(size.y)};
    for (StrokeLine& line : lines) {
        for (Vec3* point : {&line.start, &line.end}) {
            point->x = (point->x - min.x) * factor.x;
            point->y = (point->y - min.y) * factor.y;
        }
    }
    return lines.empty() ? Vec2() : Vec2{size.x * factor.x, size.y * factor.y};
}

CrossingSignature StrokeCrossingSignature(std::span<const StrokeLine> lines, int probes,
                                          StrokeScale scale) {
    constexpr int farthestTurn = 5; // degrees
    constexpr float apart = 1.0f / 150;
    CrossingSignature signature = {};
    Vec2 size;
    const std::vector<FlatLine> upright = NormalisedLines(lines, scale, size);
    const Vec2 reach = scale == StrokeScale::Stretched ? Vec2{1, 1} : size;
    const Vec2 centre = reach * 0.5f;

    const auto table = RandomTable();
    std::vector<FlatLine> probeLines;
    size_t position = 0;
    const auto next = [&](float length) {
        const int value = table[position++ % table.size()] % 10000;
        return (static_cast<float>(value) * 0.0002f - 0.5f) * length;
    };
    for (int i = 0; i < std::min(probes, maximumPatternProbes); i++) {
        FlatLine& probe = probeLines.emplace_back();
        for (Vec2* point : {&probe.start, &probe.end}) {
            point->x = next(reach.x);
            point->y = next(reach.y);
        }
    }

    std::vector<FlatLine> turned = upright;
    for (int degrees = -farthestTurn; degrees <= farthestTurn; degrees++) {
        const auto turn = [&](Vec2 point) {
            Vec2 arm = point - centre;
            const float angle = static_cast<float>(degrees) * degreesToRadians;
            return centre + Vec2{arm.x * std::cos(angle) - arm.y * std::sin(angle),
                                 arm.x * std::sin(angle) + arm.y * std::cos(angle)};
        };
        std::ranges::transform(upright, turned.begin(), [&](const FlatLine& line) {
            return FlatLine{turn(line.start), turn(line.end)};
        });
        for (const FlatLine& probe : probeLines) {
            std::array<Vec2, 9> points;
            size_t count = 0;
            for (const FlatLine& line : turned) {
                const std::optional<Vec2> point = FindCrossing(probe, line);
                if (point && !IsNearAny({points.data(), count}, *point, apart)) {
                    points[count++] = *point;
                    if (count > signature.size()) {
                        break;
                    }
                }
            }
            if (count < signature.size()) {
                signature[count]++;
            }
        }
    }
    return signature;
}

float SignatureDistance(const CrossingSignature& measured, const CrossingSignature& key) {
    constexpr std::array<float, 8> weights = {3, 2, 1, 4, 8, 16, 32, 1};
    float all = 0;
    for (const int16_t count : measured) {
        all += count;
    }
    float sum = 0;
    for (size_t i = 0; i < weights.size(); i++) {
        const float difference = static_cast<float>(measured[i] - key[i]) / std::max(all, 1.0f);
        sum += weights[i] * difference * difference;
    }
    return 1000 * sum;
}

StrokeFeatures StrokeFeatureCodes(std::span<const StrokeLine> lines) {
    constexpr float liftedBeyond = 0.05f;
    if (lines.empty()) {
        return {};
    }
    Vec2 size;
    const std::vector<FlatLine> flat = NormalisedLines(lines, StrokeScale::KeepAspect, size);
    const FlatLine nearGround = {{0, 0.8f * size.y}, {size.x, 0.8f * size.y}};
    const FlatLine leftOfMiddle = {{0.4f * size.x, 0}, {0.4f * size.x, size.y}};
    const Turns turns = FindTurns(flat, size.y);

    StrokeFeatures features;
    features.probesCrossed = CountCrossed(nearGround, flat) + 32 * CountCrossed(leftOfMiddle, flat);
    features.selfCrossings = CountSelfCrossings(flat) + 16 * turns.count;
    features.lifts = (turns.low ? 16 : 0) + (turns.high ? 256 : 0);
    features.corners = CornerBits(flat[0].start, size) | CornerBits(flat.back().end, size) |
                       (size.x < 0.75f * size.y ? 32 : 0);
    for (size_t i = 1; i < flat.size(); i++) {
        if (Vec2Length(flat[i].start - flat[i - 1].end) > liftedBeyond) {
            features.lifts++;
            features.corners |= CornerBits(flat[i].start, size);
        }
    }
    return features;
}

StrokeAxes StrokePrincipalAxes(std::span<const StrokeLine> lines) {
    if (lines.empty()) {
        return {};
    }
    const float share = 0.5f / static_cast<float>(lines.size());
    Vec2 mean;
    for (const StrokeLine& line : lines) {
        mean += (Flat(line.start) + Flat(line.end)) * share;
    }
    Mat4 spread, axes;
    spread[0] = spread[5] = spread[10] = 0;
    for (const StrokeLine& line : lines) {
        for (const Vec3& point : {line.start, line.end}) {
            const Vec2 arm = Flat(point) - mean;
            spread[0] += arm.x * arm.x * share;
            spread[5] += arm.y * arm.y * share;
            spread[1] += arm.x * arm.y * share;
        }
    }
    spread[4] = spread[1];
    Mat4SymmetricEigenvectors(axes, spread);
    return {{axes[0], axes[1], axes[2]}, {axes[4], axes[5], axes[6]}};
}

int CountStrokeCrossings(std::span<const StrokeLine> lines) {
    int count = 0;
    for (size_t i = 0; i < lines.size(); i++) {
        const FlatLine line = {Flat(lines[i].start), Flat(lines[i].end)};
        for (const StrokeLine& other : lines.subspan(i + 1)) {
            count += FindCrossing(line, {Flat(other.start), Flat(other.end)}) ? 1 : 0;
        }
    }
    return count;
}
