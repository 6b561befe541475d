#pragma once

// Textures that the pointer chooses.

#include "editor/state/editor_program.h"

// A tab's share.
struct TextureChoice {
    // The menu "Options" works on the one that the pointer was on last in the strip of textures or
    // the gallery; -1: none, or the pointer went between them.
    int chosenTexture = -1;

    // The strip marks the current texture until a click in the view asks for another one.
    int markedTexture = -1;
    int currentTexture = -1; // when the strip was drawn last
    bool isSought = false;   // the strip has yet to scroll to the mark
};

inline int& ChosenTexture(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<TextureChoice>().chosenTexture;
}

inline void MarkInTextureStrip(EditorProgram& program, int texture) {
    TextureChoice& choice = CurrentEditor(program).shares.Get<TextureChoice>();
    choice.markedTexture = texture;
    choice.currentTexture = CurrentEditor(program).modes.currentTexture;
    choice.isSought = true;
}
