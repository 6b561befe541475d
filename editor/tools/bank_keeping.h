#pragma once

// The banks outlive the editor in files, which all open editors fill: see engine/edit/files.

struct EditorProgram;

void ReadBankFiles(EditorProgram& program);

// After each frame: only the banks that this editor has filled since. A game may fill them as often
// as it likes, so they wait for its end. What can't be written is tried again every few seconds and
// when the editor ends.
void WriteBankFiles(EditorProgram& program, bool isEnding = false);

// Or emptied banks would come back. What another editor has stored there since is kept. False: a
// file could not be changed.
bool EmptyBankFiles(EditorProgram& program);
