#pragma once

// One picture of the edited scene, with all that the editor shows in it. In a frame:
//
//     SyncSceneObjectsAfterEdit(program); // view_buffers.h
//     SetEditorView(program);             // view_space.h
//     DrawBackgroundPicture(program);     // view_guides.h
//     DrawGroundGrid(program);
//     DrawViewport(program, true);
//
// A scene with baked light is drawn as games draw it; any other one by object_passes.h.

struct EditorProgram;

// Into the device's current target and viewport. Without fullPass it is the source of the glow: it
// has no guides and texts, and no time passes.
void DrawViewport(EditorProgram& program, bool fullPass);
