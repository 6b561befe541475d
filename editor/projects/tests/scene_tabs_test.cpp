#include "editor/projects/scene_tabs.h"

#include "editor/projects/scene_tab_bar.h"
#include "editor/state/editor_program.h"
#include "engine/game/game_playing.h"
#include "engine/mesh/lightmap_tiles.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/tests/device_test.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/session/game_run.h"

namespace {

class SceneTabsTest : public DeviceTest {
protected:
    void SetUp() override {
        DeviceTest::SetUp();
        for (const char* title : {"a.ovq", "b.ovq", "c.ovq"}) {
            ASSERT_TRUE(CreateScene(program));
            program.tabs.tabs.back()->title = title;
        }
    }
    std::string ShownTitle() { return CurrentTab(program).title; }

    EditorProgram program;
};

} // namespace

TEST(SceneTabBar, FindsWhatIsUnderThePointer) {
    // Two tabs of 100 pixels, the second one shown.
    const TabBarShape shape = {.boxWidth = 24, .tabWidth = 100, .tabCount = 2, .currentTab = 1};
    struct Case {
        int x;
        TabBarHit hit;
    };
    for (const Case& c : {Case{0, {}},
                          {10, {TabBarPart::Tab, 0}},
                          {100, {}},
                          {110, {TabBarPart::CloseBox, 1}},
                          {124, {TabBarPart::Tab, 1}},
                          {199, {TabBarPart::Tab, 1}},
                          {210, {TabBarPart::NewTab, 2}},
                          {224, {}}}) {
        EXPECT_EQ(FindTabBarPart(shape, c.x), c.hit) << c.x;
    }
    const TabBarShape single = {.boxWidth = 24, .tabWidth = 100, .tabCount = 1};
    EXPECT_EQ(FindTabBarPart(single, 10), (TabBarHit{TabBarPart::Tab, 0}));
}

TEST_F(SceneTabsTest, EachHasItsOwnTexturesAndLights) {
    RenderDevice& shown = program.device;
    shown.textures->slots.resize(textureTableSize);
    shown.textures->slots[3].group = "first";
    shown.textures->slots[whiteTexture].group = "program";
    shown.lightCount = 7;
    SetLightmapTileSize(4);
    ShowSceneTab(program, 1);
    EXPECT_EQ(lightmapTileSize, 16);
    EXPECT_EQ(shown.textures->slots[3].group, "");
    EXPECT_EQ(shown.textures->slots[whiteTexture].group, "program");
    EXPECT_EQ(shown.lightCount, 0);
    ShowSceneTab(program, 0);
    EXPECT_EQ(shown.textures->slots[3].group, "first");
    EXPECT_EQ(shown.lightCount, 7);
    EXPECT_EQ(lightmapTileSize, 4);
    SetLightmapTileSize(16);
}

TEST_F(SceneTabsTest, KeysLeaveADragItsScene) {
    program.input.mouseButtons[leftButton] = true;
    SlideSceneTabs(program, 1);
    EXPECT_EQ(ShownTitle(), "a.ovq");
    program.input.mouseButtons[leftButton] = false;
    SlideSceneTabs(program, 1);
    EXPECT_EQ(ShownTitle(), "b.ovq");
    SlideSceneTabs(program, -1);
    SlideSceneTabs(program, -1);
    EXPECT_EQ(ShownTitle(), "c.ovq");
}

TEST_F(SceneTabsTest, ClosingShowsTheOneBefore) {
    program.device.lightCount = 7;
    ShowSceneTab(program, 2);
    CloseSceneTab(program, 1);
    EXPECT_EQ(ShownTitle(), "c.ovq");
    CloseSceneTab(program, 1);
    EXPECT_EQ(ShownTitle(), "a.ovq");
    EXPECT_EQ(program.device.lightCount, 7);
    CloseSceneTab(program, 0);
    EXPECT_EQ(program.tabs.tabs.size(), 1);

    ASSERT_TRUE(CreateScene(program));
    program.tabs.tabs[1]->device.lightCount = 3;
    CloseSceneTab(program, 0);
    EXPECT_EQ(program.tabs.current, 0);
    EXPECT_EQ(program.device.lightCount, 3);
}

TEST_F(SceneTabsTest, GamesGoOnInTheBackground) {
    program.tabs.tabs[0]->session->game->gameRunActive = true;
    program.tabs.tabs[2]->session->game->gameRunActive = true;
    program.tabs.tabs[2]->device.lightCount = 3;
    std::vector<int> lights;
    StepBackgroundGames(program, [&](Session& session) {
        EXPECT_EQ(&session, program.tabs.tabs[2]->session.get());
        lights.push_back(program.device.lightCount++);
    });
    EXPECT_EQ(lights, std::vector{3});
    EXPECT_EQ(program.tabs.current, 0);
    EXPECT_EQ(program.tabs.tabs[2]->device.lightCount, 4);
}

// Whoever edited it between two games would lose that work.
TEST_F(SceneTabsTest, ASceneIsLentUntilAllGamesHaveReturnedIt) {
    SceneTab& lender = *program.tabs.tabs[1];
    SceneRecord& lent = *lender.session->scenes->mainScene;
    AddNumberedObjects(lent, 1, 2);
    lent.superRender = true;
    lender.session->project.path = "/games/b.ovq";
    for (const int borrower : {0, 2}) {
        ShowSceneTab(program, borrower);
        ASSERT_EQ(UseEditorSceneAsSecondary(program, 3, "/games/b.ovq"), TabLoan::Lent);
        lent.addedObjects[1]->x += 50;
        lent.superRender = lent.glowTextures = true;
    }
    for (const int borrower : {0, 2}) {
        SlideSceneTabs(program, -1);
        EXPECT_EQ(program.tabs.current, 2);
        ReturnBorrowedTabs(*program.tabs.tabs[borrower]);
    }
    EXPECT_EQ(lent.addedObjects[1]->x, 1);
    EXPECT_TRUE(lent.superRender);
    EXPECT_FALSE(lent.glowTextures);
    SlideSceneTabs(program, -1);
    EXPECT_EQ(program.tabs.current, 1);

    ShowSceneTab(program, 0);
    ASSERT_EQ(UseEditorSceneAsSecondary(program, 3, "/games/b.ovq"), TabLoan::Lent);
    ShowSceneTab(program, 2);
    CloseSceneTab(program, 2);
    EXPECT_EQ(program.tabs.current, 0);
}

TEST_F(SceneTabsTest, BorrowedScenesReturnToTheirStart) {
    SceneRecord& other = *program.tabs.tabs[1]->session->scenes->mainScene;
    AddNumberedObjects(other, 1, 2);
    CurrentSession(program).project.path = "/games/a.ovq";
    program.tabs.tabs[1]->session->project.path = "/games/b.ovq";
    const auto borrow = [&](int slot, const char* path) {
        return UseEditorSceneAsSecondary(program, slot, path);
    };
    EXPECT_EQ(borrow(3, "/games/a.ovq"), TabLoan::None) << "it is the one that asks";
    EXPECT_EQ(borrow(3, "/games/b.ovq"), TabLoan::NotRendered);
    other.superRender = true;
    ASSERT_EQ(borrow(3, "/games/b.ovq"), TabLoan::Lent);
    EXPECT_EQ(FindSceneById(*CurrentSession(program).scenes, 3), &other);
    EXPECT_TRUE(IsBorrowed(*program.tabs.tabs[1], CurrentTab(program)));
    other.addedObjects[1]->x = 50;
    other.addedStates[0].visible = false;
    other.clones.resize(2);
    EXPECT_EQ(borrow(3, "/games/b.ovq"), TabLoan::None) << "the slot is taken";
    EXPECT_EQ(borrow(4, "/games/b.ovq"), TabLoan::Lent);

    CloseSceneTab(program, 2);
    ReturnBorrowedTabs(CurrentTab(program));
    EXPECT_EQ(other.addedObjects[1]->x, 1);
    EXPECT_TRUE(other.addedStates[0].visible);
    EXPECT_TRUE(other.clones.empty());
    EXPECT_EQ(FindSecondaryScene(*CurrentSession(program).scenes, 3), nullptr);

    ASSERT_TRUE(StartGameRun(CurrentSession(program)));
    ASSERT_EQ(borrow(3, "/games/b.ovq"), TabLoan::Lent);
    other.addedObjects[1]->x = 50;
    EXPECT_TRUE(StopGameRun(CurrentSession(program)));
    EXPECT_EQ(other.addedObjects[1]->x, 1);
    EXPECT_FALSE(IsBorrowed(*program.tabs.tabs[1], CurrentTab(program)));

    ASSERT_EQ(borrow(0, "/games/b.ovq"), TabLoan::Lent);
    CloseSceneTab(program, 1);
    EXPECT_TRUE(CurrentTab(program).borrowedTabs.empty());
}
