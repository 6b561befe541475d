#pragma once

// What a boolean operation is asked for, and how it went.

#include "platform/jobs/jobs.h"

enum class BooleanOutcome {
    Cut,   // the surfaces cross
    Apart, // they don't: each connected part is kept whole or not at all, by where it lies
    Cancelled,
    TooManyFaces, // there would be more than mostNewFaces
};

// The arguments of BooleanMergeObjects and SplitObjectByObject.
struct BooleanRequest {
    int mode = 1;
    float orientation = 1;
    float scale = 0;
    bool exact = true;
    JobControl* control = nullptr;
};
