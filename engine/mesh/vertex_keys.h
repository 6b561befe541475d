#pragma once

// The shapes that an object keeps beside its present one.

struct Object3D;

// The vertices take the positions and normals of this key, which exists.
void ApplyAnimationKey(Object3D& object, int key);

// The key whose shape the object has now; -1: none. Of keys with one shape it is the chosen one, or
// else the first.
int FindShownKey(const Object3D& object, int chosen = 0);

// After an edit that moved vertices. `shownKey` was shown before it: where a vertex has left its
// place in that key, its places in all keys follow it by as much. -1: does nothing.
void CarryKeysAlong(Object3D& object, int shownKey);
