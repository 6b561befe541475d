#include "engine/scene/projects/project_loading.h"

#include <gtest/gtest.h>

#include "engine/scene/name_tags.h"
#include "engine/scene/tests/scene_fixture.h"

namespace {

// Three world objects and two added ones, which use textures 0 and 7 and an inner one.
void FillScene(SceneRecord& scene) {
    AddNumberedObjects(scene, 3, 2);
    Object3D& object = *scene.addedObjects[1];
    object.vertices.resize(1);
    object.faces.resize(3);
    object.faces[1].nt = 7;
    object.faces[2].nt = noTexture;
    object.worldIndex = 2;
    for (const int slot : {0, 7}) {
        scene.textureSlots[slot].used = true;
    }
}

Project MakeProject() {
    Project project;
    project.header.texturesVersion = 2;
    FillScene(*project.scene);
    return project;
}

} // namespace

TEST(ProjectLoading, MergesAddToAllNumbers) {
    SceneRecord scene;
    FillScene(scene);
    ProjectPlacement placement;
    std::string error;
    ASSERT_TRUE(PlaceProject(scene, MakeProject(), {.merge = true}, placement, error)) << error;
    EXPECT_EQ(WorldObjectCount(scene), 6);
    EXPECT_EQ(AddedObjectCount(scene), 4);
    EXPECT_EQ(placement.textures, 8);
    const Object3D& merged = *scene.addedObjects[3];
    EXPECT_EQ(merged.worldIndex, 5);
    EXPECT_EQ(merged.faces[0].nt, 8);
    EXPECT_EQ(merged.faces[1].nt, 15);
    EXPECT_EQ(merged.faces[2].nt, noTexture);
}

// Both scenes have a tree with an instance, and a lamp that throws a picture.
TEST(ProjectLoading, MergedInstancesAndLampsKeepWhatTheyShow) {
    const auto fill = [](SceneRecord& scene) {
        FillScene(scene);
        AddNumberedObjects(scene, 0, 1);
        scene.addedObjects[0]->name = "tree";
        scene.addedObjects[1]->objectText = "IMPOSTORNAME \"tree\"";
        scene.addedObjects[2]->objectText = "INIT: SPOTMAP 1 1 1 RANGE 5 NT 7";
    };
    SceneRecord scene;
    fill(scene);
    Project project;
    project.header.texturesVersion = 2;
    fill(*project.scene);
    ProjectPlacement placement;
    std::string error;
    ASSERT_TRUE(PlaceProject(scene, std::move(project), {.merge = true}, placement, error));
    ParseAllNameTags(scene);
    EXPECT_EQ(SourceOfInstance(scene, 1), 0);
    EXPECT_EQ(SourceOfInstance(scene, 4), 3);
    EXPECT_EQ(scene.addedStates[2].attachedLights[0].spotMapTexture, 7);
    EXPECT_EQ(scene.addedStates[5].attachedLights[0].spotMapTexture, 15);
}

// An instance whose source stayed behind finds the scene's object of that name.
TEST(ProjectLoading, MergedInstancesWithoutTheirSourceTakeTheScenes) {
    SceneRecord scene;
    AddNumberedObjects(scene, 0, 1);
    scene.addedObjects[0]->name = "tree";
    Project project;
    AddNumberedObjects(*project.scene, 0, 1);
    project.scene->addedObjects[0]->objectText = "IMPOSTORNAME \"tree\"";
    ProjectPlacement placement;
    std::string error;
    ASSERT_TRUE(PlaceProject(scene, std::move(project), {.merge = true}, placement, error));
    ParseAllNameTags(scene);
    EXPECT_EQ(SourceOfInstance(scene, 1), 0);
}

TEST(ProjectLoading, PlainLoadsReplaceTheScene) {
    SceneRecord scene;
    FillScene(scene);
    AddNumberedObjects(scene, 4, 4);
    ProjectPlacement placement;
    std::string error;
    ASSERT_TRUE(PlaceProject(scene, MakeProject(), {}, placement, error)) << error;
    EXPECT_EQ(WorldObjectCount(scene), 3);
    EXPECT_EQ(scene.addedObjects[1]->faces[1].nt, 7);

    // Objects alone keep the numbers: the scene got the textures from a bank.
    ASSERT_TRUE(PlaceProject(scene, MakeProject(), {.objectsOnly = true}, placement, error));
    EXPECT_EQ(AddedObjectCount(scene), 2);
    EXPECT_EQ(scene.addedObjects[1]->faces[1].nt, 7);
}

// With a shading method that doesn't exist a frame would stay empty.
TEST(ProjectLoading, UnknownShadingMethods) {
    for (const auto& [stored, method] : {std::pair(-1, 0), {1, 1}, {200, 3}}) {
        SceneRecord scene;
        Project project = MakeProject();
        project.header.shadersMethod = stored;
        ProjectPlacement placement;
        std::string error;
        ASSERT_TRUE(PlaceProject(scene, std::move(project), {}, placement, error)) << error;
        EXPECT_EQ(scene.shadersMethod[0], method);
    }
}

// Beside others they use the textures that the scene has, too, or the first one.
TEST(ProjectLoading, MergesOfObjectsAlone) {
    struct Case {
        const char* name;
        unsigned flags;
        int sameInScene; // the slot of the scene that has the picture of texture 7; -1: none
        bool isSavedWithTextures;
        int texture;
    };
    for (const Case& c :
         {Case{"other pictures", 0, -1, true, 0},
          Case{"kept numbers", keepTextureNumbers, -1, true, 7},
          Case{"the same picture", 0, 7, true, 7}, Case{"in another slot", 0, 9, true, 9},
          Case{"textures of a bank", 0, -1, false, 7}}) {
        SCOPED_TRACE(c.name);
        SceneRecord scene;
        FillScene(scene);
        Project project = MakeProject();
        project.header.texturesVersion = c.isSavedWithTextures ? 2 : 0;
        scene.textureSlots[0].encodedData = project.scene->textureSlots[0].encodedData = {9};
        project.scene->textureSlots[7].encodedData = {1, 2, 3};
        project.scene->addedObjects[1]->envMapped = true;
        if (c.sameInScene >= 0) {
            scene.textureSlots[c.sameInScene].used = true;
            scene.textureSlots[c.sameInScene].encodedData = {1, 2, 3};
        }
        for (ObjectFace& face : project.scene->addedObjects[1]->faces) {
            face.nt2 = 7;
        }
        ProjectPlacement placement;
        std::string error;
        ASSERT_TRUE(PlaceProject(scene, std::move(project),
                                 {.flags = c.flags, .merge = true, .objectsOnly = true}, placement,
                                 error));
        EXPECT_EQ(scene.addedObjects[3]->faces[1].nt, c.texture);
        EXPECT_EQ(scene.addedObjects[3]->envMapped, c.texture != 0);
        EXPECT_EQ(placement.leftInFile.empty(), c.texture != 0);
    }
}

TEST(ProjectLoading, RefusedProjectsChangeNothing) {
    SceneRecord scene;
    FillScene(scene);
    scene.textureSlots[440].used = true;
    ProjectPlacement placement;
    std::string error;
    EXPECT_FALSE(PlaceProject(scene, MakeProject(), {.merge = true}, placement, error));
    EXPECT_EQ(error, "The project has 8 textures, and there is room for 7.");
    const ProjectLoadResult result = LoadProject(scene, {1, 2, 3}, {});
    EXPECT_FALSE(result.placement);
    EXPECT_FALSE(result.error.empty());
    EXPECT_EQ(WorldObjectCount(scene), 3);
}
