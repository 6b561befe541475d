#pragma once

// The tabs along the top of the 3D view: one for each open project, a box that closes the shown one
// and a box for a new one. While a game runs the bar slides away until the pointer comes near.
//
// Tabs come and go only while no game runs; the mouse and keys can always show another one,
// unless the running game borrowed it.

#include "editor/canvas/canvas.h"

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

// What the program has of it.
struct SceneTabBar {
    float tabBarSlide = 1; // 0: hidden
};

// viewWidth: of the 3D view, without panels at its right.
TabBarShape SceneTabBarShape(const EditorProgram& program, int viewWidth);
TabBarHit FindTabBarPart(const TabBarShape& shape, int x);

// With each frame, before the 3D view is drawn: lets the bar slide, and sets the layout's viewTop.
void AdvanceSceneTabBar(EditorProgram& program);
// And behind it, with the full viewport: draws the bar, and takes a click on it.
void RunSceneTabBar(EditorProgram& program);

// What a click on a tab does: it is shown, unless long work goes on or a game has borrowed it.
void ChooseSceneTab(EditorProgram& program, int tab);
// The same for the next tab (1) or the previous one (-1). Nothing happens while a mouse button is
// held: a tool's drag belongs to the scene it began in.
void SlideSceneTabs(EditorProgram& program, int step);

// Commands. Both do nothing while a game runs.
void DoNewSceneTab(EditorProgram& program);
// Asks before changes are lost.
void DoCloseSceneTab(EditorProgram& program, int tab);

// For this bar, and others that look like it.
TextStyle BarTextStyle(float barHeight);
void DrawBarIcon(Canvas& canvas, const PixelBox& box, std::string_view name, RgbColour ink);
