#pragma once

// Dialogs of baked light.

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

// "Lighting and Shadows": bakes the light of the scene, and shows the scene with it once the dialog
// is closed. The shading method changes at once.
DialogFlow LightingShadowsDialog(EditorProgram& program);
// The same for the current world object of a scene that has baked light.
DialogFlow SingleObjectLightingDialog(EditorProgram& program);
// "Lightmaps": the pages of tiles that faces take their baked light from.
DialogFlow LightmapsDialog(EditorProgram& program);
