// Texts that move over the view, and sequences of poses, by the clock of the keyframe animation.

#include <cmath>

#include "engine/animation/posed_vertices.h"
#include "engine/game/game_camera.h"
#include "engine/game/screen_text_slots.h"
#include "engine/game/script_fonts.h"
#include "engine/mesh/object3d.h"
#include "engine/render/program_fonts.h"
#include "engine/render/render_device.h"
#include "engine/scene/morphs.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/overbounds.h"
#include "engine/scriptapi/bones/tree_handlers.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "platform/basics/convert.h"
#include "platform/basics/utf8.h"

namespace {

int LastAnimationKey(const ScriptCall& call) {
    return AnimationKeyCount(call.session->scenes->mainScene->keyframeTrack);
}

template <void (*work)(const ScriptCall&, ScreenTextSlot&)>
int32_t OfSlot(ScriptCall& call) {
    ScreenTextSlot* slot = FindElement(call, 0, RunShare<ScreenTextSlots>(call).slots);
    if (slot == nullptr) {
        return -1;
    }
    work(call, *slot);
    return 0;
}

// ---- Texts

int32_t SetNextColour(ScriptCall& call) {
    RunShare<ScreenTextSlots>(call).textColour = VectorFrom(call, 0);
    return 0;
}

int32_t SetNextScale(ScriptCall& call) {
    RunShare<ScreenTextSlots>(call).textScale = call.Float(0);
    return 0;
}

void SetText(const ScriptCall& call, ScreenTextSlot& slot) {
    const ScreenTextSlots& slots = RunShare<ScreenTextSlots>(call);
    slot = {.zoomSpeed = slot.zoomSpeed,
            .text = ToFontText(call.Text(1)),
            .restPosition = slot.restPosition,
            .zoom = slots.textScale,
            .colour = slots.textColour};
}

void SetRestPosition(const ScriptCall& call, ScreenTextSlot& slot) {
    slot.restPosition = {call.Float(1), call.Float(2)};
}

template <float ScreenTextSlot::*speed>
void SetSpeed(const ScriptCall& call, ScreenTextSlot& slot) {
    slot.*speed = call.Float(1);
}

// Other negative numbers leave the key as it is.
void TakeKey(const ScriptCall& call, int argument, int& key) {
    constexpr int firstKey = -100, lastKey = -101, middleKey = -102;
    const int given = call.Int(argument);
    key = given == firstKey    ? 0
          : given == lastKey   ? LastAnimationKey(call)
          : given == middleKey ? LastAnimationKey(call) / 2
          : given >= 0         ? given
                               : key;
}

template <class Value>
void TakeSegment(const ScriptCall& call, int first, ClockSegment<Value>& segment) {
    TakeKey(call, first, segment.key1);
    TakeKey(call, first + 1, segment.key2);
    if constexpr (std::is_same_v<Value, Vec2>) {
        segment.from = {call.Float(first + 2), call.Float(first + 3)};
        segment.to = {call.Float(first + 4), call.Float(first + 5)};
    } else {
        segment.from = call.Float(first + 2);
        segment.to = call.Float(first + 3);
    }
}

template <auto segment>
void SetSegment(const ScriptCall& call, ScreenTextSlot& slot) {
    TakeSegment(call, 1, slot.*segment);
}

template <auto list>
void SetListedSegment(const ScriptCall& call, ScreenTextSlot& slot) {
    if (auto* segment = FindElement(call, 1, slot.*list)) {
        TakeSegment(call, 2, *segment);
    }
}

// ---- Sequences

// Of the last object whose name contains the text.
template <SlotKind kind>
void BeginSequence(const ScriptCall& call, ScreenTextSlot& slot) {
    const SceneRecord& scene = CurrentScene(call);
    const auto& objects = kind == SlotKind::BonesSequence ? scene.worldObjects : scene.addedObjects;
    const std::string name = ToUtf8(call.Text(1));
    int object = static_cast<int>(objects.size()) - 1;
    while (object >= 0 && objects[object]->name.find(name) == std::string::npos) {
        object--;
    }
    slot.kind = kind;
    slot.speed = call.Float(2);
    slot.sequenceObject = object;
    slot.sequenceLength = 0;
    slot.sequence = {};
}

template <SlotKind kind>
void AppendToSequence(const ScriptCall& call, ScreenTextSlot& slot) {
    if (slot.sequenceLength == segmentsOfSlot) {
        FailOverbounds(call, slot.sequenceLength, segmentsOfSlot);
        return;
    }
    slot.kind = kind;
    slot.sequence[slot.sequenceLength++] = {
        call.Int(1), call.Int(2), static_cast<float>(call.Int(3)), static_cast<float>(call.Int(4))};
}

// ---- Playing

// No value: the animation has no keys to count in.
std::optional<float> WrappedClock(const ScriptCall& call, float speed) {
    const auto keys = static_cast<float>(LastAnimationKey(call));
    return keys > 0 ? std::optional(std::fmod(call.session->game->frameDT * speed, keys))
                    : std::nullopt;
}

template <class Value>
std::optional<Value> ValueAt(const ClockSegment<Value>& segment, std::optional<float> clock) {
    const auto start = static_cast<float>(segment.key1), end = static_cast<float>(segment.key2);
    if (!clock || !(start <= *clock && *clock < end)) {
        return std::nullopt;
    }
    return segment.from + (segment.to - segment.from) * ((*clock - start) / (end - start));
}

// The last segment that covers the clock decides.
template <class Value>
std::optional<Value> ValueAt(const ClockSegments<Value>& segments, std::optional<float> clock) {
    std::optional<Value> value;
    for (size_t i = 0; i < segments.size() && segments[i].key1 >= 0; i++) {
        if (const std::optional<Value> covered = ValueAt(segments[i], clock)) {
            value = covered;
        }
    }
    return value;
}

void PlaySequence(const ScriptCall& call, const ScreenTextSlot& slot) {
    const std::optional<float> pose = ValueAt(slot.sequence, WrappedClock(call, slot.speed));
    if (!pose) {
        return;
    }
    SceneRecord& scene = CurrentScene(call);
    const int object = slot.sequenceObject;
    const int key = TruncateToRange(*pose, -1, boneKeyCount);
    const float share = *pose - std::trunc(*pose);
    if (slot.kind == SlotKind::BonesSequence) {
        RunShare<ScreenTextSlots>(call).playedBonesKey = key;
        if (IsWorldObject(scene, object) && scene.worldSkeletons[object] != nullptr) {
            InterpolateBonesKeys(*scene.worldSkeletons[object], key, key + 1, share);
        }
    } else if (IsAddedObject(scene, object)) {
        Object3D& mesh = ObjectOf(scene, {true, object});
        if (const int last = KeyCount(mesh) - 1; last >= 0) {
            MorphVertexPositions(mesh, std::clamp(key, 0, last), std::clamp(key + 1, 0, last),
                                 share);
        }
        ShowAddedMorph(scene, {object, key, key + 1, share});
    }
}

// A zoomed text grows about its middle.
void DrawSlotText(const ScriptCall& call, const ScreenTextSlot& slot, Vec2 position) {
    const BitmapFont& font = HostOf(call).fonts->defaultTextFont;
    const int halfWidth = ViewportWidth(*call.session) / 2;
    const int halfHeight = ViewportHeight(*call.session) / 2;
    const float x = static_cast<float>(halfWidth) * (position.x + 1);
    const float y = static_cast<float>(halfHeight) * (position.y + 1) -
                    (slot.zoom - 1) * static_cast<float>(font.glyphHeight) / 2;
    RenderDevice& device = DeviceOf(call);
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderBlend, blendAlpha);
    DrawFontTextCentered(font, x, y, slot.text, slot.zoom, slot.colour.x, slot.colour.y,
                         slot.colour.z);
    SetRenderState(device, renderBlend, blendOff);
    SetRenderState(device, renderDepth, depthOn);
}

void Play(const ScriptCall& call, ScreenTextSlot& slot) {
    if (slot.kind != SlotKind::Text) {
        PlaySequence(call, slot);
        return;
    }
    Vec2 position = slot.restPosition;
    if (call.Int(1) != 0) {
        const std::optional<float> clock = WrappedClock(call, slot.speed);
        position = ValueAt(slot.move, clock).value_or(position);
        position = ValueAt(slot.moveSegments, clock).value_or(position);
        const std::optional<float> zoomClock = WrappedClock(call, slot.zoomSpeed);
        slot.zoom = ValueAt(slot.zoomMove, zoomClock).value_or(slot.zoom);
        slot.zoom = ValueAt(slot.zoomSegments, zoomClock).value_or(slot.zoom);
    }
    DrawSlotText(call, slot, position);
}

constexpr ScriptHandler handlers[] = {
    {"setColor", SetNextColour},
    {"setScale", SetNextScale},
    {"addText", OfSlot<SetText>},
    {"setTextOffPos", OfSlot<SetRestPosition>},
    {"setTextAnimSpeed", OfSlot<SetSpeed<&ScreenTextSlot::speed>>},
    {"setTextAnimZoomSpeed", OfSlot<SetSpeed<&ScreenTextSlot::zoomSpeed>>},
    {"setTextAnim", OfSlot<SetSegment<&ScreenTextSlot::move>>},
    {"setTextZoomAnim", OfSlot<SetSegment<&ScreenTextSlot::zoomMove>>},
    {"setTextAnimMulti", OfSlot<SetListedSegment<&ScreenTextSlot::moveSegments>>},
    {"setTextZoomAnimMulti", OfSlot<SetListedSegment<&ScreenTextSlot::zoomSegments>>},
    // Old games call these three, whose values playing never looks at.
    {"setTextState", Answer<0>, Gate::Free},
    {"setTextPos", Answer<0>, Gate::Free},
    {"setTextOffZoom", Answer<0>, Gate::Free},

    {"resetBonesAnim", OfSlot<BeginSequence<SlotKind::BonesSequence>>},
    {"resetMorphAnim", OfSlot<BeginSequence<SlotKind::MorphSequence>>},
    {"setBonesAnim", OfSlot<AppendToSequence<SlotKind::BonesSequence>>},
    {"setMorphAnim", OfSlot<AppendToSequence<SlotKind::MorphSequence>>},
    {"playAnim", OfSlot<Play>, Gate::Device},
};

} // namespace

void BindBonesTextSlotFunctions(Session& session) {
    BindHandlers(session, handlers);
    KeepForEachThread(
        session, [](Session & its) -> auto& { return RunShare<ScreenTextSlots>(its).textScale; });
    KeepForEachThread(
        session, [](Session & its) -> auto& { return RunShare<ScreenTextSlots>(its).textColour; });
}
