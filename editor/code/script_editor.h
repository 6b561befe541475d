#pragma once

// The editor of the project's four scripts, which lies over the 3D view. Its texts are the scene's:
// what is typed is there with the next frame, and what others write there is shown.

#include <array>
#include <string>
#include <string_view>

#include "editor/code/panes/script_pane.h"
#include "engine/text/script_templates.h"

struct EditorProgram;
struct KeyEvent;

constexpr int scriptSlotCount = 4;

// The tab's share. Each script keeps its cursor and its way back.
struct ScriptEditor {
    std::array<TextEditor, scriptSlotCount> slots;
    std::array<int, scriptSlotCount> savedRevisions = {-1, -1, -1, -1}; // that the scene has
    std::array<size_t, scriptSlotCount> savedSteps = {};                // of their undo
    ScriptOutline outline;                                              // of the shown script
    int outlinedSlot = -1;
};

// The program's share.
struct ScriptEditorView : ScriptPane {
    float shownPart = 0; // 0 hidden to 1 shown
    float flash = 0;     // 1 when another script is shown, then less
};

// The text of the script that is shown.
TextEditor& ShownScript(EditorProgram& program);

// Before scripts are read or compiled, so that the scene has what was typed. Each frame does it.
void SyncScriptTexts(EditorProgram& program);

// Also while it slides.
bool IsScriptEditorSeen(EditorProgram& program);
void ToggleScriptEditor(EditorProgram& program);
void ShowScriptLine(EditorProgram& program, int line); // counted from 0; opens the editor

// 0 to 3.
void SelectScriptSlot(EditorProgram& program, int slot);

// As F7, or F8 for a program that is checked while it runs. During a game only the function at the
// cursor is compiled, and the game goes on with it.
void CompileFromEditor(EditorProgram& program, bool isDebug);

// For the menu of the editor.
void PasteScriptTemplate(EditorProgram& program, const ScriptTemplate& parts,
                         std::string_view sectionName);
void PasteIntoScript(EditorProgram& program, std::string_view text);
void GoToScriptDefinition(EditorProgram& program); // of the marked word

// For every key event, before the shortcuts. True: the editor has taken it.
bool HandleScriptEditorKey(EditorProgram& program, const KeyEvent& event);
// In every frame, with the other flat drawing. It also serves the mouse.
void DrawScriptEditor(EditorProgram& program);

// The wheel with Ctrl changes the size of the letters, for all editors of code.
void ZoomCode(EditorProgram& program, const TextPane& pane);
