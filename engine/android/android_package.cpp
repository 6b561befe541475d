#include "engine/android/android_package.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "engine/android/android_files.h"
#include "engine/image/picture_files.h"
#include "engine/image/png.h"
#include "platform/basics/joined_text.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/system/programs.h"

namespace {

// Letters, digits and '_', with a letter first: it becomes part of the package's name.
bool IsPackageWord(std::string_view word) {
    const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    return !word.empty() && isLetter(word[0]) && std::ranges::all_of(word, [&](char c) {
        return isLetter(c) || (c >= '0' && c <= '9') || c == '_';
    });
}

struct Build {
    const AndroidPackage& package;
    const PackagingFolders& folders;
    const PackageProgress& progress;
    JobControl& control;
    std::string& error;
    std::string tree = JoinPath(folders.work, playerTree);

    bool Fail(const std::string& reason) {
        error = reason;
        return false;
    }

    bool Step(std::string_view text, float part) {
        progress(text, part);
        return !IsCancelled(&control);
    }

    // The tools tell by a word of their own that they have done all.
    bool RunTool(const char* name, std::vector<std::string> arguments, std::string_view endWord) {
        const std::optional<ProgramResult> result =
            RunProgram({JoinPath(folders.tools, name), std::move(arguments), folders.work},
                       &control.cancelled);
        const std::string output = result ? result->output : "It could not be started.";
        const std::string log = JoinPath(folders.work, "log.txt");
        const std::string before = ReadTextFile(log).value_or("");
        const bool isLogged = SaveTextFile(log, before + output, Durability::Scratch);
        if (IsCancelled(&control)) {
            return false;
        }
        if (!result || result->exitCode != 0 || output.find(endWord) == std::string::npos) {
            constexpr size_t shownEnd = 600;
            const std::string end =
                output.substr(output.size() - std::min(output.size(), shownEnd));
            return Fail(Joined("The program \"", name, "\" has failed.\n", end,
                               isLogged ? Joined("\nAll of it is in ", log) : ""));
        }
        return true;
    }

    bool Copy(const std::string& source, const std::string& folder) {
        return CopyFileTo(source, JoinPath(folder, FileNameOfPath(source))) ||
               Fail(Joined("The file ", source, " can't be copied."));
    }

    bool Customize() {
        const std::string assets = JoinPath(tree, "assets"), data = JoinPath(assets, "ovq");
        if (!WriteApktoolYml(JoinPath(tree, "apktool.yml"), package.versionCode,
                             package.versionName) ||
            !SaveTextFile(JoinPath(tree, "AndroidManifest.xml"),
                          AndroidManifestText(package.company, package.isPortrait)) ||
            !MakeFolder(data)) {
            return Fail(Joined("The folder ", tree, " can't be written."));
        }
        if (!RenamePlayerTree(tree, package.name, package.company, error)) {
            return false;
        }
        const std::string& splash = package.splashPicture;
        const std::string conf =
            PlayerConfText(package.startingProject, package.name, FileNameOfPath(splash));
        if (!SaveTextFile(JoinPath(assets, "player.conf"), conf)) {
            return Fail(Joined("The folder ", assets, " can't be written."));
        }
        if (!Step("Copying data...", 0.7f) || (!splash.empty() && !Copy(splash, data))) {
            return false;
        }
        return std::ranges::all_of(package.files, [&](const std::string& file) {
            return !IsCancelled(&control) && Copy(file, data);
        });
    }

    bool MakeIcons() {
        struct Icon {
            const char* folder;
            int side;
        };
        constexpr Icon icons[] = {{"drawable", 96},
                                  {"drawable-xhdpi", 96},
                                  {"drawable-hdpi", 72},
                                  {"drawable-mdpi", 48},
                                  {"drawable-ldpi", 36}};
        ImageBuffer picture;
        if (package.iconPicture.empty()) {
            return true;
        }
        if (!Step("Generating icons...", 0.75f)) {
            return false;
        }
        if (!LoadImageByExtension(package.iconPicture, picture)) {
            return Fail(Joined("The icon ", package.iconPicture, " can't be read."));
        }
        for (const Icon& icon : icons) {
            const std::string folder = JoinPath(JoinPath(tree, "res"), icon.folder);
            ImageResizeNearest(picture, icon.side, icon.side);
            constexpr int filterUp = 2;
            if (!MakeFolder(folder) ||
                !SavePngRgb(JoinPath(folder, "icon.png"), picture, filterUp)) {
                return Fail(Joined("The folder ", folder, " can't be written."));
            }
        }
        return true;
    }

    bool Run() {
        std::error_code problem;
        std::filesystem::remove_all(tree, problem); // of a build before
        if (problem || !MakeFolder(folders.output) ||
            !SaveTextFile(JoinPath(folders.work, "log.txt"), "", Durability::Scratch)) {
            return Fail(Joined("The folder ", folders.work, " can't be written."));
        }
        const std::string base(playerTree);
        return Step("Getting Android base data...", 0.1f) && RunTool("get", {base}, "ENDGET") &&
               Step("Customizing data...", 0.6f) && Customize() && MakeIcons() &&
               Step("Creating Android .APK...", 0.8f) &&
               RunTool("set", {base, package.name, folders.output}, "ENDSET") && Step("", 1);
    }
};

} // namespace

std::string StartingProjectName(std::string_view fileName) {
    const size_t point = fileName.rfind('.');
    return std::string(point == 0 ? fileName : fileName.substr(0, point));
}

bool HasBasePackage(const PackagingFolders& folders) {
    const auto bytes = ReadWholeFile(JoinPath(folders.work, Joined(playerTree, ".apk")));
    return bytes && bytes->size() > 2 && (*bytes)[0] == 'P' && (*bytes)[1] == 'K';
}

std::string PackageProblem(const AndroidPackage& package) {
    if (package.name.empty() || package.startingProject.empty()) {
        return "You must configure correctly your project.";
    }
    if (!IsPackageWord(package.name) || !IsPackageWord(package.company)) {
        return "The names of the package and of the company may only hold letters, digits and '_', "
               "and begin with a letter.";
    }
    std::set<std::string> names;
    for (const std::string& file : package.files) {
        if (!names.insert(FileNameOfPath(file)).second) {
            return Joined("Two of the files are named ", FileNameOfPath(file), ".");
        }
    }
    return {};
}

bool BuildAndroidPackage(const AndroidPackage& package, const PackagingFolders& folders,
                         const PackageProgress& progress, JobControl& control, std::string& error) {
    error = PackageProblem(package);
    return error.empty() && Build{package, folders, progress, control, error}.Run();
}
