#include "engine/animation/keyframe_files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "engine/animation/tests/animated_scene_test.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

KeyframeTrack MakeRichTrack(const AnimatedScene& scene) {
    KeyframeTrack track = MakeNumberedTrack(scene, 2);
    track.currentKey = 1;
    track.animationSpeed = 25;
    track.staticKeyFlags[1] = 1;
    track.startCamera = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, 10};
    track.cameraKeys[2] = {{-1, 2.5f, 3}, {4, 5, 6}, {7, 8, 9}, 12.25f};
    track.worldObjects[1].keys[1] = {{{1, 2, 3}, {4, 5, 6}}, 7};
    track.addedObjects[0].keys[2] = {{{1, 2, 3}, {4, 5, 6}}, {0.5f, 0.5f, -0.5f, 0.5f}, 3};
    return track;
}

std::string ReplaceAll(std::string text, std::string_view from, std::string_view to) {
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size()) {
        text.replace(at, from.size(), to);
    }
    return text;
}

} // namespace

TEST(KeyframeFiles, WholeAnimation) {
    const SceneFixture fixture(2, 1);
    const AnimatedScene scene = fixture.View();
    const std::string text = WriteAnimationPath(MakeRichTrack(scene));
    EXPECT_THAT(text, StartsWith("<KEY>1</KEY>\n<FRAME>2</FRAME>\n<NBFRAMES>2</NBFRAMES>\n"
                                 "<SPEED>25</SPEED>\n<TAG>0</TAG>\n<TAG>1</TAG>\n"));
    EXPECT_THAT(text, HasSubstr("<QUATERNION>0.50000 0.50000 -0.50000 0.50000</QUATERNION>\n"));

    // With the line ends of either system, and whatever the tags are called.
    for (const std::string& form :
         {text, ReplaceAll(text, "\n", "\r\n"), ReplaceAll(text, "POSITION", "P")}) {
        KeyframeTrack track;
        ASSERT_TRUE(ReadAnimationPath(track, scene, form));
        EXPECT_EQ(WriteAnimationPath(track), text);
    }
    KeyframeTrack track;
    EXPECT_TRUE(ReadAnimationPath(track, scene, ReplaceAll(text, "<TAG>1<", "<TAG>257<")));
    EXPECT_EQ(track.staticKeyFlags[1], 1);
}

TEST(KeyframeFiles, OtherObjectsThanTheScene) {
    const SceneFixture source(2, 1), fixture(1, 3);
    const std::string text = WriteAnimationPath(MakeRichTrack(source.View()));
    KeyframeTrack track;
    FollowObjects(track, fixture.View());
    PutObject(*fixture.addedObjects[2], {{99, 0, 0}, {}});
    ASSERT_TRUE(ReadAnimationPath(track, fixture.View(), text));
    EXPECT_EQ(track.worldObjects.size(), 1u);
    ASSERT_EQ(track.addedObjects.size(), 3u);
    EXPECT_THAT(KeyPlaces(track.addedObjects[2]), ElementsAre(3, 3, 3)); // where it started
}

TEST(KeyframeFiles, DamagedFilesChangeNothing) {
    const SceneFixture fixture(2, 1);
    const AnimatedScene scene = fixture.View();
    KeyframeTrack track = MakeNumberedTrack(scene, 1);
    const std::string text = WriteAnimationPath(MakeRichTrack(scene));
    const std::string objectText = WriteObjectPath(MakeRichTrack(scene), 0);
    const std::string before = WriteAnimationPath(track);
    // The end isn't read.
    for (size_t length = 0; length < text.size() - std::string("/MORPHKEY>\nEND\n").size();
         length++) {
        EXPECT_FALSE(ReadAnimationPath(track, scene, text.substr(0, length))) << length;
    }
    for (size_t length = 0; length < objectText.size() - std::string("/MORPHKEY>\nEND\n").size();
         length++) {
        EXPECT_FALSE(ReadObjectPath(track, 0, objectText.substr(0, length))) << length;
    }
    for (const auto& [from, to] : std::initializer_list<std::pair<const char*, const char*>>{
             {"<NBFRAMES>2", "<NBFRAMES>2000000000"},
             {"<NBFRAMES>2", "<NBFRAMES>60000"},
             {"<NBFRAMES>2", "<NBFRAMES>-1"},
             {"<NBWORLD>2", "<NBWORLD>2000000000"},
             {"<ZOOM>12.25000", "<ZOOM>1e99"},
             {"<ZOOM>12.25000", "<ZOOM>nan"},
             {"<ZOOM>12.25000", "<ZOOM>"}}) {
        EXPECT_FALSE(ReadAnimationPath(track, scene, ReplaceAll(text, from, to))) << to;
    }
    EXPECT_FALSE(ReadAnimationPath(track, scene, objectText));
    EXPECT_EQ(WriteAnimationPath(track), before);
}

TEST(KeyframeFiles, OneObjectIsPastedAtTheCurrentKey) {
    const SceneFixture fixture(0, 2);
    const AnimatedScene scene = fixture.View();
    const std::string text = WriteObjectPath(MakeNumberedTrack(scene, 3), 0);
    EXPECT_THAT(text, StartsWith("<KEY>0</KEY>\n<NBFRAMES>3</NBFRAMES>\n"
                                 "<ADDEDOBJECT>0</ADDEDOBJECT>\n<STARTPOSITION>1.00000 0.00000"));
    KeyframeTrack track;
    ASSERT_TRUE(ResizeAnimationKeys(track, scene, 5));
    track.currentKey = 3;
    ASSERT_TRUE(ReadObjectPath(track, 1, text));
    EXPECT_THAT(KeyPlaces(track.addedObjects[1]), ElementsAre(2, 2, 2, 0, 10, 20));
    EXPECT_EQ(track.addedObjects[1].start.position.x, 1);
}

TEST(KeyframeFiles, Files) {
    const std::filesystem::path folder =
        std::filesystem::path(testing::TempDir()) / "keyframe_files_test";
    std::filesystem::create_directories(folder);
    const std::string path = (folder / "walk.anim").string();
    std::filesystem::remove(path);
    const SceneFixture fixture(1, 1);
    const AnimatedScene scene = fixture.View();
    KeyframeTrack track = MakeNumberedTrack(scene, 2);
    EXPECT_EQ(ImportAnimationPathXml(track, scene, path), AnimationFileResult::NoFile);
    KeyframeTrack none;
    EXPECT_FALSE(ExportAnimationPathXml(none, scene, path));
    EXPECT_FALSE(ExportObjectPathXml(track, scene, 1, path));
    EXPECT_TRUE(ExportObjectPathXml(track, scene, 0, path));
    EXPECT_EQ(ImportObjectPathXml(track, scene, 0, path), AnimationFileResult::Done);
    EXPECT_EQ(ImportObjectPathXml(track, scene, 1, path), AnimationFileResult::NoObject);
    EXPECT_EQ(ImportAnimationPathXml(track, scene, path), AnimationFileResult::Damaged);
    EXPECT_TRUE(ExportAnimationPathXml(track, scene, path));
    EXPECT_EQ(ImportAnimationPathXml(track, scene, path), AnimationFileResult::Done);
    std::filesystem::remove_all(folder);
}
