#pragma once

// The rows of the operation language. Each subject has a file of them, which ends in one function
// that keyword_files.inc names:
//
//     Outcome Scale(Edit& edit, const KeywordCall& call) {
//         return ScaleObjects(edit, {.factor = call.Float(0, 1)});
//     }
//     constexpr Keyword rows[] = {
//         {"SCALE MUL", Scale, 0, "FACTOR"},
//         {"INVNORMALS", InvertNormals}, // an operation without options is its own handler
//     };
//     std::span<const Keyword> TransformKeywords() { return rows; }
//
// A handler only turns words into options. The line itself goes into the journal.

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/edit/core/edit.h"

struct KeywordCall {
    std::vector<std::string> words; // those behind the phrase
    int level = 0;                  // of the row

    // A word that is missing is empty; one that is no number gives the value that stands in.
    std::string_view Word(int index) const;
    int Int(int index, int valueIfNone = 0) const;
    float Float(int index, float valueIfNone = 0) const;
    Vec3 Point(int firstIndex) const;
    // A name of a file or node, without the parentheses that keep it one word.
    std::string_view Name(int index) const;
    bool Has(std::string_view word) const;
    // The same with its numbers alone. Journals name some of them by words before them, as in
    // "GRID XYZ 2 0 2 PC 50"; people leave those out.
    KeywordCall Numbers() const;
};

// A function with or without the call.
class KeywordHandler {
public:
    constexpr KeywordHandler(Outcome (*function)(Edit&, const KeywordCall&)) : withCall(function) {}
    constexpr KeywordHandler(Outcome (*function)(Edit&)) : plain(function) {}

    Outcome operator()(Edit& edit, const KeywordCall& call) const {
        return plain != nullptr ? plain(edit) : withCall(edit, call);
    }

private:
    Outcome (*withCall)(Edit&, const KeywordCall&) = nullptr;
    Outcome (*plain)(Edit&) = nullptr;
};

// For keywords that take the current object also while several are selected.
Outcome RunOnCurrent(KeywordHandler handler, Edit& edit, const KeywordCall& call);
template <auto handler>
Outcome OnCurrent(Edit& edit, const KeywordCall& call) {
    return RunOnCurrent(handler, edit, call);
}

struct Keyword {
    // The words that a line begins with. The longest phrase that fits is taken, so "REDUCE" and
    // "REDUCE MORE EDGES" can both be rows, also in different files.
    std::string_view phrase;
    KeywordHandler run;
    int level = 0; // rows that differ in a number share `run`
    // Their names, as the command line offers them; needed where operation_syntax.cpp lacks the
    // phrase.
    std::string_view arguments = {};
};

// All rows, by phrase.
std::span<const Keyword> AllKeywords();
