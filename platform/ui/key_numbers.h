#pragma once

// Finds a key's number from what the window system says about it.

struct NativeKey {
    unsigned symbol = 0; // X keysym under the current modifiers; 0: unknown
    int scanCode = 0;    // place of the key; 0: unknown
    int qtKey = 0;       // Qt::Key, for systems that tell nothing else
    // Ctrl and Shift are held, and Num Lock is on. Shift alone makes arrows of the pad's digits,
    // but such a combination means the digit.
    bool meansPadDigit = false;
};

// An entry of KeyTable::keyStates, or 0. Letters follow the user's layout, digits and signs their
// place on the keyboard, so that they stay the same whatever Shift makes of them.
int KeyNumber(const NativeKey& key);
