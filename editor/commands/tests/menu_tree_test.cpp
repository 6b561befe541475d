#include "editor/commands/menu_tree.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "editor/commands/command.h"
#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/scene/object_tables.h"

namespace {

std::vector<std::vector<MenuItem>> AllMenus(bool withoutRows) {
    std::vector<std::vector<MenuItem>> menus = {MenuBarItems(withoutRows)};
    for (int menu = 0; menu <= static_cast<int>(ContextMenu::Shader); menu++) {
        menus.push_back(ContextMenuItems(static_cast<ContextMenu>(menu), withoutRows));
    }
    return menus;
}

bool Has(ContextMenu menu, int command) {
    return std::ranges::count(ContextMenuItems(menu, true), command, &MenuItem::command) > 0;
}

} // namespace

TEST(MenuTree, BarHasItsTwelvePopups) {
    std::vector<std::string_view> popups;
    for (const MenuItem& item : MenuBarItems(true)) {
        if (item.level == 0) {
            popups.push_back(item.text);
        }
    }
    EXPECT_THAT(popups,
                testing::ElementsAre("Files", "Edition", "Viewing", "World Objects", "Additionnals",
                                     "Textures", "Lighting", "Bank & Replicates", "Miscellaneous",
                                     "More Metry", "Scripting", "?"));
}

TEST(MenuTree, NoEntryLeadsNowhere) {
    for (const bool withoutRows : {false, true}) {
        for (const std::vector<MenuItem>& items : AllMenus(withoutRows)) {
            for (size_t i = 0; i < items.size(); i++) {
                const MenuItem& item = items[i];
                const int nextLevel = i + 1 < items.size() ? items[i + 1].level : -1;
                SCOPED_TRACE(item.text);
                if (item.command != 0) {
                    EXPECT_LE(nextLevel, item.level);
                    EXPECT_TRUE(withoutRows || item.command == menuNumberOfCommandZero ||
                                FindCommand(item.command) != nullptr);
                } else {
                    const bool isHeading = item.text.empty() || item.text.front() == '_';
                    EXPECT_EQ(nextLevel, isHeading ? item.level : item.level + 1);
                }
            }
        }
    }
}

TEST(MenuTree, EntriesDependOnTheSituation) {
    constexpr int addBoolean = 40034, link = 45100, estimateNormals = 16516, cube = 40069;
    EXPECT_TRUE(Has(ContextMenu::CreatePair, addBoolean));
    EXPECT_FALSE(Has(ContextMenu::CreateSingle, addBoolean));
    EXPECT_TRUE(Has(ContextMenu::CreateAddedKeyed, link));
    EXPECT_FALSE(Has(ContextMenu::CreatePointCloud, link));
    EXPECT_TRUE(Has(ContextMenu::CreatePointCloud, estimateNormals));
    EXPECT_FALSE(Has(ContextMenu::CreateEmpty, estimateNormals));
    EXPECT_TRUE(Has(ContextMenu::CreateEmpty, cube));
    EXPECT_TRUE(Has(ContextMenu::Lights, menuNumberOfCommandZero));
}

TEST(MenuTree, TheSelectionChoosesTheMenu) {
    constexpr ContextMenu wanted[] = {
        ContextMenu::CreatePair,       ContextMenu::CreatePair,      ContextMenu::CreatePair,
        ContextMenu::CreatePair,       ContextMenu::CreateKeyedPair, ContextMenu::CreateSingle,
        ContextMenu::CreatePointCloud, ContextMenu::CreateSeveral,   ContextMenu::CreateAdded,
        ContextMenu::CreateAdded,      ContextMenu::Lights};
    for (size_t i = 0; i < std::size(wanted); i++) {
        SceneRecord scene;
        FillSampleScene(scene);
        SampleSelections()[i].select(scene);
        EXPECT_EQ(ViewContextMenu(scene), wanted[i]) << SampleSelections()[i].name;
    }

    SceneRecord scene;
    EXPECT_EQ(ViewContextMenu(scene), ContextMenu::CreateEmpty);
    for (int i = 0; i < 2; i++) {
        auto mesh = std::make_unique<Object3D>();
        AllocateVerticesAndFaces(*mesh, 3, 1);
        ASSERT_TRUE(AddNewObject(scene, false, std::move(mesh)));
    }
    EXPECT_EQ(ViewContextMenu(scene), ContextMenu::CreateAlikePair);
}
