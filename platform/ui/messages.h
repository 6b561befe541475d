#pragma once

// Ready-made dialogs: messages, questions and file choosers. They return at once; like every dialog
// they can be reached through TopDialog.

#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct MessageDescription {
    std::string_view title = "Attention";
    std::string_view text;
    std::vector<std::string> buttons = {"Ok"}; // the last one also answers Escape
};

// The answer is the button's index. Messages shown while another one is open wait for their turn.
void ShowMessage(const MessageDescription& message, std::function<void(int button)> answered = {});

enum class FileChoice { Open, OpenSeveral, Save, Folder };

struct FileFilter {
    std::string label;    // "Pictures"
    std::string patterns; // "*.png *.jpg", in any letter case
};

struct FileQuestion {
    FileChoice choice = FileChoice::Open;
    std::string_view title;
    std::string_view folder; // where it starts
    std::string_view name;   // proposed name
    std::vector<FileFilter> filters;
};

// Gives the chosen paths; none when the user gave up. Asks before a save replaces a file.
void AskForFile(const FileQuestion& question,
                std::function<void(const std::vector<std::string>& paths)> answered);
