#pragma once

// A headset that shows a picture to each eye, with a controller in each hand.
//
//     while (headset->BeginFrame(frame) != HeadsetState::Quit) {
//         for each eye: draw what frame.eyes[eye] sees, then headset->SubmitEye(eye, picture);
//         headset->EndFrame();
//     }
//
// Its space is in metres, with y up from the floor; who looks straight ahead looks along -z.

#include <array>
#include <string>

#include "platform/gpu/gpu.h"

struct HeadsetPose {
    std::array<float, 4> orientation = {0, 0, 0, 1}; // a quaternion: x, y, z, w
    std::array<float, 3> position = {};
};

struct HeadsetEye {
    HeadsetPose pose;
    // Tangents of the angles between straight ahead and the picture's edges; all positive.
    float left = 1, right = 1, up = 1, down = 1;
};

struct HeadsetHand {
    bool isSeen = false; // the pose is known
    HeadsetPose pose;
    bool trigger = false, grip = false, pad = false;
    float stickX = 0, stickY = 0; // right and up are positive, from -1 to 1
};

// Left comes first.
struct HeadsetFrame {
    std::array<HeadsetEye, 2> eyes;
    std::array<HeadsetHand, 2> hands;
};

enum class HeadsetState {
    Shown,
    NotWorn,     // nothing needs to be drawn, but the game goes on
    DisplayLost, // ask again: it may come back
    Quit
};

class Headset {
public:
    virtual ~Headset() = default;

    std::string name;
    int eyeWidth = 0, eyeHeight = 0; // of each eye's picture, in pixels
    bool usesOpenGl = false;         // the device must be made for it
    bool setsPace = false;           // its display is to be waited for, and no other

    // Once before the first frame, and again with a new device. False: the error says why the
    // headset can't show its pictures.
    [[nodiscard]] virtual bool Connect(GpuDevice&, std::string&) { return true; }

    // Waits until the next frame is due.
    virtual HeadsetState BeginFrame(HeadsetFrame& frame) = 0;
    virtual void SubmitEye(int eye, const GpuTexture& picture) = 0;
    virtual void EndFrame() = 0;

    // Where the pointer is in the mirror, from -1 to 1; right and up are positive.
    virtual void FollowPointer(float, float) {}
    // The mirror's width by its height.
    virtual void FollowMirrorShape(float) {}
};
