#pragma once

// A pane that shows a script with what the system knows about it: its sections and blocks, and
// proposals for the word at the cursor.
//
//     ShowScriptText(view, outline, editor, errors);
//     LayoutTextPane(view.pane, canvas, editor, box, zoom, pixelsPerPoint);
//     DrawTextPane(view.pane, canvas, editor, seconds);
//     RunScriptPane(view, outline, editor, canvas, input, true);

#include <string_view>
#include <vector>

#include "editor/code/panes/text_pane.h"
#include "engine/text/completion_list.h"
#include "engine/text/script_structure.h"

struct EditorInput;
struct KeyEvent;
struct ScriptApi;
struct ScriptErrorLine;

// Of one text.
struct ScriptOutline {
    ScriptStructure structure;
    bool sectionListOpen = false;
    int sectionListTop = 0;
};

// Of the place where texts are shown.
struct ScriptPane {
    TextPane pane;
    ScriptWords words;
    CompletionList completions;
    size_t shortestHintedWord = 1;
    std::string_view hintless = "{}\"'(),."; // there are no hints before such a character
    // Few hints, and only for a word that is being typed: of others nothing but what they are, as a
    // click on a hint changes the text, and the lines below are in reach.
    bool hintsAreBrief = false;
    bool showsFunctionType = false; // in the corner, with the function at the cursor
    bool hintsEnabled = true, hintsDismissed = false;
    int hintScroll = 0;
    std::vector<const CompletionEntry*> hints; // for the word at the cursor
};

// All that the script API offers, with the descriptions that ship with the program. The API has to
// stay.
void LearnScriptApi(ScriptPane& view, const ScriptApi& api, std::string_view programFolder);

// Fills view.pane.content, which speaks of the records until the frame is drawn.
void ShowScriptText(ScriptPane& view, ScriptOutline& outline, const TextEditor& editor,
                    const std::vector<ScriptErrorLine>& errors);

// What lies over the text. It draws, and takes the mouse unless another one has it.
void RunScriptPane(ScriptPane& view, ScriptOutline& outline, TextEditor& editor, Canvas& canvas,
                   EditorInput& input, bool takesMouse, float alpha = 1);

// False: the key means nothing here. F9 shows and hides the proposals.
bool PressScriptPaneKey(ScriptPane& view, ScriptOutline& outline, TextEditor& editor,
                        const KeyEvent& event, bool shift, bool ctrl, double seconds);
