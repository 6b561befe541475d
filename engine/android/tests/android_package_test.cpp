#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/android/android_files.h"
#include "engine/android/android_package.h"
#include "engine/image/picture_files.h"
#include "engine/image/png.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"

#include <filesystem>

namespace {

using testing::HasSubstr;

struct AndroidPackages : testing::Test {
    void Save(const std::string& path, std::string_view text) {
        ASSERT_TRUE(MakeFolder(FolderOfPath(At(path))));
        ASSERT_TRUE(SaveTextFile(At(path), text));
    }
    std::string At(const std::string& path) const { return JoinPath(folder.Path(), path); }
    std::string Text(const std::string& path) const {
        return ReadTextFile(At(path)).value_or("(none)");
    }
    void SaveTool(const std::string& name, const std::string& lines) {
        Save("tools/" + name, "#!/bin/sh\n" + lines + "\n");
        std::filesystem::permissions(At("tools/" + name), std::filesystem::perms::owner_all);
    }

    const TemporaryFolder folder{testing::TempDir()};
    const PackagingFolders folders = {At("tools"), At("work"), At("apk")};
    JobControl control;
};

} // namespace

TEST_F(AndroidPackages, TreeTakesTheNames) {
    Save("OVQPlayerBuild/OVQPlayerBuildActivity.smali",
         "class OVQPlayerBuildActivity of com.Company.OVQPlayerBuild");
    const std::string binary("OVQPlayerBuild\0", 15);
    Save("Company/picture.png", binary);
    std::string error;
    ASSERT_TRUE(RenamePlayerTree(folder.Path(), "MyGame", "Acme", error)) << error;
    EXPECT_EQ(Text("MyGame/MyGameActivity.smali"), "class MyGameActivity of com.Acme.MyGame");
    EXPECT_EQ(Text("Company/picture.png"), binary);
    EXPECT_FALSE(FileExists(At("OVQPlayerBuild")));
}

TEST_F(AndroidPackages, GameGetsIntoThePlayer) {
    SaveTool("get",
             "mkdir -p $1/assets $1/smali; echo OVQPlayerBuild >$1/smali/a.smali; "
             "echo working; echo ENDGET");
    SaveTool("set", "cp -r $1 $3/$2.apk; echo ENDSET");
    Save("work/OVQPlayerBuild-fat-release.apk", "PK...");
    Save("game/level1.ovq", "OVQPlayerBuild");
    Save("game/Company.ovq", "second");
    ImageBuffer icon;
    ASSERT_TRUE(CreateImage(icon, 10, 20));
    ASSERT_TRUE(SavePngRgb(At("icon.png"), icon, 1));
    EXPECT_TRUE(HasBasePackage(folders));

    const AndroidPackage package = {.name = "Game",
                                    .company = "Acme",
                                    .startingProject = StartingProjectName("Company.ovq"),
                                    .splashPicture = At("icon.png"),
                                    .iconPicture = At("icon.png"),
                                    .isPortrait = true,
                                    .versionName = "it's 1",
                                    .files = {At("game/level1.ovq"), At("game/Company.ovq")}};
    std::string error;
    std::vector<std::string> steps;
    const auto progress = [&](std::string_view step, float) { steps.emplace_back(step); };
    ASSERT_TRUE(BuildAndroidPackage(package, folders, progress, control, error)) << error;
    EXPECT_EQ(steps.size(), 6U);
    EXPECT_EQ(Text("apk/Game.apk/assets/player.conf"),
              "assets/ovq/Company.ovq\r\r\nGame\r\r\nassets/ovq/icon.png\r\r\n");
    EXPECT_EQ(Text("apk/Game.apk/assets/ovq/level1.ovq"), "OVQPlayerBuild");
    EXPECT_EQ(Text("apk/Game.apk/smali/a.smali"), "Game\n");
    const std::string manifest = Text("apk/Game.apk/AndroidManifest.xml");
    EXPECT_THAT(manifest, HasSubstr("package=\"com.Acme.Game\""));
    EXPECT_THAT(manifest, HasSubstr("android:name=\"com.Acme.Game.GameActivity\""));
    EXPECT_THAT(manifest, HasSubstr("\"portrait\""));
    EXPECT_THAT(Text("apk/Game.apk/apktool.yml"), HasSubstr("  versionName: 'it''s 1'\n"));
    ASSERT_TRUE(LoadImageByExtension(At("apk/Game.apk/res/drawable-ldpi/icon.png"), icon));
    EXPECT_EQ(icon.width, 36);
}

TEST_F(AndroidPackages, FailuresAreTold) {
    AndroidPackage package = {.name = "Game", .startingProject = "a"};
    EXPECT_EQ(PackageProblem(package), "");
    for (const char* name : {"", "a b", "x;y", "1a", "../a"}) {
        package.name = name;
        EXPECT_NE(PackageProblem(package), "") << name;
    }
    package.name = "Game";
    package.files = {"/a/x.txt", "/b/x.txt"};
    EXPECT_THAT(PackageProblem(package), HasSubstr("x.txt"));
    package.files.clear();

    SaveTool("get", "echo no such package");
    Save("work/a", "");
    std::string error;
    const auto progress = [](std::string_view, float) {};
    EXPECT_FALSE(BuildAndroidPackage(package, folders, progress, control, error));
    EXPECT_THAT(error, HasSubstr("no such package"));
    SaveTool("get", "sleep 100");
    control.cancelled = true;
    EXPECT_FALSE(BuildAndroidPackage(package, folders, progress, control, error));
}
