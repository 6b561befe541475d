#pragma once

// What a text pane shows of an effect's source, and of what the compiler says about it.

#include "editor/code/panes/text_pane.h"
#include "engine/text/shader_colouring.h"

constexpr TextEditorRules shaderSourceRules = {.searchMindsCase = true,
                                               .searchTakesLetters = true,
                                               .shortestFoundWord = 0,
                                               .searchCounts = false,
                                               .ctrlNavigates = false};

// Colours, the line with the error (counted from 0; -1: none) and the rest of the word at the
// cursor. A text that is read only is a message. The content speaks of the editor.
void ShowShaderText(TextPaneContent& content, const TextEditor& editor, int errorLine,
                    ShaderWordOrder order = ShaderWordOrder::Editor);
