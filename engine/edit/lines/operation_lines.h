#pragma once

// The operation language: a keyword and its words on one line, such as "ROT X 90". Users type
// lines, scripts run them, and the journal is made of them.

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/edit/core/edit.h"

// Runs the line and writes it into the journal. One that names no operation is refused.
Outcome ExecuteOperationCommand(Edit& edit, std::string_view line);

bool NamesOperation(std::string_view line);

// Runs each line to its end, whatever becomes of the others. Returns the reasons of refusals.
std::vector<std::string> RunOperationLines(Edit& edit, std::span<const std::string> lines);

// Empties the scene of objects, lamps and plants, and builds it again from the journal, which stays
// as it is. Lines that are refused are reported.
Outcome ReplayOperationJournal(Edit& edit);

// Each blank ends a word, so two give an empty one; blanks inside parentheses don't. Tabs and line
// ends are dropped.
std::vector<std::string> SplitCommandWords(std::string_view line);

// Drops the lines "UNDO" of stored journals together with the operations that they took back.
void CompactOperationJournal(OperationJournal& journal);
