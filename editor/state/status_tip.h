#pragma once

// How long the words beside the pointer stay, which ShowStatusText shows (requests.h). The name of
// a command goes by itself; a sentence, such as what got lost, waits for the next click or key.

#include <string_view>

struct EditorProgram;

bool IsSentence(std::string_view tip);

// With each click and key.
void EndSentence(EditorProgram& program);
