#include "editor/dialogs/movie_dialog.h"

#include <algorithm>

#include "editor/dialog_kit/file_browser.h"
#include "editor/dialogs/picture_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/files/traced_picture_files.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

struct MovieImages {
    std::vector<std::string> paths;
    std::vector<int> chosen;
};

// film2.png comes before film10.png.
std::string NameWithLongNumbers(const std::string& path) {
    constexpr size_t digits = 20;
    const std::string name = FileNameOfPath(path);
    std::string sorted;
    for (size_t begin = 0; begin < name.size();) {
        const size_t end = std::min(name.find_first_not_of("0123456789", begin), name.size());
        if (end > begin && end - begin < digits) {
            sorted.append(digits - (end - begin), '0');
        }
        const size_t length = std::max<size_t>(end - begin, 1);
        sorted += name.substr(begin, length);
        begin += length;
    }
    return sorted;
}

// Whatever folder they come from.
void SortByName(std::vector<std::string>& paths) {
    std::ranges::stable_sort(paths, {}, NameWithLongNumbers);
}

DialogFlow AddImages(EditorProgram& program, MovieImages& images) {
    FileQuestion question = {.choice = FileChoice::OpenSeveral,
                             .title = "Image Files:",
                             .folder = images.paths.empty() ? program.settings.textureDirectory
                                                            : FolderOfPath(images.paths.back()),
                             .patterns = picturePatterns,
                             .buttons = {"Add"},
                             .preview = PreviewPictureFile};
    const FileAnswer answer = co_await Ask(question);
    for (const std::string& path : answer.paths) {
        if (std::ranges::count(images.paths, path) == 0) {
            images.paths.push_back(path);
        }
    }
    SortByName(images.paths);
    images.chosen.clear();
}

void RemoveChosen(MovieImages& images) {
    std::ranges::sort(images.chosen, std::greater());
    for (const int index : images.chosen) {
        images.paths.erase(images.paths.begin() + index);
    }
    images.chosen.clear();
}

} // namespace

std::string MovieFolder(const EditorProgram& program) {
    return JoinPath(program.folders.data, "Movies");
}

DialogFlow GenerateMovieDialog(EditorProgram& program, int id) {
    MovieImages images;
    std::string name;
    const auto items = [&images] {
        std::vector<ListItem> names;
        for (const std::string& path : images.paths) {
            names.push_back({FileNameOfPath(path)});
        }
        return names;
    };
    const auto hasChosen = [&images] { return !images.chosen.empty(); };
    Form form = {
        .title = "Generate .MOVIE",
        .rows = {ListField("Image Files:", images.chosen, items).Lines(14).Letters(44),
                 FieldRow({ButtonField("Add", [&] { AddImages(program, images); }),
                           ButtonField("Sub", [&] { RemoveChosen(images); }).When(hasChosen)}),
                 TextField("File name of the .MOVIE file:", name).Focused()},
        .buttons = {"Generate .MOVIE"},
        .accepts = [&](int) {
            if (name.empty()) {
                ShowMessageText(program, "Type a file name first.");
            }
            return !name.empty();
        }};
    if (!co_await Ask(form)) {
        co_return;
    }
    const std::string folder = MovieFolder(program);
    const std::string path =
        ResolvePathInside(folder, FileExtensionUpper(name) == "MOVIE" ? name : name + ".movie");
    if (path.empty() || !MakeFolder(folder)) {
        ShowMessageText(program, "\"" + name + "\" can't be written in " + folder + ".");
        co_return;
    }
    if (co_await AskToOverwrite(path)) {
        RunEdit(program, id, [path, pictures = images.paths](Edit& edit) {
            return SaveMovie(edit, path, pictures);
        });
    }
}
