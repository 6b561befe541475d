#pragma once

// Sounds with a place in the scene: their distance from the camera gives their volume, and their
// direction their pan.

#include <span>
#include <vector>

#include "engine/math/vectors.h"
#include "engine/sound/sound_slots.h"

// A sound can have several places at once, as a fire in each corner; the nearest is heard.
struct Sound3DRequest {
    int sound = 0; // its number among the game's
    float volume = 1;
    Vec3 position;
    float age = 0; // in 60ths of a second; 0: asked for in this frame
};

// Moves the sound's source if there is one nearby, or one that was asked for in one of the last
// frames and not yet in this one. Otherwise this is another source.
void AddSound3DRequest(std::vector<Sound3DRequest>& requests, const Sound3DRequest& request);
// A shot that starts over is heard where the new one falls.
void DropEarlierSound3DRequests(std::vector<Sound3DRequest>& requests, int sound);
// A sound that was stopped or replaced has no place any more.
void DropSound3DRequests(std::vector<Sound3DRequest>& requests, int sound);

// At the start of each frame, which comes so many 60ths of a second after the last.
void AgeSound3DRequests(std::vector<Sound3DRequest>& requests, float time);
// At its end. The requests for sounds that don't play any more are dropped.
void UpdatePositionalSounds(std::vector<Sound3DRequest>& requests,
                            std::span<SoundSlot* const> sounds, const Vec3& eye,
                            const Mat4& viewMatrix);
