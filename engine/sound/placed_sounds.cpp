#include "engine/sound/placed_sounds.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// A sound is at its full volume up to the first distance, and fades until the second. Beyond the
// third it is left as it is.
constexpr float nearDistance = 16;
constexpr float farDistance = 48;
constexpr float ignoredDistance = 64;
constexpr float faintestVolume = 0.05f;

// In 60ths of a second: sources that move are asked for at least that often.
constexpr float longestPause = 15;

void PlaceSound(SoundSlot& sound, const Sound3DRequest& request, const Vec3& eye,
                const Mat4& viewMatrix) {
    const Vec3 offset = request.position - eye;
    const float nearness = (farDistance - Vec3Length(offset)) / (farDistance - nearDistance);
    SetSoundVolume(
        sound, std::clamp(std::clamp(nearness, 0.0f, 1.0f) * request.volume, faintestVolume, 1.0f));

    Mat4 turn;
    Vec3 direction = Transformed(offset, Mat4RotationPart(viewMatrix, turn));
    Vec3Normalize(direction);
    SetSoundPan(sound, 0.25f * direction.x * direction.x * direction.x + 0.5f);
}

} // namespace

void AddSound3DRequest(std::vector<Sound3DRequest>& requests, const Sound3DRequest& request) {
    if (!std::isfinite(
            Vec3Length(request.position))) { // near no other, it would be added each time
        return;
    }
    // Left at its old place, a source that moves would go on being heard from where it came
    // nearest.
    constexpr float shortMove = 4;
    Sound3DRequest* source = nullptr;
    float nearest = std::numeric_limits<float>::max();
    for (Sound3DRequest& each : requests) {
        const float move = Vec3Length(each.position - request.position);
        const bool isMoving = each.age > 0 && each.age < longestPause;
        if (each.sound == request.sound && (move < shortMove || isMoving) && move < nearest) {
            source = &each;
            nearest = move;
        }
    }
    if (source != nullptr) {
        *source = request;
    } else {
        requests.push_back(request);
    }
}

void DropEarlierSound3DRequests(std::vector<Sound3DRequest>& requests, int sound) {
    std::erase_if(requests, [sound](const Sound3DRequest& request) {
        return request.sound == sound && request.age > 0;
    });
}

void DropSound3DRequests(std::vector<Sound3DRequest>& requests, int sound) {
    std::erase_if(requests,
                  [sound](const Sound3DRequest& request) { return request.sound == sound; });
}

void AgeSound3DRequests(std::vector<Sound3DRequest>& requests, float time) {
    for (Sound3DRequest& request : requests) {
        request.age += std::min(time, longestPause / 2); // a frame that hangs is still one frame
    }
}

void UpdatePositionalSounds(std::vector<Sound3DRequest>& requests,
                            std::span<SoundSlot* const> sounds, const Vec3& eye,
                            const Mat4& viewMatrix) {
    std::erase_if(requests, [&](const Sound3DRequest& request) {
        return sounds[request.sound] == nullptr || !IsSoundPlaying(*sounds[request.sound]);
    });
    struct Nearest {
        const Sound3DRequest* request = nullptr;
        float distance = ignoredDistance;
    };
    std::vector<Nearest> nearest(sounds.size());
    for (const Sound3DRequest& request : requests) {
        const float distance = Vec3Length(request.position - eye);
        if (distance < nearest[request.sound].distance) {
            nearest[request.sound] = {&request, distance};
        }
    }
    for (size_t i = 0; i < sounds.size(); i++) {
        if (nearest[i].request != nullptr) {
            PlaceSound(*sounds[i], *nearest[i].request, eye, viewMatrix);
        }
    }
}
