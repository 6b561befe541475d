// Keywords that set the attributes of the current object.

#include "engine/edit/lines/keyword.h"
#include "engine/edit/objects/attributes.h"

namespace {

Outcome SetAttribute(Edit& edit, const KeywordCall& call) {
    const int status = call.Int(0, -1);
    return status >= 0 ? SetObjectAttribute(edit, status) : NothingToDo();
}

Outcome SetEnvMapping(Edit& edit, const KeywordCall& call) {
    return SetObjectEnvMapping(edit, call.Int(0) != 0);
}

constexpr Keyword rows[] = {{"ATTR", "N", SetAttribute}, {"ENV", "N", SetEnvMapping}};

} // namespace

std::span<const Keyword> AttributeKeywords() {
    return rows;
}
