#pragma once

// Poses the selected bone of the current figure by keys. X, Y or Z with the up and down arrows turn
// it, with W they move the whole figure, and the page keys change the bone's length. Q stores the
// pose in the current key, N goes on to the next one, and Enter asks for the bone's name. While no
// figure is current, X, Y and Z turn the selected objects.

struct EditorProgram;
struct KeyEvent;

// Whether the key was one of these. What a hold of keys changes is one undo step.
bool RunBoneEditKey(EditorProgram& program, const KeyEvent& event);
