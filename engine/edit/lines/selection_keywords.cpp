// Keywords that select faces and vertices. The mouse writes them into the journal.

#include "engine/edit/lines/keyword.h"
#include "engine/edit/meshes/part_tags.h"

namespace {

std::vector<int> Numbers(const KeywordCall& call) {
    std::vector<int> numbers;
    for (int i = 0; i < std::ssize(call.words); i++) {
        numbers.push_back(call.Int(i, -1));
    }
    return numbers;
}

Outcome Tag(Edit& edit, const KeywordCall& call) {
    return TagParts(edit, Numbers(call));
}

Outcome Untag(Edit& edit, const KeywordCall& call) {
    return UntagParts(edit, Numbers(call));
}

Outcome TagConnected(Edit& edit, const KeywordCall& call) {
    return TagConnectedPart(edit, call.Int(0, -1), call.level != 0);
}

constexpr Keyword rows[] = {
    {"TAG", "[LIST]", Tag},
    {"UNTAG", "[LIST]", Untag},
    {"TAGALL", "", TagAllParts},
    {"TAGCLOSE", "NUM", TagConnected, 0},
    {"FULLTAGCLOSE", "NUM", TagConnected, 1},
};

} // namespace

std::span<const Keyword> SelectionKeywords() {
    return rows;
}
