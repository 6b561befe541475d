#pragma once

// Handwritten signs to compare drawings with. Nearly all are made from a font of strokes, each with
// the slant, the proportions and the trembling of another hand. They fill 0 to 1 by their longer
// side.

#include <string_view>
#include <vector>

#include "engine/runtime/recognition/stroke_shapes.h"

// 13 hands wrote these 73 symbols.
constexpr std::string_view symbolAlphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789,.;:?!+-/*=";
constexpr int symbolSetCount = 13;
constexpr int symbolSampleCount = symbolSetCount * static_cast<int>(symbolAlphabet.size());

// Sample set * 73 + place in the alphabet.
std::vector<StrokeLine> SymbolSample(int sample);

constexpr int digitSampleCount = 72;
int DigitOfSample(int sample);
std::vector<StrokeLine> DigitSample(int sample);

// Any symbol by any hand, in about so many lines; for tests of what recognises them.
std::vector<StrokeLine> WriteSymbol(char symbol, int hand, int lines);
