#pragma once

// A window over the view with the objects and textures of the projects in the folder Banks. One of
// them becomes the replicate.

#include <string>
#include <string_view>
#include <vector>

struct EditorProgram;

struct BankProject {
    std::string name, path;
};
// The lines of banklist.txt that aren't blank. Empty: there is no list.
std::vector<BankProject> ReadBankList(std::string_view folder);

// In each frame; the mode bankBrowserOpen shows it.
void DrawBankBrowser(EditorProgram& program);
