#pragma once

// The editor's modes as bits, for conditions that name many of them:
//
//     if (!InAnyMode(program, Mode::Game | Mode::Typing)) ...

struct EditorProgram;

namespace Mode {
enum : unsigned {
    None = 0,
    Game = 1 << 0,
    Module = 1 << 1,
    Working = 1 << 2,  // long work runs, or a project is being opened
    Rendered = 1 << 3, // baked light is shown
    Added = 1 << 4,    // added objects are edited
    Multiple = 1 << 5,
    Faces = 1 << 6,
    Vertices = 1 << 7,
    FaceCreation = 1 << 8,
    Lights = 1 << 9,
    Vegetals = 1 << 10,
    Shape = 1 << 11,
    Paths = 1 << 12,
    Bend = 1 << 13,
    Stretch = 1 << 14,
    PasteVegetals = 1 << 15,
    PasteAdded = 1 << 16,
    Spray = 1 << 17,
    Mapper = 1 << 18,
    Brush = 1 << 19,
    Sculpt = 1 << 20,
    TagMapping = 1 << 21,
    GizmoDrag = 1 << 22,
    CodeEditor = 1 << 23, // of scripts or of effects
    CommandLine = 1 << 24,
    BankBrowser = 1 << 25,
    Gallery = 1 << 26,    // of textures
    StockStrip = 1 << 27, // of the banks or the replicates

    Deforming = Bend | Stretch,
    Pasting = PasteVegetals | PasteAdded,
    MeshParts = Faces | Vertices | FaceCreation,
    Typing = CodeEditor | CommandLine,
    Covering = BankBrowser | Gallery | StockStrip, // the objects aren't seen
    Locked = Game | Module | Working,              // the project can't be edited
};
}

// Those of the shown tab.
unsigned ActiveModes(EditorProgram& program);
inline bool InAnyMode(EditorProgram& program, unsigned modes) {
    return (ActiveModes(program) & modes) != 0;
}

// Before a project is opened, or a new one begun: no tool goes on in it, and all its objects are
// drawn.
void ResetEditModes(EditorProgram& program);
void EndCurveAndStretchModes(EditorProgram& program);
