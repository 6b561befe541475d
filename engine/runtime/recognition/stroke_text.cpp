#include "engine/runtime/recognition/stroke_text.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/runtime/recognition/stroke_samples.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr std::string_view vowels = "AEIOUY";
constexpr std::string_view consonantPairs =
    "BL BB BR BS BV CQ CH CL CR CC CN CS FS LS DD DR DN DT ND SD LD RD FF FL FR GL GN GR GG KH KR "
    "LL LT LP MM MP MS MB NN NS NT NG NC NQ NK PP PL PS PT PD DS PR PH PN RR RC RS RM RN RT RV RG "
    "RH SS SP SH SC ST SM TT TS TR TL TH VN WH";

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}
char Capital(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}
bool IsVowel(char capital) {
    return vowels.find(capital) != std::string_view::npos;
}
bool IsConsonant(char capital) {
    return capital >= 'A' && capital <= 'Z' && !IsVowel(capital);
}

bool IsAllowed(char symbol, std::string_view format) {
    if (format == "full") {
        return true;
    }
    const bool known = format == "AZ" || format == "AZ09" || format == "AZaz" || format == "AZaz09";
    return known && ((symbol >= 'A' && symbol <= 'Z') ||
                     (symbol >= 'a' && symbol <= 'z' && format.starts_with("AZaz")) ||
                     (IsDigit(symbol) && format.ends_with("09")));
}

bool AreAlike(const StrokeFeatures& a, const StrokeFeatures& b) {
    return a.lifts == b.lifts && (a.probesCrossed == b.probesCrossed || a.corners == b.corners) &&
           std::abs(a.selfCrossings - b.selfCrossings) <= 1;
}

bool AreAlike(const StrokeAxes& a, const StrokeAxes& b) {
    constexpr float leastCosine = 0.666f;
    return Vec3Dot(a.first, b.first) > leastCosine && Vec3Dot(a.second, b.second) > leastCosine;
}

char RecogniseSymbol(std::span<const StrokeLine> lines, std::span<const SymbolTemplate> templates,
                     std::span<const CrossingSignature> signatures, const TextReading& reading,
                     std::string_view text) {
    const StrokeAxes axes = StrokePrincipalAxes(lines);
    const StrokeFeatures features = StrokeFeatureCodes(lines);
    const CrossingSignature signature =
        StrokeCrossingSignature(lines, reading.probes, StrokeScale::KeepAspect);
    char result = 'A';
    float best = 100000;
    for (size_t i = 0; i < std::min(templates.size(), signatures.size()); i++) {
        const char candidate = symbolAlphabet[i % symbolAlphabet.size()];
        if (!AreAlike(features, templates[i].features) || !AreAlike(axes, templates[i].axes) ||
            !IsAllowed(candidate, reading.format) ||
            (reading.letterPlausibility && !IsPlausibleNextLetter(text, candidate))) {
            continue;
        }
        if (const float distance = SignatureDistance(signature, signatures[i]); distance < best) {
            best = distance;
            result = candidate;
        }
    }
    return result;
}

} // namespace

std::vector<SymbolLines> SplitStrokeSymbols(std::span<const StrokeLine> lines) {
    constexpr float liftedBeyond = 0.025f, gap = 10;
    struct Range {
        float from, to;
        void Include(const StrokeLine& line) {
            from = std::min({from, line.start.x, line.end.x});
            to = std::max({to, line.start.x, line.end.x});
        }
    };
    const auto startRange = [&](int line) {
        Range range = {lines[line].start.x, lines[line].start.x};
        range.Include(lines[line]);
        return range;
    };
    const int count = static_cast<int>(lines.size());
    std::vector<SymbolLines> symbols;
    Range symbol = {};
    for (int begin = 0, end = 0; begin < count; begin = end) {
        Range stroke = startRange(begin);
        for (end = begin + 1; end < count; end++) {
            const Vec3 jump = lines[end].start - lines[end - 1].end;
            if (end > 1 && Vec2Length({jump.x, jump.y}) > liftedBeyond) {
                break;
            }
            stroke.Include(lines[end]);
        }
        if (symbols.empty() || stroke.from > symbol.to + gap || stroke.to < symbol.from - gap) {
            symbols.push_back({begin, end});
            symbol = stroke;
        } else {
            symbols.back().end = end;
            symbol = {std::min(symbol.from, stroke.from), std::max(symbol.to, stroke.to)};
        }
    }
    return symbols;
}

int FindLastSymbolStart(std::span<const StrokeLine> lines) {
    const std::vector<SymbolLines> symbols = SplitStrokeSymbols(lines);
    return symbols.empty() ? 0 : symbols.back().begin;
}

bool IsPlausibleNextLetter(std::string_view text, char candidate) {
    const char next = Capital(candidate);
    const auto isLetter = [](char capital) { return IsVowel(capital) || IsConsonant(capital); };
    if (text.empty() || !isLetter(next) || !isLetter(Capital(text.back()))) {
        return true;
    }
    const char last = Capital(text.back());
    if (IsVowel(last) || IsVowel(next)) {
        return true;
    }
    const char before = text.size() > 1 ? Capital(text[text.size() - 2]) : 'A';
    const bool followsNasal = before == 'M' || before == 'N';
    const bool mayPair = IsVowel(before) || (followsNasal && last != next);
    const bool isListed = consonantPairs.find(std::string{last, next}) != std::string_view::npos;
    return next == 'S' || (mayPair && isListed);
}

SymbolTemplates BuildSymbolTemplates(int probes) {
    SymbolTemplates built;
    built.templates.resize(symbolSampleCount);
    built.signatures.resize(symbolSampleCount);
    ParallelFor(symbolSampleCount, 8, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const std::vector<StrokeLine> lines = SymbolSample(i);
            built.templates[i] = {StrokeFeatureCodes(lines), StrokePrincipalAxes(lines)};
            built.signatures[i] = StrokeCrossingSignature(lines, probes, StrokeScale::KeepAspect);
        }
    });
    return built;
}

std::string RecogniseStrokeText(std::span<const StrokeLine> lines,
                                std::span<const SymbolTemplate> templates,
                                std::span<const CrossingSignature> signatures,
                                const TextReading& reading) {
    std::string text;
    for (const auto [begin, end] : SplitStrokeSymbols(lines)) {
        text += RecogniseSymbol(lines.subspan(begin, end - begin), templates, signatures, reading,
                                text);
    }
    return text;
}
