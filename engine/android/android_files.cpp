#include "engine/android/android_files.h"

#include <algorithm>
#include <filesystem>

#include "platform/basics/joined_text.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr std::string_view playerWord = "OVQPlayerBuild", companyWord = "Company";
constexpr int targetSdk = 29;

std::string ReplaceWords(std::string_view text, std::string_view name, std::string_view company) {
    std::string result;
    while (!text.empty()) {
        const size_t next = std::min({text.find(playerWord), text.find(companyWord), text.size()});
        result += text.substr(0, next);
        text.remove_prefix(next);
        if (text.starts_with(playerWord)) {
            result += name;
            text.remove_prefix(playerWord.size());
        } else if (text.starts_with(companyWord)) {
            result += company;
            text.remove_prefix(companyWord.size());
        }
    }
    return result;
}

bool ReplaceWordsInFile(const std::string& path, std::string_view name, std::string_view company) {
    const std::optional<std::string> text = ReadTextFile(path);
    if (!text) {
        return false;
    }
    const bool isText = text->find('\0') == std::string::npos;
    const std::string changed = isText ? ReplaceWords(*text, name, company) : *text;
    const std::string newPath =
        JoinPath(FolderOfPath(path), ReplaceWords(FileNameOfPath(path), name, company));
    if (newPath == path) {
        return changed == *text || SaveTextFile(path, changed, Durability::Scratch);
    }
    return SaveTextFile(newPath, changed, Durability::Scratch) && DeleteFileAt(path);
}

} // namespace

bool RenamePlayerTree(const std::string& folder, std::string_view name, std::string_view company,
                      std::string& error) {
    const auto entries = ListFolder(folder);
    if (!entries) {
        error = Joined("The folder ", folder, " can't be read.");
        return false;
    }
    for (const FolderEntry& entry : *entries) {
        std::string path = JoinPath(folder, entry.name);
        if (!entry.isFolder) {
            if (!ReplaceWordsInFile(path, name, company)) {
                error = Joined("The file ", path, " can't be changed.");
                return false;
            }
            continue;
        }
        if (entry.name == playerWord) {
            const std::string renamed = JoinPath(folder, name);
            std::error_code problem;
            std::filesystem::rename(path, renamed, problem);
            if (problem) {
                error = Joined("The folder ", path, " can't be renamed.");
                return false;
            }
            path = renamed;
        }
        if (!RenamePlayerTree(path, name, company, error)) {
            return false;
        }
    }
    return true;
}

bool WriteApktoolYml(std::string_view path, int versionCode, std::string_view versionName) {
    std::string name; // within single quotes, where two of them stand for one
    for (const char character : versionName) {
        name += character == '\'' ? "''" : std::string(1, character);
    }
    return SaveTextFile(path, Joined("!!brut.androlib.meta.MetaInfo\n"
                                     "apkFileName: ",
                                     playerTree,
                                     ".apk\n"
                                     "compressionType: false\n"
                                     "doNotCompress:\n"
                                     "- arsc\n"
                                     "isFrameworkApk: false\n"
                                     "packageInfo:\n"
                                     "  forcedPackageId: '127'\n"
                                     "  renameManifestPackage: null\n"
                                     "sdkInfo:\n"
                                     "  minSdkVersion: '15'\n"
                                     "  targetSdkVersion: '",
                                     targetSdk,
                                     "'\n"
                                     "sharedLibrary: false\n"
                                     "unknownFiles: {}\n"
                                     "usesFramework:\n"
                                     "  ids:\n"
                                     "  - 1\n"
                                     "  tag: null\n"
                                     "version: 2.3.1\n"
                                     "versionInfo:\n"
                                     "  versionCode: '",
                                     versionCode,
                                     "'\n"
                                     "  versionName: '",
                                     name, "'\n"));
}

std::string PlayerConfText(std::string_view startingProject, std::string_view packageName,
                           std::string_view splashPicture) {
    constexpr std::string_view lineEnd = "\r\r\n"; // as players expect it
    const std::string_view ending = startingProject.starts_with('.') ? "" : ".ovq";
    std::string text =
        Joined("assets/ovq/", startingProject, ending, lineEnd, packageName, lineEnd);
    if (!splashPicture.empty()) {
        text += Joined("assets/ovq/", splashPicture, lineEnd);
    }
    return text;
}

std::string AndroidManifestText(std::string_view company, bool isPortrait) {
    const std::string package = Joined("com.", company, ".OVQPlayerBuild");
    const std::string_view lines[] = {
        R"(<?xml version="1.0" encoding="utf-8" standalone="no"?>)",
        R"(<manifest xmlns:android="http://schemas.android.com/apk/res/android" package="%p" )"
        R"(platformBuildVersionCode="15" platformBuildVersionName="4.0.4-1406430">)",
        "\t"
        R"(<uses-permission android:name="android.permission.WRITE_EXTERNAL_STORAGE"/>)",
        "\t"
        R"(<uses-permission android:name="android.permission.READ_EXTERNAL_STORAGE"/>)",
        "\t"
        R"(<uses-permission android:name="android.permission.INTERNET"/>)",
        "\t"
        R"(<uses-feature android:glEsVersion="0x20000" android:required="true"/>)",
        "\t"
        R"(<uses-sdk android:minSdkVersion="15" android:targetSdkVersion="%t"/>)",
        "\t"
        R"(<application android:icon="@drawable/icon" android:label="OVQPlayerBuild">)",
        "\t\t"
        R"(<activity android:configChanges="keyboard|keyboardHidden|orientation" )"
        R"(android:icon="@drawable/icon" android:label="OVQPlayerBuild" )"
        R"(android:launchMode="singleTask" android:name="%p.OVQPlayerBuildActivity" )"
        R"(android:screenOrientation="%o" )"
        R"(android:theme="@android:style/Theme.NoTitleBar.Fullscreen">)",
        "\t\t\t<intent-filter>",
        "\t\t\t\t"
        R"(<action android:name="android.intent.action.MAIN"/>)",
        "\t\t\t\t"
        R"(<category android:name="android.intent.category.LAUNCHER"/>)",
        "\t\t\t</intent-filter>",
        "\t\t</activity>",
        "\t</application>",
        "</manifest>"};
    std::string text;
    for (std::string_view line : lines) {
        for (size_t mark = line.find('%'); mark != line.npos; mark = line.find('%')) {
            text += line.substr(0, mark);
            text += line[mark + 1] == 'p'   ? package
                    : line[mark + 1] == 't' ? std::to_string(targetSdk)
                    : isPortrait            ? "portrait"
                                            : "landscape";
            line.remove_prefix(mark + 2);
        }
        text += line;
        text += "\r\n";
    }
    return text;
}
