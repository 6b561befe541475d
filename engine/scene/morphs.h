#pragma once

// Added objects that are shown between two of their vertex keys. Keys beyond the ends mean the
// first or the last one; objects that don't exist or have no keys are ignored.

#include <span>

struct AddedMorph;
struct SceneRecord;

// The draws of a baked scene blend the keys. In any other the vertices themselves are moved.
void ShowAddedMorph(SceneRecord& scene, const AddedMorph& morph);

// The same, and keyframes leave the object's morph alone for the rest of the frame.
void SetAddedMorph(SceneRecord& scene, int object, int key1, int key2, float t);
// What keyframes ask for, of the objects whose morph isn't set yet.
void ShowAnimatedMorphs(SceneRecord& scene, std::span<const AddedMorph> morphs);
// With each step of the animation.
void ForgetSetMorphs(SceneRecord& scene);

// ---- The same shapes in both lights

// The plain light draws an object's vertices, and the baked one the keys that its state names.
// These keep the shape that is seen when one light takes the place of the other.
void TakeShapesIntoBakedLight(SceneRecord& scene);
void TakeShapesOutOfBakedLight(SceneRecord& scene);
