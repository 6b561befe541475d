#include "editor/commands/tests/command_fixture.h"
#include "editor/state/elements.h"
#include "engine/edit/core/workbench.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/weld.h"

TEST_F(CommandTest, ShippedElementsAreClosedSolids) {
    const std::vector<std::string> names = ElementNames(program.folders.program);
    ASSERT_FALSE(names.empty());
    for (int i = 0; i < std::ssize(names); i++) {
        SCOPED_TRACE(names[i]);
        double volumes[2];
        for (const int style : {0, 1}) {
            CurrentEdit(program).bench.generateParameters.style = style;
            RunCommand(CommandId::FirstElement + i);
            const auto solid = MergeCloseVerticesWith(*Scene().worldObjects.back(), 1e-5f, -1);
            EXPECT_TRUE(style == 1 || IsClosed(*solid));
            volumes[style] = EnclosedVolume(*solid);
        }
        EXPECT_LT(volumes[0], 0) << "solids are stored inside out";
        EXPECT_NEAR(volumes[1] / volumes[0], 1, 0.2) << "bevelled";
    }
    EXPECT_EQ(TakeMessages(), "");
    RunCommand(CommandId::FirstElement + static_cast<int>(names.size()));
    EXPECT_THAT(TakeMessages(), testing::HasSubstr("is empty"));
}
