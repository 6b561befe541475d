#include "platform/fonts/installed_fonts.h"

#include <gmock/gmock.h>

#include <set>

TEST(InstalledFonts, AreFoundInAnyLetterCase) {
    EXPECT_THAT(FindInstalledFont("DEJAVUSANS.TTF"), testing::EndsWith("/DejaVuSans.ttf"));
    EXPECT_EQ(FindInstalledFont("no such font.ttf"), "");
}

TEST(InstalledFonts, SubstitutesKeepKindAndWeight) {
    std::set<std::string> paths = {""};
    for (const char* name : {"tahoma.ttf", "TAHOMABD.TTF", "cour.ttf", "C:\\Fonts\\times.ttf"}) {
        EXPECT_TRUE(paths.insert(FindSubstituteFont(name)).second) << name;
    }
    EXPECT_NE(FindSubstituteFont("no such font.ttf"), "");
}
