#pragma once

// How an operation ends. It shows nothing itself: whoever runs it, a menu, a typed line or a
// script, decides what to do with the outcome.

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct Edit;       // edit.h
struct JobControl; // platform/jobs
struct Outcome;

using Operation = std::function<Outcome(Edit&)>;

// The long part of an operation. The scene is drawn meanwhile, and nobody changes it.
struct Work {
    std::function<void(JobControl&)> compute; // on another thread; sees only its own copies
    Operation place;                          // afterwards, on the thread that owns the scene
};

enum class OutcomeKind { Done, Refused, Cancelled, Question, Later };

struct [[nodiscard]] Outcome {
    OutcomeKind kind = OutcomeKind::Done;
    std::string tip = {};     // Done: shown at the pointer. Later: the caption of the progress.
    std::string message = {}; // shown in a box: a report, the reason of a refusal, a question
    std::string info = {};    // Done: for the information line
    std::vector<std::string> buttons = {}; // of a question
    Work work = {};
};

inline bool IsDone(const Outcome& outcome) {
    return outcome.kind == OutcomeKind::Done;
}

Outcome Done(std::string_view tip = {});
Outcome DoneWithMessage(std::string_view message);

// The editor takes back what the operation has changed until then. Games have no undo, so refuse
// before the first change where that is possible.
Outcome Refused(std::string_view message);
Outcome Cancelled(); // by the user, who needs no message

// The operation is run again from its start when the user has answered; see TakeAnswer. Scripts and
// replays take the first button, Escape takes the last.
Outcome Question(std::string_view text, std::vector<std::string> buttons);

Outcome Later(std::string_view caption, Work work);
// The same for two functions that share a record: compute(data, control), then place(edit, data).
template <class Data, class Compute, class Place>
Outcome Later(std::string_view caption, Data data, Compute compute, Place place) {
    const auto shared = std::make_shared<Data>(std::move(data));
    return Later(caption, {[shared, compute](JobControl& control) { compute(*shared, control); },
                           [shared, place](Edit& edit) { return place(edit, *shared); }});
}

// ---- Refusals that many operations have

Outcome NothingToDo();
Outcome NoFacesSelected();
Outcome NoVerticesSelected();
Outcome NoBankObjects();
Outcome TooManyFaces();
Outcome TooManyObjects(bool added);
Outcome NoBonesForClouds();
