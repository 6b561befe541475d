#pragma once

// "Silly Impostors": clicks put copies of the replicate onto the current object, standing along its
// surface. Page up and down scale them, the arrows turn them, or with L move them along the
// surface; Y turns by a quarter, and space begins anew. Shift presses their border flat; those that
// are cut, folded or joined with a figure sink into the surface instead. With "Spouze Form", W or X
// lets them lean over the next edge. Ctrl folds a copy over the rim of the flat region under the
// pointer, and with D covers the whole region. A copy that follows the relief reaches parts of it
// that lie far away with the left Shift, and with X gives way to the copies that it joins.

#include "editor/tools/mouse_tools.h"

bool IsSurfacePlacingClick(const MousePass& pass);
PassGoes ApplySurfacePlacingClick(MousePass& pass);

// In every frame while the tool is on: takes its keys, and shows what a click would place.
void DrawSurfacePlacing(EditorProgram& program);
