#include "engine/shapes/text_mesh.h"

#include <gtest/gtest.h>

#include "engine/mesh/measures.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "platform/files/files.h"
#include "platform/fonts/installed_fonts.h"

TEST(TextMesh, LettersAreSolid) {
    const auto bytes = ReadWholeFile(FindSubstituteFont("arial.ttf"));
    ASSERT_TRUE(bytes);
    const auto font = LoadTextMeshFont(*bytes);
    ASSERT_NE(font, nullptr);
    EXPECT_EQ(LoadTextMeshFont({1, 2, 3}), nullptr);

    struct Case {
        const char* text;
        double leastVolume, mostVolume; // of an em, 0.2 thick
    };
    for (const bool border : {false, true}) {
        for (const Case& c : {Case{"I", 0.005, 0.04}, Case{"O", 0.02, 0.07}, Case{"%", 0.02, 0.08},
                              Case{"i i", 0.005, 0.06}}) {
            const auto mesh = Build3DTextMesh(*font, c.text, {.border = border});
            EXPECT_GT(EnclosedVolume(*mesh), c.leastVolume) << c.text;
            EXPECT_LT(EnclosedVolume(*mesh), c.mostVolume) << c.text;
            const ObjectBounds box = VertexBounds(*mesh);
            EXPECT_NEAR(box.min.x, -box.max.x, 1e-4);
        }
    }
    EXPECT_TRUE(Build3DTextMesh(*font, "  ", {})->faces.empty());

    // A cedilla overlaps its letter, and is as solid.
    const auto volumeOf = [&](const char* text) {
        return EnclosedVolume(*Build3DTextMesh(*font, text, {}));
    };
    EXPECT_GT(volumeOf("\xC7"), volumeOf("C") * 1.01);

    // The gap between letters is a quarter of the rim's width.
    const auto widthOf = [&](const char* text) {
        const ObjectBounds box = VertexBounds(*Build3DTextMesh(*font, text, {.bevelWidth = 0.4f}));
        return box.max.x - box.min.x;
    };
    EXPECT_NEAR(widthOf("II"), 2 * widthOf("I") + 0.1f, 1e-4);
    EXPECT_GT(widthOf("\x97"), widthOf("\x96")); // dashes of the code page
}
