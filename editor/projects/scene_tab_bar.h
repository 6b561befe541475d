#pragma once

// The tabs along the top of the 3D view: one for each open project, a box that closes the shown one
// and a box for a new one. While a game runs the bar slides away until the pointer comes near.
//
// F1 and F2 show the next and the previous tab. Tabs come and go only while no game runs; the mouse
// can always show another one, unless the running game borrowed it.

#include "editor/viewport/view_text.h"

struct EditorProgram;

enum class TabBarPart { None, Tab, CloseBox, NewTab };

struct TabBarHit {
    TabBarPart part = TabBarPart::None;
    int tab = 0; // of Tab and CloseBox

    bool operator==(const TabBarHit&) const = default;
};

struct TabBarShape {
    int boxWidth = 0; // and height of the bar
    int tabWidth = 0;
    int tabCount = 0;
    int currentTab = 0; // the one with a close box that works
};

// What the program has of it. Pixels.
struct SceneTabBar {
    int tabBarHeight = 0;
    int tabBarBottom = 0;  // the pointer is in the bar above it
    float tabBarSlide = 1; // 0: hidden
    float tabBarClock = 0; // for the tab whose textures are coming in
    std::array<ShownText, 4> titles = {
        {{.texture = 1105}, {.texture = 1106}, {.texture = 1107}, {.texture = 1108}}};
};

// viewWidth: of the 3D view, without panels at its right.
TabBarShape SceneTabBarShape(const EditorProgram& program, int viewWidth);
TabBarHit FindTabBarPart(const TabBarShape& shape, int x);

// With each frame, before the 3D view is drawn: how far the bar has slid.
void AdvanceSceneTabBar(EditorProgram& program, int mouseY, double seconds);
// And behind it. showsHover: the pointer is in the view.
void DrawSceneTabBar(EditorProgram& program, int viewWidth, int mouseX, int mouseY,
                     bool showsHover);

// A press of the left button. True: it went to the bar.
bool HandleSceneTabBar(EditorProgram& program, int viewWidth, int x, int y);
// True: the key was for the tabs.
bool HandleSceneTabKey(EditorProgram& program, int key);

// Commands. Both do nothing while a game runs.
void DoNewSceneTab(EditorProgram& program);
// Asks before changes are lost.
void DoCloseSceneTab(EditorProgram& program, int tab);

// The sign of boxes that close something, within a square.
void DrawCross(RenderDevice& device, float x, float y, float size, const Vec3& colour);
