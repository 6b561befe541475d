#pragma once

// The journal lists what was done to a scene, as lines of the operation language that do it again
// (engine/edit/lines). An operation writes its line from its options, before or after it acts: the
// lines of one that is refused, cancelled or undone are taken back.

#include <string>
#include <string_view>
#include <vector>

#include "engine/math/vectors.h"

struct Edit;

using OperationJournal = std::vector<std::string>; // oldest first

// Tabs and line ends, as in an object's name, become their visible signs, so that the line stays
// one line wherever it is stored.
void JournalLine(Edit& edit, std::string_view line);
std::string UnescapeJournalText(std::string_view text);

// The keyword, and the values with a blank before each.
void JournalCommand(Edit& edit, std::string_view keyword, std::string_view arguments);
void JournalCommandInt(Edit& edit, std::string_view keyword, int value);
void JournalCommandInt2(Edit& edit, std::string_view keyword, int first, int second);
void JournalCommandInt3(Edit& edit, std::string_view keyword, int first, int second, int third);
void JournalCommandFloat(Edit& edit, std::string_view keyword, float value);
void JournalCommandFloat3(Edit& edit, std::string_view keyword, float x, float y, float z);
void JournalCommandVec3(Edit& edit, std::string_view keyword, const Vec3& point);

// With three decimals, or as many as it takes to read back as the same number.
std::string JournalNumber(float value);
