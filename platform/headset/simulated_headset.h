#pragma once

// A headset that isn't there. Its head stands still, or moves as a test says; the mouse in the
// player's window turns it.

#include <deque>

#include "platform/headset/headset.h"

class SimulatedHeadset : public Headset {
public:
    SimulatedHeadset();

    HeadsetState BeginFrame(HeadsetFrame& frame) override;
    void SubmitEye(int eye, const GpuTexture& picture) override;
    void EndFrame() override;
    void FollowPointer(float x, float y) override;
    void FollowMirrorShape(float shape) override { mirrorShape = shape; }

    // What the next frames get.
    std::deque<HeadsetState> states; // one for each frame; afterwards it is shown
    float yaw = 0, pitch = 0;        // of the head, in radians; left and up are positive
    std::array<float, 3> head = {0, 1.6f, 0};
    std::array<HeadsetHand, 2> hands;
    double frameSeconds = 1.0 / 90;

    std::array<int, 2> submitted = {}; // pictures, by eye

private:
    double nextFrame = 0;
    float mirrorShape = 1; // the eyes see as wide and high, so that nothing looks stretched
};
