#include "editor/dialog_kit/file_browser.h"

#include <algorithm>

#include "editor/dialog_kit/file_list.h"
#include "editor/dialog_kit/pictures.h"
#include "engine/image/picture_files.h"
#include "platform/files/path_names.h"
#include "platform/files/places.h"
#include "platform/jobs/jobs.h"
#include "platform/ui/application.h"

namespace {

enum ControlId { nameEdit = 1004, fileTiles = 1025, fileList = 1026, pathEdit = 1049 };

struct FileBrowser {
    std::weak_ptr<FileBrowser> self;
    FileQuestion question;
    Form form;
    FileAnswer answer;

    std::vector<FolderPlace> places;
    int place = -1;
    std::string folder;
    std::string typedPath;
    std::string name; // to save under
    std::string hint; // why the last step wasn't taken
    std::vector<FolderEntry> entries;
    std::vector<int> chosen; // entries
    bool showsTiles = false;
    std::string selectedPath; // of the one chosen file; empty: none
    FilePreview preview;

    int thumbnailRun = 0; // thumbnails of earlier runs are dropped
    Job thumbnailJob, previewJob;
    std::vector<Job> jobs; // cancelled ones, kept so that nobody waits for their end
};

std::vector<std::weak_ptr<FileBrowser>> browsers; // newest last

void Replace(FileBrowser& browser, Job& job, Job newJob = {}) {
    std::erase_if(browser.jobs, [](const Job& old) { return old.Done(); });
    if (job.Started()) {
        job.Cancel();
        browser.jobs.push_back(std::move(job));
    }
    job = std::move(newJob);
}

// From a job: the step is taken if the browser is still open.
void HandOver(std::weak_ptr<FileBrowser> self, std::function<void(FileBrowser&, Dialog&)> step) {
    RunOnInterfaceThread([self, step = std::move(step)] {
        const std::shared_ptr<FileBrowser> browser = self.lock();
        if (const auto dialog = browser != nullptr ? DialogOfForm(browser->form) : nullptr) {
            step(*browser, *dialog);
        }
    });
}

void StartThumbnails(FileBrowser& browser) {
    const int run = ++browser.thumbnailRun;
    if (!browser.showsTiles) {
        Replace(browser, browser.thumbnailJob);
        return;
    }
    const auto work = [run, self = browser.self, entries = browser.entries, folder = browser.folder,
                       make = browser.question.thumbnail ? browser.question.thumbnail
                                                         : browser.question.preview,
                       side = static_cast<int>(tilePoints * DesktopScale())](JobControl& control) {
        ParallelFor(static_cast<int>(entries.size()), 1, [&](int index, int) {
            if (!entries[index].isFolder && !control.cancelled) {
                HandOver(self,
                         [run, index, made = make(JoinPath(folder, entries[index].name), side)](
                             FileBrowser& open, Dialog& dialog) {
                             if (open.thumbnailRun == run) {
                                 dialog.SetItemPicture(fileTiles, index, made.picture);
                             }
                         });
            }
        });
    };
    Replace(browser, browser.thumbnailJob, StartJob(work));
}

void StartPreview(FileBrowser& browser) {
    constexpr int side = 640;
    browser.preview = {};
    if (!browser.question.preview || browser.selectedPath.empty()) {
        return;
    }
    // On a thread of its own, since thumbnails may fill the pool.
    const auto work = [self = browser.self, path = browser.selectedPath,
                       make = browser.question.preview](JobControl&) {
        HandOver(self, [path, made = make(path, side)](FileBrowser& open, Dialog&) {
            if (open.selectedPath == path) {
                open.preview = made;
                RefreshForm(open.form);
            }
        });
    };
    Replace(browser, browser.previewJob, StartThread(work));
}

std::vector<std::string> ChosenPaths(const FileBrowser& browser, bool folders) {
    std::vector<std::string> paths;
    for (const int index : browser.chosen) {
        const FolderEntry& entry = browser.entries[index];
        if (entry.isFolder == folders) {
            paths.push_back(entry.name == parentEntry ? FolderOfPath(browser.folder)
                                                      : JoinPath(browser.folder, entry.name));
        }
    }
    return paths;
}

void TakeSelection(FileBrowser& browser) {
    const std::vector<std::string> files = ChosenPaths(browser, false);
    const std::string path = files.size() == 1 ? files.front() : "";
    browser.hint.clear();
    browser.typedPath = browser.folder;
    if (path == browser.selectedPath) {
        return;
    }
    browser.selectedPath = path;
    browser.name = path.empty() ? browser.name : FileNameOfPath(path);
    StartPreview(browser);
    if (browser.question.selected) {
        browser.question.selected(path);
    }
}

void SelectName(FileBrowser& browser, std::string_view name) {
    const auto found = std::ranges::find(browser.entries, name, &FolderEntry::name);
    browser.chosen.clear();
    if (found != browser.entries.end()) {
        browser.chosen = {static_cast<int>(found - browser.entries.begin())};
    }
    TakeSelection(browser);
}

void AddOtherFiles(FileBrowser& browser) {
    const auto& alsoLists = browser.question.alsoLists;
    if (!alsoLists) {
        return;
    }
    for (const FolderEntry& entry :
         ListFolder(browser.folder).value_or(std::vector<FolderEntry>())) {
        if (!FitsPatterns(entry.name, browser.question.patterns) &&
            FileTypeLabel(entry) == unknownFileType &&
            alsoLists(JoinPath(browser.folder, entry.name))) {
            browser.entries.push_back(entry);
        }
    }
}

bool GoToFolder(FileBrowser& browser, std::string_view path) {
    const std::string folder = ResolvePath(path);
    std::optional<std::vector<FolderEntry>> entries =
        ListFolderEntries(folder, browser.question.patterns);
    if (entries) {
        if (browser.question.choice == FileChoice::Folder) {
            std::erase_if(*entries, [](const FolderEntry& entry) { return !entry.isFolder; });
        }
        browser.folder = folder;
        browser.entries = std::move(*entries);
        AddOtherFiles(browser);
        SelectName(browser, {});
        StartThumbnails(browser);
    } else {
        browser.hint = "This folder can't be read.";
    }
    const auto place = std::ranges::find(browser.places, browser.folder, &FolderPlace::folder);
    browser.place =
        place != browser.places.end() ? static_cast<int>(place - browser.places.begin()) : -1;
    return entries.has_value();
}

std::string WholePath(const FileBrowser& browser, const std::string& typed) {
    const bool inHome = typed == "~" || typed.starts_with("~/");
    return ResolvePath(inHome ? HomeFolder() + typed.substr(1) : typed, browser.folder);
}

// Goes to the folder, or to the file. True when that leaves a file to take.
bool FollowTypedPath(FileBrowser& browser) {
    const std::string path = WholePath(browser, browser.typedPath);
    const bool saves = browser.question.choice == FileChoice::Save;
    if (FolderExists(path)) {
        GoToFolder(browser, path);
        return false;
    }
    if (!(saves ? FolderExists(FolderOfPath(path)) : FileExists(path)) ||
        browser.question.choice == FileChoice::Folder) {
        browser.hint = "There is no such file or folder.";
        return false;
    }
    if (!GoToFolder(browser, FolderOfPath(path))) {
        return false;
    }
    // A file that is typed counts even when the patterns or its dot hide it.
    const std::string name = FileNameOfPath(path);
    if (FileExists(path) && std::ranges::count(browser.entries, name, &FolderEntry::name) == 0) {
        browser.entries.push_back({name, false, FileSize(path).value_or(0)});
    }
    SelectName(browser, name);
    browser.name = name;
    return true;
}

// None when the name leads to a folder or nowhere. An export may have made a folder that has the
// file's name without its extension: such a name means the file.
std::vector<std::string> PathToSave(FileBrowser& browser) {
    const std::string& patterns = browser.question.patterns;
    std::string path = WholePath(browser, browser.name);
    const std::string pattern = patterns.substr(0, patterns.find(' '));
    const bool isProposed =
        path == ResolvePath(browser.question.name, browser.question.folder);
    const bool getsExtension = !FitsPatterns(path, patterns) && !isProposed;
    const bool isPlainName = path == JoinPath(browser.folder, browser.name);
    if (FolderExists(path) && !(getsExtension && isPlainName)) {
        browser.name.clear();
        GoToFolder(browser, path);
        return {};
    }
    if (getsExtension) {
        path = ResolvePath(path + pattern.substr(1));
    }
    if (!FolderExists(FolderOfPath(path))) {
        browser.hint = "There is no such folder.";
        return {};
    }
    return {path};
}

// What the accepting button means now. None: it was a step on the way.
std::vector<std::string> PathsToAccept(FileBrowser& browser) {
    const FileChoice choice = browser.question.choice;
    if (browser.typedPath != browser.folder && !FollowTypedPath(browser) &&
        (choice != FileChoice::Folder || !browser.hint.empty())) {
        return {};
    }
    const std::vector<std::string> folders = ChosenPaths(browser, true);
    const std::vector<std::string> files = ChosenPaths(browser, false);
    if (choice == FileChoice::Folder) {
        return {folders.empty() ? browser.folder : folders.front()};
    }
    if (files.empty() && !folders.empty()) {
        GoToFolder(browser, folders.front());
        return {};
    }
    if (choice == FileChoice::Save && !browser.name.empty()) {
        return PathToSave(browser);
    }
    if (choice == FileChoice::Save || files.empty()) {
        browser.hint =
            choice == FileChoice::Save ? "Type a file name first." : "Choose a file first.";
        return {};
    }
    return files;
}

DialogFlow Accept(std::shared_ptr<FileBrowser> browser, std::vector<std::string> paths,
                  int button) {
    const FileAnswer answer = {paths, button, browser->folder};
    if (paths.empty() || (browser->question.accepts && !browser->question.accepts(answer))) {
        co_return;
    }
    if (browser->question.choice == FileChoice::Save) {
        const auto& mayReplace = browser->question.mayReplace;
        const bool isUsual = mayReplace && mayReplace(paths.front());
        if (!co_await AskToOverwrite(paths, isUsual)) {
            co_return;
        }
    }
    browser->answer = answer;
    CloseForm(browser->form, button);
}

void PressButton(FileBrowser& browser, int button) {
    Accept(browser.self.lock(), PathsToAccept(browser), button);
}

void ActivateEntry(FileBrowser& browser) {
    if (const std::vector<std::string> folders = ChosenPaths(browser, true); !folders.empty()) {
        GoToFolder(browser, folders.front());
    } else if (browser.question.activated) {
        browser.question.activated(browser.selectedPath);
    } else if (browser.question.choice != FileChoice::Save) {
        PressButton(browser, 0);
    }
}

DialogFlow AskForNewFolder(std::shared_ptr<FileBrowser> browser) {
    std::string name;
    Form form = {.title = "New Folder", .rows = {TextField("Name:", name).Focused()}};
    if (co_await Ask(form)) {
        const std::string path = ResolvePathInside(browser->folder, name);
        if (path.empty() || !MakeFolder(path)) {
            browser->hint = "The folder can't be made.";
        } else {
            GoToFolder(*browser, path);
        }
    }
}

std::vector<ListItem> FileItems(const FileBrowser& browser) {
    std::vector<ListItem> items;
    std::ranges::transform(browser.entries, std::back_inserter(items), FileListItem);
    return items;
}

Field FilesField(FileBrowser& browser, bool tiles) {
    const auto shown = [&browser, tiles] { return browser.showsTiles == tiles; };
    Field field = ListField("", browser.chosen,
                            [&browser, shown] {
                                return shown() ? FileItems(browser) : std::vector<ListItem>();
                            })
                      .Id(tiles ? fileTiles : fileList)
                      .Lines(22)
                      .Letters(54)
                      .ShownWhen(shown)
                      .OnChange([&browser] { TakeSelection(browser); })
                      .OnActivate([&browser] { ActivateEntry(browser); });
    field.kind = tiles ? FieldKind::Tiles : FieldKind::List;
    field.columns = "Name\tSize";
    field.control.sizesColumn = true;
    field.control.several = browser.question.choice == FileChoice::OpenSeveral;
    field.focused = shown() && browser.question.choice != FileChoice::Save;
    return field;
}

Field PlacesField(FileBrowser& browser) {
    // In the order of FolderPlaceKind.
    static constexpr const char* icons[] = {"place-start",     "place-home",      "place-desktop",
                                            "place-documents", "place-downloads", "place-pictures",
                                            "file-drive"};
    std::vector<ListItem> items;
    for (const FolderPlace& place : browser.places) {
        items.push_back({.text = place.name, .iconName = icons[static_cast<int>(place.kind)]});
    }
    return ListField("", browser.place, [items] { return items; })
        .Letters(18)
        .Narrow()
        .OnChange([&browser] {
            if (browser.place >= 0) {
                GoToFolder(browser, browser.places[browser.place].folder);
            }
        });
}

Field PathRow(FileBrowser& browser) {
    const FileChoice choice = browser.question.choice;
    const auto goUp = [&browser] { GoToFolder(browser, FolderOfPath(browser.folder)); };
    const auto enter = [&browser, choice] {
        if (choice != FileChoice::Save && browser.typedPath == browser.folder &&
            !ChosenPaths(browser, false).empty()) {
            PressButton(browser, 0); // the file was typed, or chosen, before
        } else if (FollowTypedPath(browser)) {
            ActivateEntry(browser);
        }
    };
    std::vector<Field> fields = {ButtonField("", goUp).Icon("up").Narrow().When(
                                     [&browser] { return browser.folder != "/"; }),
                                 TextField("", browser.typedPath).Id(pathEdit).OnActivate(enter)};
    if (choice == FileChoice::Save || choice == FileChoice::Folder) {
        fields.push_back(ButtonField("New Folder", [&browser] {
                             AskForNewFolder(browser.self.lock());
                         }).Narrow());
    }
    if (browser.question.preview) {
        fields.push_back(CheckField("Thumbnails", browser.showsTiles).OnChange([&browser] {
            StartThumbnails(browser);
        }));
    }
    return FieldRow("Files:", std::move(fields));
}

Field SideColumn(FileBrowser& browser) {
    constexpr int letters = 32;
    const FileQuestion& question = browser.question;
    std::vector<Field> fields;
    if (question.preview) {
        fields = {PictureField(browser.preview.picture).Lines(10).Letters(letters),
                  InfoBoxField("", [&browser] { return browser.preview.information; })
                      .Lines(question.informationLines + 1)
                      .Letters(letters)};
    }
    fields.insert(fields.end(), question.options.begin(), question.options.end());
    return FieldColumn(std::move(fields)).Narrow();
}

void MakeForm(FileBrowser& browser) {
    const FileQuestion& question = browser.question;
    const bool saves = question.choice == FileChoice::Save;
    std::vector<Field> middle = {PlacesField(browser), FilesField(browser, false),
                                 FilesField(browser, true)};
    if (question.preview || !question.options.empty()) {
        middle.push_back(SideColumn(browser));
    }
    Form& form = browser.form;
    form.title = question.title;
    form.rows = {PathRow(browser), FieldRow(std::move(middle))};
    if (saves) {
        // Typing a name means that no folder is to be entered.
        form.rows.push_back(
            TextField("File name:", browser.name).Id(nameEdit).Focused().OnChange([&browser] {
                SelectName(browser, {});
            }));
    }
    form.note = [&browser] { return browser.hint; };
    form.buttons = question.buttons;
    if (form.buttons.empty()) {
        form.buttons = {saves ? "Save" : question.choice == FileChoice::Folder ? "Ok" : "Load"};
    }
    form.accepts = [&browser](int button) {
        PressButton(browser, button);
        return false;
    };
}

void GoToStart(FileBrowser& browser) {
    const FileQuestion& question = browser.question;
    const std::string named =
        question.name.empty() ? "" : ResolvePath(question.name, question.folder);
    std::string folder = named.empty() ? ResolvePath(question.folder) : FolderOfPath(named);
    folder = folder.empty() ? HomeFolder() : folder;
    while (!ListFolder(folder) && folder.size() > 1) {
        folder = FolderOfPath(folder);
    }
    browser.places = ListPlaces(folder);
    GoToFolder(browser, folder);
    browser.name = FileNameOfPath(question.name);
    SelectName(browser, browser.name);
}

} // namespace

FilePreview PreviewPictureFile(const std::string& path, int longestSide) {
    const std::string name = '"' + FileNameOfPath(path) + '"';
    ImageBuffer image;
    if (!LoadImageByExtension(path, image)) {
        return {.information = name + " can't be read as a picture."};
    }
    return {PictureForDialog(image, longestSide),
            name + " w:" + std::to_string(image.width) + " h:" + std::to_string(image.height)};
}

void OpenFileBrowser(const FileQuestion& question, std::function<void(FileAnswer)> answered) {
    const auto browser = std::make_shared<FileBrowser>();
    browser->self = browser;
    browser->question = question;
    browser->showsTiles = question.showsThumbnails && question.preview;
    std::erase_if(browsers, [](const auto& other) { return other.expired(); });
    browsers.push_back(browser);
    GoToStart(*browser);
    MakeForm(*browser);
    OpenForm(browser->form, [browser, answered](FormAnswer) {
        Replace(*browser, browser->thumbnailJob);
        browser->answer.folder = browser->folder;
        answered(browser->answer);
    });
}

Awaited<FileAnswer> Ask(FileQuestion& question) {
    return Awaited<FileAnswer>([&question](std::function<void(FileAnswer)> answered) {
        OpenFileBrowser(question, std::move(answered));
    });
}

void AskForFile(const FileQuestion& question,
                std::function<void(const std::vector<std::string>& paths)> answered) {
    OpenFileBrowser(question, [answered](FileAnswer answer) { answered(answer.paths); });
}

bool AnswerFileQuestion(const std::vector<std::string>& paths, int button) {
    for (auto newest = browsers.rbegin(); newest != browsers.rend(); ++newest) {
        const std::shared_ptr<FileBrowser> browser = newest->lock();
        if (browser == nullptr || DialogOfForm(browser->form) == nullptr) {
            continue;
        }
        if (paths.empty()) {
            CloseForm(browser->form, -1);
        } else {
            browser->name = paths.front();
            Accept(browser,
                   browser->question.choice == FileChoice::Save ? PathToSave(*browser) : paths,
                   button);
        }
        return true;
    }
    return false;
}

Awaited<bool> AskToOverwrite(const std::string& path) {
    return AskToOverwrite(std::vector{path});
}

Awaited<bool> AskToOverwrite(const std::vector<std::string>& paths, bool isUsual) {
    constexpr size_t mostNames = 8;
    std::vector<std::string> lost;
    std::ranges::copy_if(paths, std::back_inserter(lost), FileExists);
    if (lost.empty()) {
        return Awaited<bool>([](const auto& answered) { answered(true); });
    }
    std::string text = "Are you sure you want overwrite the specified file ?";
    for (size_t i = 0; i < std::min(lost.size(), mostNames); i++) {
        text += "\n" + FileNameOfPath(lost[i]);
    }
    if (lost.size() > mostNames) {
        text += "\nand " + std::to_string(lost.size() - mostNames) + " more";
    }
    return AskQuestion("Overwrite ?", text, "Ok", "Forget", isUsual);
}
