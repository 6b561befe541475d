#pragma once

// The one dialog for choosing files and folders: places, a path that can be typed, the files as a
// list or as thumbnails, and beside them a preview and the caller's own fields.
//
//   FileQuestion question = {.title = "Load OVQ", .folder = workFolder, .patterns = "*.ovq *.bank",
//                            .options = {CheckField("Objects only", options.objectsOnly)}};
//   const FileAnswer answer = co_await Ask(question);

#include <functional>
#include <string>
#include <vector>

#include "editor/dialog_kit/form.h"

enum class FileChoice { Open, OpenSeveral, Save, Folder };

struct FilePreview {
    RgbaPicture picture = {};
    std::string information = {};
};

// Makes the preview of a file, with a picture no larger than this. It runs on other threads, and so
// may use nothing but its arguments and copies of its own.
using PreviewMaker = std::function<FilePreview(const std::string& path, int longestSide)>;
FilePreview PreviewPictureFile(const std::string& path, int longestSide);

struct FileAnswer {
    std::vector<std::string> paths = {}; // none: forgotten
    int button = -1;                     // index in FileQuestion::buttons
    std::string folder = {};             // where the user was at the end, also when forgotten

    explicit operator bool() const { return !paths.empty(); }
};

struct FileQuestion {
    FileChoice choice = FileChoice::Open;
    std::string title = {};
    std::string folder = {}; // where it starts; one that is missing gives the nearest above it
    std::string name = {};   // proposed, or chosen from the start; may be a whole path
    // "*.png *.jpg"; empty: all files. A name to save under gets the first extension if it has none
    // of them: "house 1.2" has none. The proposed one stays as it is.
    std::string patterns = {};
    // Whether a file of an unknown kind is listed, too, though it doesn't fit the patterns.
    std::function<bool(const std::string& path)> alsoLists = {};
    std::vector<std::string> buttons = {}; // empty: "Load", "Save" or "Ok"
    std::vector<Field> options = {};       // stand on the right, below the preview
    PreviewMaker preview = {};             // with it there are a preview and thumbnails
    PreviewMaker thumbnail = {};           // makes those; without it, `preview` does
    int informationLines = 1;              // of the preview's text
    bool showsThumbnails = false;          // from the start
    // Called when another file is chosen; with an empty path for none.
    std::function<void(const std::string& path)> selected = {};
    // A double click on a file calls this; without it, it presses the first button.
    std::function<void(const std::string& path)> activated = {};
    // Whether Return may replace the existing file; without it, it never does.
    std::function<bool(const std::string& path)> mayReplace = {};
    // False keeps the browser open. It is asked before the user is asked about overwriting.
    std::function<bool(const FileAnswer&)> accepts = {};
};

// Returns at once. Asks before a save replaces a file.
void OpenFileBrowser(const FileQuestion& question, std::function<void(FileAnswer)> answered);
Awaited<FileAnswer> Ask(FileQuestion& question);
// For those who need only the paths.
void AskForFile(const FileQuestion& question,
                std::function<void(const std::vector<std::string>& paths)> answered);

// Answers the open browser in the user's place; no paths forget it. For tests. False: none is open.
bool AnswerFileQuestion(const std::vector<std::string>& paths, int button = 0);

// The question "Overwrite ?" about those that exist. True at once: there are none.
Awaited<bool> AskToOverwrite(const std::string& path);
// `isUsual`: Return overwrites.
Awaited<bool> AskToOverwrite(const std::vector<std::string>& paths, bool isUsual = false);
