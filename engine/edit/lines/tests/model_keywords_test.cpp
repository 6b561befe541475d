#include <gmock/gmock.h>

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/files/model_placing.h"
#include "engine/edit/lines/operation_lines.h"
#include "engine/mesh/measures.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"

namespace {

using Lines = std::vector<std::string>;

// Two triangles of one name, in a file whose name is hard to quote.
class ModelKeywords : public EditTest {
protected:
    ModelKeywords() {
        bench.projectFolder = folder.Path();
        EXPECT_TRUE(SaveTextFile(path, "o a\nv 3 0 0\nv 6 0 0\nv 3 3 0\nf 1 2 3\n"
                                       "o a\nv 0 0 9\nv 1 0 9\nv 0 1 9\nf 4 5 6\n"));
    }

    TemporaryFolder folder;
    const std::string path = JoinPath(folder.Path(), "1) b.obj");
};

} // namespace

TEST_F(ModelKeywords, FetchNodesIntoSceneAndBanks) {
    const Lines lines = {"IMPORT3D OPEN (1) B.OBJ)", "IMPORT3D GET (a)", "IMPORT3D GET (a)",
                         "IMPORT3D SET TO ADDED", "IMPORT3D GET (a)", "IMPORT3D CLOSE",
                         "LOADBANK (2) OPEN (1) b.obj)", "LOADBANK TOP", "LOADBANK TEX",
                         "LOADBANK GET (a)", "LOADBANK CLOSE"};
    const Object3D& current = Mesh(Sample::ball);
    EXPECT_THAT(RunOperationLines(edit, lines), testing::IsEmpty());
    EXPECT_EQ(PlaceOf(*scene.worldObjects.back()).position, (PlaceOf(current).position + Vec3{4, -1, 0}));
    EXPECT_EQ(scene.addedObjects.back()->name, "WOA 5");
    EXPECT_EQ(CurrentObject(scene), Sample::ball);
    EXPECT_EQ(MinVertexY(*bench.banks->bankObjects[2]), 0);
    EXPECT_EQ(MaxVertexY(*bench.banks->bankObjects[2]), 3);
    EXPECT_EQ(RunOperationLines(edit, Lines{"IMPORT3D GET (a)", "LOADBANK CLOSE", "GETBANK 4"}).size(), 3u);
}

TEST_F(ModelKeywords, ReplayImports) {
    for (const ModelImportOptions options :
         {ModelImportOptions(), {.style = ImportStyle::Dropped}, {.importMergeAll = true}}) {
        SceneRecord first, second;
        Lines lines;
        Edit imported = {first, bench, &lines}, replayed = {second, bench};
        ASSERT_TRUE(IsDone(RunToEnd(imported, [&](Edit& e) { return ImportWholeModels(e, {path}, options); })));
        EXPECT_THAT(RunOperationLines(replayed, lines), testing::IsEmpty());
        ASSERT_EQ(WorldObjectCount(second), WorldObjectCount(first));
        EXPECT_EQ(FaceCorners(*second.worldObjects.back(), second.worldObjects.back()->faces.back()),
                  FaceCorners(*first.worldObjects.back(), first.worldObjects.back()->faces.back()));
        EXPECT_TRUE(static_cast<SceneSelection&>(second) == first);
    }
}
