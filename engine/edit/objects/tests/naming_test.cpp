#include "engine/edit/objects/naming.h"

#include <gmock/gmock.h>

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/objects/attributes.h"
#include "engine/edit/objects/included_files.h"
#include "engine/scene/name_tags.h"

namespace {

using NamingTest = EditTest;

std::vector<std::string> NamesOfAdded(const SceneRecord& scene) {
    std::vector<std::string> names;
    for (const auto& object : scene.addedObjects) {
        names.push_back(object->name);
    }
    return names;
}

// Whatever the names are afterwards, no instance may lose its source.
TEST_F(NamingTest, InstancesFollowTheirSource) {
    Mesh(Sample::crate).name = "Tree";
    Mesh(Sample::instance).name = "TreeIMP";
    Mesh(Sample::instance).objectText = "DRAWLAST\nIMPOSTORNAME \"Tree\"";
    ParseAllNameTags(scene);
    ASSERT_EQ(SourceOfInstance(scene, Sample::instance.index), Sample::crate.index);

    RenameObject(scene, Sample::crate, "Oak");
    EXPECT_EQ(Mesh(Sample::instance).name, "OakIMP");
    EXPECT_EQ(Mesh(Sample::instance).objectText, "DRAWLAST\nIMPOSTORNAME \"Oak\"");

    MakeCurrent(scene, Sample::crate);
    EXPECT_TRUE(IsDone(NameObjects(edit, {.name = "100%d", .fromMenu = true})));
    EXPECT_THAT(NamesOfAdded(scene), testing::Each("100%d"));
    EXPECT_EQ(SourceOfInstance(scene, Sample::instance.index), Sample::crate.index);
    EXPECT_THAT(journal, testing::IsEmpty());
}

TEST_F(NamingTest, MarkedObjectsAreCountedWhereInstancesNeedIt) {
    for (const ObjectRef object : {Sample::follower, Sample::instance}) {
        Mesh(object).objectText = "IMPOSTOR " + std::to_string(Sample::crate.index);
    }
    ParseAllNameTags(scene);
    MakeCurrent(scene, Sample::crate);
    scene.multiSelectMode = true;
    for (const ObjectRef object : {Sample::crate, Sample::instance, Sample::follower}) {
        StateOf(scene, object).selected = true;
    }
    EXPECT_TRUE(IsDone(NameObjects(edit, {.name = "Rock", .fromMenu = true})));
    EXPECT_THAT(NamesOfAdded(scene),
                testing::ElementsAre("Rock0", "Rock0IMP", "Rock0IMP", testing::_, testing::_));
}

TEST_F(NamingTest, LongNamesEndWithAWholeLetter) {
    const std::string almostFull(maximumObjectName - 1, 'x');
    RenameObject(scene, Sample::crate, almostFull + "\u00fc");
    EXPECT_EQ(Mesh(Sample::crate).name, almostFull);
}

TEST_F(NamingTest, MovesTheCurrentObjectInItsTable) {
    MakeCurrent(scene, Sample::ball);
    Mesh(Sample::ball).name = "ball";
    EXPECT_FALSE(IsDone(MoveCurrentToIndex(edit, -1)));
    EXPECT_FALSE(IsDone(MoveCurrentToIndex(edit, WorldObjectCount(scene))));
    EXPECT_TRUE(IsDone(MoveCurrentToIndex(edit, 3)));
    EXPECT_EQ(CurrentObject(scene), (ObjectRef{false, 3}));
    EXPECT_EQ(scene.worldObjects[3]->name, "ball");
    EXPECT_EQ(FindSceneFaults(scene), "");
}

TEST_F(NamingTest, AttributesSetWhatDiffersAndWriteItDown) {
    MakeCurrent(scene, Sample::crate);
    ObjectAttributes attributes = AttributesOf(scene, Sample::crate);
    EXPECT_TRUE(IsDone(SetObjectAttributes(edit, attributes)));
    EXPECT_THAT(journal, testing::IsEmpty());

    for (ObjectFace& face : Mesh(Sample::crate).faces) {
        face.nt2 = noTexture;
    }
    attributes.envMapped = true;
    attributes.castsShadows = false;
    attributes.shape = 4;
    attributes.text = "NOCOLLIDE";
    EXPECT_TRUE(IsDone(SetObjectAttributes(edit, attributes)));
    EXPECT_EQ(AttributesOf(scene, Sample::crate), attributes);
    EXPECT_EQ(Mesh(Sample::crate).faces[0].nt2, 0) << "the first texture of the scene";
    EXPECT_TRUE(scene.addedStates[Sample::crate.index].noCollide);
    EXPECT_THAT(journal,
                testing::ElementsAre(testing::StartsWith("ATTR"), "SETSPHERE", "ENVMAPPING 1"));
}

TEST_F(NamingTest, IncludedFilesGoByTheirPaths) {
    scene.packedFiles = {{"sounds/a.wav", {1}}, {"b.txt", {2}}, {"old/a.wav", {3}}};
    const Outcome again = IncludeFiles(edit, {"elsewhere/b.txt"});
    EXPECT_EQ(again.message, "Some files are already in the list.");
    EXPECT_EQ(scene.packedFiles[1].data, (SharedBytes{2}));
    EXPECT_EQ(UpdateIncludedFiles(edit, {"b.txt", "old/a.wav"}, "missing folder").message,
              "0 files of 2 updated.");
    EXPECT_TRUE(IsDone(RemoveIncludedFiles(edit, {"old/a.wav"})));
    ASSERT_EQ(scene.packedFiles.size(), 2U);
    EXPECT_EQ(scene.packedFiles[1].path, "b.txt");
}

} // namespace
