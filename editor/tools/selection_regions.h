#pragma once

// Regions of the view that are dragged with the mouse, and the vertices that they select while
// they are. All places are in pixels.

#include <vector>

#include "editor/viewport/view_state.h"

enum class RegionShape { Rectangle, Circle, Lasso };

struct SelectionRegion {
    RegionShape shape = RegionShape::Rectangle;
    Vec2 start, end; // the circle is the ellipse in this rectangle
    std::vector<Vec2> lassoPoints = {};
};

// Tells for many points whether they are inside. Its border is outside.
class RegionTest {
public:
    RegionTest(const SelectionRegion& region, int viewHeight);
    bool operator()(float x, float y) const;

private:
    RegionShape shape;
    Vec2 centre, halfSize;
    std::vector<std::vector<float>> lassoRows; // where the lasso crosses each
};

// Shift: a lasso, else Ctrl: a circle, else the space bar: a rectangle.
std::optional<RegionShape> RegionShapeOfKeys(const KeyTable& keys);
void DrawSelectionRegion(EditorProgram& program, const SelectionRegion& region);
// In the lower left corner of the view.
void DrawRegionName(EditorProgram& program, RegionShape shape);

enum class SelectionCombine { Replace, Intersect, Add, Remove };

struct VertexMarking {
    SelectionCombine combine = SelectionCombine::Replace;
    std::vector<char> savedMarks = {}; // the selection when the drag began; empty: none
    bool dualSelectionPass = false;    // for the second object, which shows no markers
};

// In each frame of the drag: selects the object's vertices, and shows them as small squares.
void MarkVerticesInRegion(EditorProgram& program, ObjectRef object, const SelectionRegion& region,
                          const VertexMarking& marking);

// By four points of each: its middle, and half way from there to each corner. While faces are
// culled, and else if asked for, only those that are turned to the eye.
std::vector<char> FacesInRegion(EditorProgram& program, ObjectRef object,
                                const SelectionRegion& region, bool onlyTurnedToEye = false);

// ---- The mapping window: a square of the view that shows a range of map coordinates

struct MappingWindow {
    Vec2 origin;
    float side = 1;
    Vec2 viewMin, viewMax = {1, 1};
};
