#pragma once

// The texture that the menu "Options" works on: the one that the pointer was on last in the strip
// of textures or the gallery.

#include "editor/state/editor_program.h"

struct TextureChoice {
    int chosenTexture = -1; // its number; -1: none, or the pointer went between them
};

// Each tab has its own.
inline int& ChosenTexture(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<TextureChoice>().chosenTexture;
}
