#pragma once

// Ready-made dialogs: messages, questions and file choosers. They return at once.

#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct MessageDescription {
    std::string_view title = "Attention";
    std::string_view text = {};
    std::vector<std::string> buttons = {"Ok"}; // the last one also answers Escape
    int defaultButton = 0;                     // answers Return; never one that loses work
};

// The answer is the button's index. A message waits for its turn while another one is open. It is a
// dialog (see TopDialog) whose buttons are 1, 3, 4 ... and for the last of several 2.
void ShowMessage(const MessageDescription& message, std::function<void(int button)> answered = {});

enum class FileChoice { Open, OpenSeveral, Save, Folder };

struct FileFilter {
    std::string label = {};    // "Pictures"
    std::string patterns = {}; // "*.png *.jpg", in any letter case
};

struct FileQuestion {
    FileChoice choice = FileChoice::Open;
    std::string_view title = {};
    std::string_view folder = {}; // where it starts
    std::string_view name = {};   // proposed name
    std::vector<FileFilter> filters = {};
};

// Gives the chosen paths; none when the user gave up. Asks before a save replaces a file.
void AskForFile(const FileQuestion& question,
                std::function<void(const std::vector<std::string>& paths)> answered);

// Answers the open file question in the user's place. For tests. False: none is open.
bool AnswerFileQuestion(const std::vector<std::string>& paths);
