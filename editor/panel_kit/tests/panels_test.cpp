#include "editor/panel_kit/panels.h"

#include "editor/panel_kit/byte_sizes.h"
#include "editor/panel_kit/panel_layout.h"
#include "editor/panel_kit/tool_icons.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"
#include "platform/ui/tests/window_test.h"

namespace {

TEST(Panels, AreFoundByTitleAndItemsById) {
    PanelList panels;
    for (int i = 0; i < 3; i++) {
        SetPanelTitle(NewPanel(panels), "Modes");
    }
    panels[2].scriptPanel = true;
    EXPECT_EQ(FindPanelByTitle(panels, "Modes"), &panels[1]);
    EXPECT_EQ(FindPanelByTitle(panels, "modes"), nullptr);

    std::vector<int> ids;
    for (const int kind : {PROP_BUTTON, PROP_BLANK, PROP_TEXTBLOCK, PROP_TEXT}) {
        ids.push_back(AddPanelItem(panels[0], "", kind).id);
    }
    EXPECT_THAT(ids, testing::ElementsAre(0, 1, 2, 515));
    EXPECT_EQ(FindPanelItem(panels[0], 3), nullptr);
}

TEST(ByteSizes, Texts) {
    EXPECT_EQ(FormatByteSizeShort(1023), "1023.0o");
    EXPECT_EQ(FormatByteSizeShort(1536), "  2Ko");
}

TEST(Icons, EveryFileDrawsSomethingAndPanelsKnowTheirs) {
    int ofPanels = 0;
    const std::vector<FolderEntry> files = ListFolder(ShippedFolder() + "/icons").value();
    for (const FolderEntry& file : files) {
        if (FileExtensionUpper(file.name) != "SVG") {
            continue;
        }
        const std::string name = file.name.substr(0, file.name.rfind('.'));
        EXPECT_THAT(DrawIcon(name, 16).pixels, testing::Contains(testing::Gt(0))) << name;
        ofPanels += FindPanelIcon(name.substr(name.find('-') + 1) + ".png") == name ? 1 : 0;
    }
    EXPECT_EQ(ofPanels, 44);
    EXPECT_EQ(FindPanelIcon("Add.png"), "");
}

using PanelTextTest = WindowTest;

TEST_F(PanelTextTest, WrapsAtBlanksAndNeverInsideACharacter) {
    Canvas canvas;
    const TextStyle code = {10, Typeface::Code};
    const float width = MeasureText("12345678", code) + 1;
    EXPECT_THAT(WrapPanelText(canvas, "one two three\n\néééééééééé\n", code, width),
                testing::ElementsAre("one two", "three", "", "éééééééé", "éé"));
    EXPECT_THAT(WrapPanelText(canvas, "", code, width), testing::IsEmpty());
}

} // namespace
