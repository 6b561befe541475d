#pragma once

// The four groups of a scene, as tabs at the left edge of the 3D view. They slide in when the
// pointer comes near. A click shows a group: new objects belong to it, and what was selected there
// is selected again. The boxes of the shown group choose whose navigation markers are seen with it.

#include "editor/canvas/canvas.h"

struct EditorProgram;
struct SceneRecord;

constexpr int groupCount = 4;

// The program's share. Pixels; minus the strip's thickness: it is out of sight.
struct GroupStrip {
    float groupStripOffset = -1000;
};

struct GroupTab {
    PixelBox box;
    std::array<PixelBox, groupCount> cells; // for each group, on the shown tab
};
// Where they are when the strip is out.
std::array<GroupTab, groupCount> LayOutGroupTabs(EditorProgram& program);

// In each frame: slides, draws, and takes clicks.
void DrawGroupTabs(EditorProgram& program);

void ShowGroup(SceneRecord& scene, int group);
