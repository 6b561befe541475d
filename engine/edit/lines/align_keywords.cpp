// Keywords that line objects up.

#include "engine/edit/lines/keyword.h"
#include "engine/edit/objects/alignment.h"

namespace {

Outcome AlignSmallest(Edit& edit, const KeywordCall& call) {
    return AlignSecondObject(edit, {.axis = call.level});
}

Outcome AlignLargest(Edit& edit, const KeywordCall& call) {
    return AlignSecondObject(edit, {.axis = call.level, .largest = true});
}

constexpr Keyword rows[] = {
    {"ALIGNX", AlignSmallest, 0},       {"ALIGNY", AlignSmallest, 1}, {"ALIGNZ", AlignSmallest, 2},
    {"ALIGNMX", AlignLargest, 0},       {"ALIGNMY", AlignLargest, 1}, {"ALIGNMZ", AlignLargest, 2},
    {"ALIGNGROUND", AlignKeysOnGround},
};

} // namespace

std::span<const Keyword> AlignKeywords() {
    return rows;
}
