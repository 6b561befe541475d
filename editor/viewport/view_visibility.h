#pragma once

// Which objects the 3D view shows, and so which ones the pointer can meet.

#include "editor/state/editor_modes.h"
#include "editor/viewport/picking.h"

struct EditorProgram;
struct SceneRecord;

// It lies wholly beyond the height of "Don't Draw above" or "Don't Draw behind". Added objects
// count as points.
bool IsBeyondHeightCut(const SceneRecord& scene, const ViewOptions& options, ObjectRef object);
// Sets leftOut of all objects: of these, and while scenes are edited of the markers for which icons
// stand.
void LeaveOutObjects(SceneRecord& scene, const ViewOptions& options, bool isGame);

// By its kind, its group and the height cut; while a game runs, also by what that has hidden.
bool IsShownInView(EditorProgram& program, ObjectRef object);
// When the current object has become hidden, or another one was made current: the shown one with
// the nearest number takes its place, in the other table if need be. None is shown: none is
// current.
void LeaveHiddenObject(EditorProgram& program);
// For picks that meet what is shown. It borrows the program.
PickFilter ShownObjectsFilter(EditorProgram& program);

// The current, the second or a marked object of the edited table.
bool IsSelectedInView(const SceneRecord& scene, ObjectRef object);
// It belongs to the multiple selection, and is tinted for it.
bool IsMarkedInView(EditorProgram& program, ObjectRef object);
bool IsCurrentInView(const SceneRecord& scene, ObjectRef object);

// The value of renderCull: rooms and added objects are seen from their fronts, the rest from
// behind.
int CullingOf(const SceneRecord& scene, ObjectRef object);
