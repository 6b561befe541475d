#pragma once

// The drawing that a script lends, and the keys that drawings are compared with.

#include "engine/runtime/recognition/stroke_text.h"
#include "engine/scriptapi/arguments/stroke_buffer.h"
#include "engine/scriptapi/arguments/variable_arguments.h"

constexpr int patternKeyCount = 2048;

// Stays from one game to the next.
struct PatternKeys {
    std::vector<CrossingSignature> signatures = std::vector<CrossingSignature>(patternKeyCount);
    std::vector<int16_t> affects = std::vector<int16_t>(patternKeyCount); // what keys stand for
    std::vector<SymbolTemplate> templates; // of the first signatures; empty: they aren't built
    int probes = defaultPatternProbes;
    bool letterPlausibility = true;
};

inline PatternKeys& KeysOf(const ScriptCall& call) {
    return SessionShare<PatternKeys>(call);
}

// As many lines as the argument says and the registered arrays hold.
std::vector<StrokeLine> DrawingOf(const ScriptCall& call, int countArgument);

// Leaves the scaled drawing for patternDrawlines.
void ShowDrawing(const ScriptCall& call, std::vector<StrokeLine> lines, StrokeScale scale);
