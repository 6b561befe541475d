#pragma once

// Copies of unsaved work, which only a crash leaves behind.
//
// They lie in a folder of this process below folders.backups: for each tab with changes a project
// and the notes that it has no room for. A job writes them from a snapshot, so nobody waits. They
// begin after half of the steps that settings.backupsFrequency allows to be lost: the others may be
// done while the job writes. Fewer steps wait for a minute.

#include "platform/system/machine.h"

struct EditorProgram;
struct Session;

// After each frame: writes what is due, and removes what was saved or closed meanwhile.
void KeepTemporaryBackups(EditorProgram& program, double seconds = ClockSeconds());

// When the system ends the program: writes all that is unsaved, and leaves it to the next editor.
void LeaveTemporaryBackups(EditorProgram& program);

// Before a game starts, which changes the scene: its scripts can be edited meanwhile.
void KeepSceneBeforeGame(Session& session);

// Asks whether to open what crashed editors have left. It is unsaved work again then, in tabs of
// its own; what can't be opened stays for the next editor.
void OfferLostWork(EditorProgram& program);
