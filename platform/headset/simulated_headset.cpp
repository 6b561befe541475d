#include "platform/headset/simulated_headset.h"

#include <chrono>
#include <cmath>
#include <thread>

#include "platform/system/machine.h"

namespace {

constexpr float eyeDistance = 0.064f; // metres

std::array<float, 4> Turned(float yaw, float pitch) {
    const float sy = std::sin(yaw / 2), cy = std::cos(yaw / 2);
    const float sp = std::sin(pitch / 2), cp = std::cos(pitch / 2);
    return {cy * sp, sy * cp, -sy * sp, cy * cp}; // first about x, then about y
}

} // namespace

SimulatedHeadset::SimulatedHeadset() {
    name = "Simulated";
    eyeWidth = 1200;
    eyeHeight = 960;
    mirrorShape = static_cast<float>(eyeWidth) / static_cast<float>(eyeHeight);
}

HeadsetState SimulatedHeadset::BeginFrame(HeadsetFrame& frame) {
    const double now = ClockSeconds();
    if (nextFrame > now) {
        std::this_thread::sleep_for(std::chrono::duration<double>(nextFrame - now));
    }
    nextFrame = std::max(nextFrame, now) + frameSeconds;

    HeadsetState state = HeadsetState::Shown;
    if (!states.empty()) {
        state = states.front();
        states.pop_front();
    }
    for (int eye = 0; eye < 2; eye++) {
        const float side = eye == 0 ? -eyeDistance / 2 : eyeDistance / 2;
        HeadsetEye& seen = frame.eyes[eye];
        seen.pose.orientation = Turned(yaw, pitch);
        seen.pose.position = {head[0] + side * std::cos(yaw), head[1],
                              head[2] - side * std::sin(yaw)};
        // Each eye sees less of the nose's side.
        seen.left = eye == 0 ? 1.2f : 1.0f;
        seen.right = eye == 0 ? 1.0f : 1.2f;
        seen.up = seen.down = (seen.left + seen.right) / 2 / mirrorShape;
    }
    frame.hands = hands;
    return state;
}

void SimulatedHeadset::SubmitEye(int eye, const GpuTexture&) {
    submitted[eye]++;
}

void SimulatedHeadset::EndFrame() {}

void SimulatedHeadset::FollowPointer(float x, float y) {
    constexpr float farthestYaw = 2.5f, farthestPitch = 1.2f;
    yaw = -x * farthestYaw;
    pitch = y * farthestPitch;
}
