#include <gmock/gmock.h>

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/files/model_placing.h"
#include "engine/edit/lines/operation_lines.h"
#include "engine/mesh/measures.h"
#include "engine/scene/object_tables.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"

namespace {

using Lines = std::vector<std::string>;

// Two triangles of one name, in a file whose name is hard to quote.
class ModelLines : public EditTest {
protected:
    ModelLines() {
        bench.projectFolder = folder.Path();
        const auto solid = [](const std::string& corners) {
            return "solid a\nfacet normal 0 0 0\nouter loop\n" + corners +
                   "endloop\nendfacet\nendsolid a\n";
        };
        EXPECT_TRUE(SaveTextFile(path, solid("vertex 3 0 0\nvertex 6 0 0\nvertex 3 0 3\n") +
                                           solid("vertex 0 9 0\nvertex 1 9 0\nvertex 0 9 1\n")));
    }

    TemporaryFolder folder{testing::TempDir()};
    const std::string path = JoinPath(folder.Path(), "1) b.stl");
};

} // namespace

TEST_F(ModelLines, FetchNodesIntoSceneAndBanks) {
    const Lines lines = {"IMPORT3D OPEN (1) B.STL)",
                         "IMPORT3D GET (a)",
                         "IMPORT3D GET (a)",
                         "IMPORT3D SET TO ADDED",
                         "IMPORT3D GET (a)",
                         "IMPORT3D CLOSE",
                         "LOADBANK (2) OPEN (1) b.stl)",
                         "LOADBANK TOP",
                         "LOADBANK TEX",
                         "LOADBANK GET (a)",
                         "LOADBANK CLOSE"};
    const Object3D& current = Mesh(Sample::ball);
    EXPECT_THAT(RunOperationLines(edit, lines), testing::IsEmpty());
    EXPECT_EQ(PlaceOf(*scene.worldObjects.back()).position,
              (PlaceOf(current).position + Vec3{4, -1, 0}));
    EXPECT_EQ(scene.addedObjects.back()->name, "WOA 5");
    EXPECT_EQ(CurrentObject(scene), Sample::ball);
    EXPECT_EQ(MinVertexY(*bench.banks->bankObjects[2]), 0);
    EXPECT_EQ(MaxVertexY(*bench.banks->bankObjects[2]), 3);
    EXPECT_EQ(
        RunOperationLines(edit, Lines{"IMPORT3D GET (a)", "LOADBANK CLOSE", "GETBANK 4"}).size(),
        3u);
}

TEST_F(ModelLines, ReplayImports) {
    for (const ModelImportOptions options :
         {ModelImportOptions(), {.style = ImportStyle::Dropped}, {.importMergeAll = true}}) {
        SceneRecord first, second;
        Lines lines;
        Edit imported = {first, bench, &lines}, replayed = {second, bench};
        ASSERT_TRUE(IsDone(
            RunToEnd(imported, [&](Edit& e) { return ImportWholeModels(e, {path}, options); })));
        EXPECT_THAT(RunOperationLines(replayed, lines), testing::IsEmpty());
        ASSERT_EQ(WorldObjectCount(second), WorldObjectCount(first));
        EXPECT_EQ(
            FaceCorners(*second.worldObjects.back(), second.worldObjects.back()->faces.back()),
            FaceCorners(*first.worldObjects.back(), first.worldObjects.back()->faces.back()));
        EXPECT_TRUE(SceneSelection(second) == SceneSelection(first));
    }
}

// Each is the current object once it is in, but the next one comes to the place of the first.
TEST_F(ModelLines, SeveralFilesComeToOnePlace) {
    SceneRecord first, second;
    for (SceneRecord* target : {&first, &second}) {
        AddWorldObject(*target, DuplicateObject3D(Mesh(Sample::block)));
        MakeCurrent(*target, {false, 0});
    }
    Lines lines;
    Edit imported = {first, bench, &lines}, replayed = {second, bench};
    ASSERT_TRUE(IsDone(RunToEnd(imported, [&](Edit& e) {
        return ImportWholeModels(e, {path, path}, {});
    })));
    EXPECT_THAT(RunOperationLines(replayed, lines), testing::IsEmpty());
    for (const SceneRecord* target : {&first, &second}) {
        ASSERT_EQ(WorldObjectCount(*target), 5);
        for (const std::unique_ptr<Object3D>& object : target->worldObjects) {
            EXPECT_EQ(PlaceOf(*object).position, PlaceOf(Mesh(Sample::block)).position);
        }
    }
}
