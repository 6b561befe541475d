#pragma once

// "Silly Impostors": clicks put copies of the replicate onto the current object, standing along its
// surface. Page up and down scale them, the arrows turn them, or with L move them along the
// surface; Y turns by a quarter, space begins anew, and with Shift they sink into the surface.
// Those that follow the relief then also reach parts of it that lie far away, and with X give way
// to the copies that they join.

#include "editor/tools/mouse_tools.h"

bool IsSurfacePlacingClick(const MousePass& pass);
PassGoes ApplySurfacePlacingClick(MousePass& pass);

// In every frame while the tool is on: takes its keys, and shows what a click would place.
void DrawSurfacePlacing(EditorProgram& program);
