#include "editor/state/settings_file.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "editor/state/editor_program.h"
#include "platform/files/files.h"

namespace {

using testing::HasSubstr;

struct SettingsFileTest : testing::Test {
    SettingsFileTest() { program.folders.settings = other.folders.settings = folder.Path(); }
    std::string File() { return ReadTextFile(SettingsFilePath(program)).value_or(""); }
    // The settings that another program gets from this file.
    const EditorSettings& Read(const std::string& text) {
        EXPECT_TRUE(SaveTextFile(SettingsFilePath(other), text, Durability::Scratch));
        other.settings = {};
        LoadEditorSettings(other);
        return other.settings;
    }

    const TemporaryFolder folder{testing::TempDir()};
    EditorProgram program, other;
};

} // namespace

TEST_F(SettingsFileTest, TheFirstRunMakesTheFile) {
    LoadEditorSettings(program);
    EXPECT_TRUE(program.settings.firstRun);
    EXPECT_EQ(std::ranges::count(File(), '\n'), 36);
    EXPECT_THAT(File(), testing::StartsWith("fcc_active = [off]\ntexture_directory = [/"));
    EXPECT_THAT(File(), HasSubstr("recent_file_10 = []\nshadows_in_lightmap = [off]\n"));
    EXPECT_THAT(File(), HasSubstr("[degeneratededges]\nwallpaper = []\nmaximized = [on]\n"));
    EXPECT_FALSE(Read(File()).firstRun);
    EXPECT_EQ(other.wallpaper.wallpaperPath, "background.jp2");
}

TEST_F(SettingsFileTest, OddPathsLeaveTheLaterLinesInPlace) {
    EditorSettings& settings = program.settings;
    settings.recentFiles = {"/a]b.ovq", "/[c.ovq", "/two\nlines.ovq", std::string(5000, 'x')};
    settings.rightPanelScale = 1.05f;
    settings.advisesIndex = 7;
    settings.dayOfTheMonth = 26;
    settings.donationAddress = "https://example.org/give";
    SaveEditorSettings(program);

    const EditorSettings& read = Read(File());
    settings.recentFiles[2] = "";
    EXPECT_EQ(read.recentFiles, settings.recentFiles);
    EXPECT_EQ(read.rightPanelScale, 1.05f);
    EXPECT_EQ(read.advisesIndex, 0);
    EXPECT_EQ(read.dayOfTheMonth, 26);
    EXPECT_EQ(read.donationAddress, settings.donationAddress);
}

TEST_F(SettingsFileTest, ReadsFilesOfOthers) {
    program.settings.recentFiles[5] = "/sixth.ovq";
    program.settings.dayOfTheMonth = 3;
    SaveEditorSettings(program);
    const std::string file = File();
    const auto readWith = [&](const std::string& old, const std::string& replacement) {
        std::string text = file;
        return Read(text.replace(text.find(old), old.size(), replacement));
    };
    const EditorSettings old = readWith(
        "recent_file_7 = []\nrecent_file_8 = []\nrecent_file_9 = []\nrecent_file_10 = []\n", "");
    EXPECT_EQ(old.recentFiles, program.settings.recentFiles);
    EXPECT_EQ(old.dayOfTheMonth, 3);
    EXPECT_EQ(readWith("rightmenu = [100]", "any = [250]\r").rightPanelScale, 2);
    EXPECT_EQ(readWith("rightmenu = [100]", "rightmenu = [x]").rightPanelScale, 1);
    EXPECT_EQ(readWith("[1240]", "[wide]").windowWidth, 1240);
    EXPECT_EQ(readWith("[1240]", "[900] and a remark").windowWidth, 900);
    EXPECT_EQ(readWith("advises = [0]", "advises = [off]").advisesIndex, -1);
    EXPECT_FALSE(readWith("degeneratededges", "ShadowMapping").shadowMapping);

    for (size_t length = 0; length < file.size(); length++) {
        const EditorSettings& cut = Read(file.substr(0, length));
        EXPECT_TRUE(cut.treeShadows && cut.startMaximized && cut.windowHeight == 950) << length;
    }
}

TEST_F(SettingsFileTest, TwoEditorsKeepEachOthersChanges) {
    LoadEditorSettings(program);
    LoadEditorSettings(other);
    program.settings.uiTheme = 2;
    program.settings.recentFiles = {"/first.ovq", "/old.ovq"};
    SaveEditorSettings(program);
    other.settings.backupsFrequency = 9;
    SaveEditorSettings(other);
    SaveEditorSettings(other);
    for (const char* line : {"icons = [2]", "recent_file_2 = [/old.ovq]", "frequency = [9]"}) {
        EXPECT_THAT(File(), HasSubstr(line));
    }
    other.settings.recentFiles[0] = "/second.ovq";
    SaveEditorSettings(other);
    EXPECT_THAT(File(), HasSubstr("[/second.ovq]\nrecent_file_2 = []\n"));
}

TEST_F(SettingsFileTest, AFailureIsToldOnce) {
    program.folders.settings = "/proc/none";
    LoadEditorSettings(program);
    SaveEditorSettings(program);
    SaveEditorSettings(program);
    EXPECT_THAT(program.unseenMessages, testing::ElementsAre(HasSubstr("/proc/none/3d_brackfen")));
}

TEST_F(SettingsFileTest, WhatCouldNotBeSavedIsSavedTheNextTime) {
    LoadEditorSettings(program);
    program.settings.uiTheme = 2;
    program.folders.settings = "/proc/none";
    SaveEditorSettings(program);
    program.folders.settings = folder.Path();
    SaveEditorSettings(program);
    EXPECT_THAT(File(), HasSubstr("icons = [2]"));
}
