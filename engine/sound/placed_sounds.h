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
};

void AddSound3DRequest(std::vector<Sound3DRequest>& requests, const Sound3DRequest& request);

// Once in each frame. The requests for sounds that don't play any more are dropped.
void UpdatePositionalSounds(std::vector<Sound3DRequest>& requests,
                            std::span<SoundSlot* const> sounds, const Vec3& eye,
                            const Mat4& viewMatrix);
