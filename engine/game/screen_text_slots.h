#pragma once

// Slots that scripts play by the clock of the keyframe animation. Each holds a text that moves
// over the view, or a sequence that poses an object.

#include <array>
#include <string>

#include "engine/math/vectors.h"

constexpr int screenTextSlotCount = 128;
constexpr int segmentsOfSlot = 64;

// From one value to another while the clock goes from key1 to key2. In a list a negative key1 is
// the end.
template <class Value>
struct ClockSegment {
    int key1 = -1, key2 = -1;
    Value from = {}, to = {};
};

template <class Value>
using ClockSegments = std::array<ClockSegment<Value>, segmentsOfSlot>;

enum class SlotKind { Text, BonesSequence, MorphSequence };

struct ScreenTextSlot {
    SlotKind kind = SlotKind::Text;
    float speed = 1, zoomSpeed = 0; // factors of the clock

    std::string text;  // Latin-1
    Vec2 restPosition; // from -1 to 1 across the view
    float zoom = 1;
    Vec3 colour = {1, 1, 1};
    ClockSegment<Vec2> move;
    ClockSegment<float> zoomMove;
    ClockSegments<Vec2> moveSegments;
    ClockSegments<float> zoomSegments;

    int sequenceObject = -1; // a world object or an added one, by the kind; -1: none
    int sequenceLength = 0;
    ClockSegments<float> sequence; // its values are keys of the object
};

// A run share.
struct ScreenTextSlots {
    std::array<ScreenTextSlot, screenTextSlotCount> slots;
    float textScale = 1; // these two go into the next text
    Vec3 textColour = {1, 1, 1};
    int playedBonesKey = -1; // that a sequence reached last, for the editor; -1: none
};
