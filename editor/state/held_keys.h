#pragma once

// The keys that choose a variant of a command. They are read once, when it is posted.

struct HeldKeys {
    bool shift = false; // either one
    bool ctrl = false;
    bool alt = false;
    bool space = false;
    bool enter = false;
    bool rightShift = false; // for the few commands that tell the two sides apart
    bool rightCtrl = false;
};
