#include "engine/edit/core/outcome.h"

Outcome Done(std::string_view tip) {
    return {.kind = OutcomeKind::Done, .tip = std::string(tip)};
}

Outcome DoneWithMessage(std::string_view message) {
    return {.kind = OutcomeKind::Done, .message = std::string(message)};
}

Outcome Refused(std::string_view message) {
    return {.kind = OutcomeKind::Refused, .message = std::string(message)};
}

Outcome Cancelled() {
    return {.kind = OutcomeKind::Cancelled};
}

Outcome Question(std::string_view text, std::vector<std::string> buttons) {
    return {
        .kind = OutcomeKind::Question, .message = std::string(text), .buttons = std::move(buttons)};
}

Outcome Later(std::string_view caption, Work work) {
    return {.kind = OutcomeKind::Later, .tip = std::string(caption), .work = std::move(work)};
}

Outcome NothingToDo() {
    return Refused("There is nothing to do with your selection.");
}

Outcome NoFacesSelected() {
    return Refused("You can not apply such operation without selection of faces.");
}

Outcome NoVerticesSelected() {
    return Refused("You can not apply such operation without select vertices.");
}

Outcome NoBankObjects() {
    return Refused("You must set up BANK objects first.");
}

Outcome TooManyFaces() {
    return Refused("You can not apply this without overpassing face and vertex limitation.");
}

Outcome TooManyObjects(bool added) {
    return Refused(added ? "Number of -Additionnals- is overpassed."
                         : "Number of -World Objects- is overpassed.");
}
