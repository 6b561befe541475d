#include "engine/edit/core/outcome.h"

#include "engine/edit/core/fixed_messages.h"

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
    return Refused(nothingToDoMessage);
}

Outcome NoFacesSelected() {
    return Refused(selectFacesFirstMessage);
}

Outcome NoVerticesSelected() {
    return Refused(selectVerticesMessage);
}

Outcome NoBankObjects() {
    return Refused(noBankMessage);
}

Outcome TooManyFaces() {
    return Refused(limitMessage);
}

Outcome TooManyObjects(bool added) {
    return Refused(added ? "Number of -Additionnals- is overpassed."
                         : "Number of -World Objects- is overpassed.");
}

Outcome NoBonesForClouds() {
    return Refused("Point clouds can not have bones.");
}
