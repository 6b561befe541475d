#pragma once

// What clicks pick beside objects: lamps, bones, vertices, and objects by their textures. All in
// the device's view.

#include <optional>

#include "editor/tools/mouse_tools.h"

struct Object3D;

// The first lamp under the pointer becomes the selected one, and a double click opens its dialog.
// False: there is none, and none is selected.
bool SelectLightUnderCursor(MousePass& pass);

// A click while the current object has a skeleton selects a bone. One that meets none goes on.
bool IsBoneClick(const MousePass& pass);
PassGoes ApplyBonesEditTool(MousePass& pass);

// A click on a temporary node selects it, or links it with the selected one as the panel "Bones
// Edit" has been told.
bool IsNodeClick(const MousePass& pass);
PassGoes EditNodeLinks(MousePass& pass);

// Of the objects that use it, the one nearest to where the camera looks becomes current.
void SelectObjectByTexture(EditorProgram& program, int texture);

// The first vertex of the guide that is seen less than so many pixels from the point; -1: none.
int FindGuideVertexNearPoint(EditorProgram& program, const Object3D& guide, const Vec3& point,
                             float pickRadius);

// Among the vertices of the current and the second object that are seen in the box. One of the
// second object is given as ~v, as in the view's facePickList.
std::optional<int> PickVertexNearBoxCentre(EditorProgram& program, Vec2 corner, Vec2 otherCorner);
