#pragma once

// The test that every dialog joins. With an Application in the test:
//
//   EXPECT_EQ(CheckDialog([&] { AskForTorus(program); }), "");
//
// A test that runs commands joins all their dialogs by calling LeaveDialogs after each. When the
// variable BRACKFEN_DIALOG_PICTURES names a folder, each dialog's picture is saved there under its
// title; QT_SCALE_FACTOR=1.5 or 2 shows other desktops.

#include <functional>
#include <string>

enum class LeaveBy { Ok, Forget };

// Photographs the open dialog and leaves it, and so with all that follow. One that doesn't take
// "Ok" as it stands is forgotten. Gives a line for each fault; none when all is well.
std::string LeaveDialogs(LeaveBy button);

// Opens it twice: for "Forget", then for "Ok".
std::string CheckDialog(const std::function<void()>& open);
