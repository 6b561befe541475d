#pragma once

// What the frame around all commands knows of them by their ids, so that no row has to say it.

bool IsRefusedInModuleMode(int id);

// It reads or writes the pixels of textures, which may still be coming in.
bool WaitsForTextures(int id);

// What it means for the keys of the keyframe track.
enum class AnimationImpact { None, MovesObjects, ChangesObjects };
AnimationImpact ClassifyAnimationImpact(int id);
