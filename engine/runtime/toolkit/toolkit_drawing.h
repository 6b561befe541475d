#pragma once

// What all widgets and menus are drawn with, and how they see the mouse.

#include "engine/runtime/toolkit/toolkit.h"

struct RenderDevice;

// Pixels of the view.
struct WidgetArea {
    float x = 0, y = 0, w = 0, h = 0;
};

// ---- The toolkit's own pictures

enum ToolkitTexture : int {
    toolbarBackTexture = 959,
    keyCapTexture,
    modelIconTexture,
    projectIconTexture,
    bankIconTexture,
    meshIconTexture,
    pictureIconTexture,
    effectIconTexture,
    soundIconTexture,
    fileIconTexture,
    folderIconTexture,
    mainFontTexture,
    keyFontTexture = 975,
    toolsTexture = 2035,
    greyToolsTexture
};

// For as long as it lives the device's current table has the toolkit's textures at their numbers.
// No script may run meanwhile.
class ToolkitTextures {
public:
    explicit ToolkitTextures(Toolkit& toolkit);
    ToolkitTextures(const ToolkitTextures&) = delete;
    ToolkitTextures& operator=(const ToolkitTextures&) = delete;
    ~ToolkitTextures();

private:
    RenderDevice& device;
    std::shared_ptr<TextureManager> table;
    std::vector<std::pair<int, TextureSlot>> former;
};

struct ToolkitLook {
    std::string fontName; // of a file, as "tahoma.ttf"
    float scale = 1;      // of the font's picture: texts are as large as ever, but sharper
    float viewInches = 10, desktopScale = 1;
};

// Makes the fonts and icons, and begins with the usual colours.
void InitWindowingContext(Toolkit& toolkit, const ToolkitLook& look);
// Dialogs and menus stay, and are drawn again after the next InitWindowingContext.
void FreeWindowingTextures(Toolkit& toolkit);
// Grey of 192 is what shows nothing. With a copy for tools that are disabled.
void SetToolbarPicture(Toolkit& toolkit, ImageBuffer picture);

// ---- Drawing, with the texture and the blending that are set

void FillArea(Toolkit& toolkit, const WidgetArea& area, const Vec4& colour,
              const Vec4& map = {0, 0, 1, 1});
void FillTriangle(Toolkit& toolkit, Vec2 a, Vec2 b, Vec2 c, const Vec3& colour); // clockwise
void DrawItemFrame(Toolkit& toolkit, const WidgetArea& area, const Vec3& colour);
// Nothing outside is drawn from now on.
void ClipToArea(Toolkit& toolkit, const WidgetArea& area);
void ClipToView(Toolkit& toolkit);

// ---- Texts, with the main font. Those of scripts can be UTF-8 or Latin-1.

float LineHeight(const Toolkit& toolkit, float scale); // at least a pixel
float ToolkitTextWidth(const Toolkit& toolkit, std::string_view text, float scale);
void DrawToolkitText(Toolkit& toolkit, float x, float y, std::string_view text, float scale,
                     const Vec3& colour = {1, 1, 1});
void DrawToolkitTextCentered(Toolkit& toolkit, float x, float y, std::string_view text, float scale,
                             const Vec3& colour = {1, 1, 1});
std::vector<std::string> WrapText(const Toolkit& toolkit, std::string_view text, float width,
                                  float scale);
// As many lines as begin within the area.
void DrawWrappedText(Toolkit& toolkit, const WidgetArea& area, std::string_view text, float scale);
enum class KeptPart { Beginning, End, BothEnds }; // names often differ at one of them
// That part of it and "...", if it is too long.
std::string ShortenWithEllipsis(const Toolkit& toolkit, std::string_view text, float scale,
                                float maxWidth, KeptPart kept);

// ---- The mouse. A press acts once: whoever uses it consumes it.

bool PointerInside(const Toolkit& toolkit, const WidgetArea& area);
bool IsHovered(const Toolkit& toolkit, const WidgetArea& area);   // and nothing takes it from there
bool ClickTaken(const Toolkit& toolkit);                          // there is a press to use
bool ClickInside(const Toolkit& toolkit, const WidgetArea& area); // the same, in the area
void ConsumeToolkitClick(Toolkit& toolkit);

// ---- The one scroll bar. Draws it and gives what is the first row or column from now on.

struct ScrollRange {
    int first = 0;
    int last = 0; // that can be the first one; below 1 there is nothing to scroll
    bool isHorizontal = false;
    WidgetArea scrolled = {}; // what the mouse's wheel moves, too
    Vec4 trackColour = {0, 1, 1, 0.4f}, thumbColour = {0, 0, 0, 0.6f};
};
int RunScrollBar(Toolkit& toolkit, const WidgetArea& track, const ScrollRange& range);
