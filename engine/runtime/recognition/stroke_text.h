#pragma once

// Reads drawings as handwritten text.

#include <memory>
#include <string>
#include <vector>

#include "engine/runtime/recognition/stroke_shapes.h"

// Symbols stand more than 10 units apart from left to right. Lines of one symbol follow each other.
struct SymbolLines {
    int begin = 0, end = 0;
};
std::vector<SymbolLines> SplitStrokeSymbols(std::span<const StrokeLine> lines);
int FindLastSymbolStart(std::span<const StrokeLine> lines);

// Whether a word goes on like this: hardly any has every pair of consonants.
bool IsPlausibleNextLetter(std::string_view text, char candidate);

// What the samples measure. They take a moment to build.
struct SymbolTemplate {
    StrokeFeatures features;
    StrokeAxes axes;
};
struct SymbolTemplates {
    std::vector<SymbolTemplate> templates;
    std::vector<CrossingSignature> signatures;
};
SymbolTemplates BuildSymbolTemplates(int probes);

struct TextReading {
    std::string_view format; // "AZ", "AZ09", "AZaz", "AZaz09" or "full": all symbols
    bool letterPlausibility = true;
    int probes = defaultPatternProbes;
};
// One character for each symbol, "A" for what is like none. Scripts may have changed the
// signatures since they were built.
std::string RecogniseStrokeText(std::span<const StrokeLine> lines,
                                std::span<const SymbolTemplate> templates,
                                std::span<const CrossingSignature> signatures,
                                const TextReading& reading);
