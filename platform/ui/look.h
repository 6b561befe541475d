#pragma once

// The one look of the program: the colours, fonts and scale that the windows and everything drawn
// with the GPU share. Interface thread only.

#include <string_view>

struct RgbColour {
    int red = 0; // to 255
    int green = 0;
    int blue = 0;

    bool operator==(const RgbColour&) const = default;
};

namespace Look {

// The dark frame around the view: tool bar, column of panels, menus.
constexpr RgbColour frame{37, 37, 38};
constexpr RgbColour frameRaised{62, 62, 64};
constexpr RgbColour frameText{235, 235, 236};
constexpr RgbColour frameMuted{200, 200, 202};
constexpr RgbColour frameFaint{145, 145, 146}; // what can't be used now
constexpr RgbColour menu{85, 85, 86};
constexpr RgbColour menuChosen{110, 110, 111};
constexpr RgbColour menuChosenText{255, 255, 205};
constexpr RgbColour subMenuText{255, 255, 255};
constexpr RgbColour subMenuChosenText{255, 0, 0};

// The light grounds: dialogs, and the title bars and buttons of panels.
constexpr RgbColour dialog{190, 190, 190};
constexpr RgbColour card{204, 204, 204};        // of a group of fields
constexpr RgbColour information{220, 220, 220}; // of what can only be read
constexpr RgbColour button{236, 236, 237};
constexpr RgbColour titleBar{245, 246, 247};
constexpr RgbColour field{255, 255, 255};
constexpr RgbColour border{146, 146, 149};
constexpr RgbColour text{22, 22, 24};
constexpr RgbColour muted{72, 72, 76};
constexpr RgbColour faint{124, 124, 128};
constexpr RgbColour link{0, 60, 190};
constexpr RgbColour fileSize{0, 0, 255};

constexpr RgbColour axisX{244, 84, 84};
constexpr RgbColour axisY{104, 204, 72};
constexpr RgbColour axisZ{84, 152, 255};

// The family that the windows ask for, and its files for those who draw letters themselves
// (FindSystemFont).
constexpr std::string_view fontFamily = "Inter";
constexpr std::string_view fontFile = "Inter-Regular.otf";
constexpr std::string_view boldFontFile = "Inter-SemiBold.otf";
constexpr std::string_view codeFontFamily = "JetBrains Mono";
constexpr std::string_view codeFontFile = "JetBrainsMono-Regular.ttf";
constexpr int fontPoints = 13; // height of the letters' square

} // namespace Look

// What the "Skin" setting chooses.
struct SkinColours {
    RgbColour accent; // of what is chosen, focused or in progress, and of sub-menus
    RgbColour subMenuChosen;
    RgbColour movingTitle; // of a panel that opens or closes
};

constexpr int usualSkin = 1;

// 0: orange, 1: green, 2: violet; other numbers: grey. Open windows change at once.
void SetSkin(int skin);
int CurrentSkin();
SkinColours ColoursOfSkin(int skin);
RgbColour AccentColour();

RgbColour MixColours(RgbColour a, RgbColour b, float partOfB);
// Dark or white, whichever can be read on the ground.
RgbColour ReadableOn(RgbColour ground);

// Pixels to a point: 1.5 on a desktop at 150 %. Without windows it is 1.
float DesktopScale();
