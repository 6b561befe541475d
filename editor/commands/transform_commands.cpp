// The arrows of the tool bar, and the popups "Rotation", "Scale", "Flip" and "Twist".

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "editor/tools/free_rotation.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/objects/positioning.h"
#include "engine/edit/objects/transforming.h"
#include "engine/edit/objects/vertex_motion.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"

namespace {

TransformKeys KeysOf(const CommandCall& call) {
    return {call.keys.shift, call.keys.ctrl, call.keys.alt, call.keys.enter};
}

// Levels run through moving, turning and scaling; in each through x, y and z, first the positive.
void Arrow(EditorProgram& program, const CommandCall& call) {
    const StepOptions options = {.kind = static_cast<StepKind>(call.level / 6),
                                 .axis = call.level / 2 % 3,
                                 .isPositive = call.level % 2 == 0,
                                 .isCoarse = call.keys.space,
                                 .keys = KeysOf(call),
                                 .length = CloseUpScale(CurrentScene(program))};
    EditorState& editor = CurrentEditor(program);
    if (options.kind != StepKind::Scale && editor.animationPlayState == animationPlaying) {
        editor.animationPlayState = animationStopAsked;
    }
    const auto step = [options, holdsShape = editor.modes.shapeEditState == 1](Edit& edit) {
        StepTarget& target = edit.bench.shares.Get<StepMode>().target;
        target = holdsShape ? StepTarget::ShapePath : target;
        // A lamp's range has its own handle.
        const bool isLamp = edit.scene.lightEditMode && target == StepTarget::Selection;
        return isLamp && options.kind == StepKind::Scale ? NothingToDo() : ApplyStep(edit, options);
    };
    RunEdit(program, call.id, step, {.refusalAsTip = true});
}

template <int axis>
Outcome Rotate(Edit& edit, const CommandCall& call) {
    return RotateByAngle(edit, {axis, call.level, true, KeysOf(call)});
}

void RotateFreely(EditorProgram& program, const CommandCall&) {
    StartFreeRotation(program);
}

enum Along { all, horizontal, vertical };

template <Along along, int times, int divisor>
Outcome Scale(Edit& edit, const CommandCall& call) {
    constexpr int largestSpread = 10;
    constexpr float factor = static_cast<float>(times) / divisor;
    constexpr float across = along == vertical ? 1 : factor, up = along == horizontal ? 1 : factor;
    const bool spreads = call.keys.ctrl && times <= largestSpread && divisor <= largestSpread;
    return ScaleByFactors(
        edit, {{across, up, across}, true, {.shift = call.keys.shift, .ctrl = spreads}});
}

Outcome ScaleRadially(Edit& edit) {
    std::vector<ObjectRef> target = CurrentTarget(edit.scene);
    const Outcome checked = LeaveOutFigures(edit.scene, target, "deform");
    return IsDone(checked) ? ChangeMeshes(edit, target, RadialScale) : checked;
}

template <bool atSide>
Outcome Flip(Edit& edit, const CommandCall& call) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (edit.scene.vertexSelectMode || !current) {
        return NothingToDo();
    }
    const bool leavesBones = call.keys.shift && SkeletonOf(edit.scene, *current) != nullptr;
    return FlipObjects(edit, {call.level, atSide && !call.keys.shift, !leavesBones});
}

template <int highDegrees, int lowDegrees>
Outcome Twist(Edit& edit, const CommandCall& call) {
    std::vector<ObjectRef> objects = Targets(edit.scene);
    if (Outcome checked = LeaveOutFigures(edit.scene, objects, "twist"); !IsDone(checked)) {
        return checked;
    }
    bool isTwisted = false;
    Outcome outcome = ChangeMeshes(edit, objects, [&](Object3D& mesh) {
        isTwisted |= TwistObjectAlongAxis(mesh, highDegrees, lowDegrees, UnitAxis(call.level));
    });
    return IsDone(outcome) && !isTwisted ? NothingToDo() : outcome;
}

Outcome Point(Edit& edit, const CommandCall& call) {
    return PointToSecond(edit, call.level);
}

Outcome SetToUpper(Edit& edit) {
    if (!edit.scene.vertexSelectMode) {
        return NothingToDo();
    }
    return ChangeMeshes(edit, CurrentTarget(edit.scene), SetSelectedVerticesToUpper,
                        "SET TO UPPER");
}

constexpr unsigned ofObjects = Needs::Object | Needs::NoModule | Does::MoveObjects;

constexpr Command rows[] = {
    {CommandId::MoveXPlus, "Translation x positive", Needs::NoModule | Does::MoveObjects, Arrow, 0,
     "translation x positive"},
    {CommandId::MoveXMinus, "Translation x negative", Needs::NoModule | Does::MoveObjects, Arrow, 1,
     "translation x negative"},
    {CommandId::MoveYPlus, "Translation y positive", Needs::NoModule | Does::MoveObjects, Arrow, 2,
     "translation y positive"},
    {CommandId::MoveYMinus, "Translation y negative", Needs::NoModule | Does::MoveObjects, Arrow, 3,
     "translation y negative"},
    {CommandId::MoveZPlus, "Translation z positive", Needs::NoModule | Does::MoveObjects, Arrow, 4,
     "translation z positive"},
    {CommandId::MoveZMinus, "Translation z negative", Needs::NoModule | Does::MoveObjects, Arrow, 5,
     "translation z negative"},
    {CommandId::RotateXPlus, "Rotation x positive", Needs::NoModule | Does::MoveObjects, Arrow, 6,
     "rotation x positive"},
    {CommandId::RotateXMinus, "Rotation x negative", Needs::NoModule | Does::MoveObjects, Arrow, 7,
     "rotation x negative"},
    {CommandId::RotateYPlus, "Rotation y positive", Needs::NoModule | Does::MoveObjects, Arrow, 8,
     "rotation y positive"},
    {CommandId::RotateYMinus, "Rotation y negative", Needs::NoModule | Does::MoveObjects, Arrow, 9,
     "rotation y negative"},
    {CommandId::RotateZPlus, "Rotation z positive", Needs::NoModule | Does::MoveObjects, Arrow, 10,
     "rotation z positive"},
    {CommandId::RotateZMinus, "Rotation z negative", Needs::NoModule | Does::MoveObjects, Arrow, 11,
     "rotation z negative"},
    {CommandId::ScaleXPlus, "Scale x positive", Needs::NoModule | Does::MoveObjects, Arrow, 12,
     "scale x >1"},
    {CommandId::ScaleXMinus, "Scale x negative", Needs::NoModule | Does::MoveObjects, Arrow, 13,
     "scale x <1"},
    {CommandId::ScaleYPlus, "Scale y positive", Needs::NoModule | Does::MoveObjects, Arrow, 14,
     "scale y >1"},
    {CommandId::ScaleYMinus, "Scale y negative", Needs::NoModule | Does::MoveObjects, Arrow, 15,
     "scale y <1"},
    {CommandId::ScaleZPlus, "Scale z positive", Needs::NoModule | Does::MoveObjects, Arrow, 16,
     "scale z >1"},
    {CommandId::ScaleZMinus, "Scale z negative", Needs::NoModule | Does::MoveObjects, Arrow, 17,
     "scale z <1"},

    {40024, "Rotation 90° /x", ofObjects, Rotate<0>, 90, "rotation 90 x"},
    {40020, "Rotation 90° /y", ofObjects, Rotate<1>, 90, "rotation 90 y"},
    {40022, "Rotation 90° /z", ofObjects, Rotate<2>, 90, "rotation 90 z"},
    {40112, "Rotation 45° /x", ofObjects, Rotate<0>, 45, "rotation 45 x"},
    {40092, "Rotation 45° /y", ofObjects, Rotate<1>, 45, "rotation 45 y"},
    {40093, "Rotation 45° /z", ofObjects, Rotate<2>, 45, "rotation 45 z"},
    {40195, "Rotation -90° /x", ofObjects, Rotate<0>, -90},
    {40196, "Rotation -90° /y", ofObjects, Rotate<1>, -90},
    {40197, "Rotation -90° /z", ofObjects, Rotate<2>, -90},
    {40198, "Rotation -45° /x", ofObjects, Rotate<0>, -45},
    {40199, "Rotation -45° /y", ofObjects, Rotate<1>, -45},
    {40200, "Rotation -45° /z", ofObjects, Rotate<2>, -45},
    {16067, "Rotation 180° /x", Needs::Object, Rotate<0>, 180, "rotation 180 x"},
    {40026, "Rotation 180° /y", Needs::Object, Rotate<1>, 180, "rotation 180 y"},
    {16068, "Rotation 180° /z", Needs::Object, Rotate<2>, 180, "rotation 180 z"},
    {292, "Free", Needs::Object | Needs::NoModule, RotateFreely},
    {293, "Reset", ofObjects, ResetRotations, 0, "rotation reset"},
    {15317, "Point /x", Needs::SecondObject, Point, 0},
    {15318, "Point /y", Needs::SecondObject, Point, 1},
    {15319, "Point /z", Needs::SecondObject, Point, 2},

    {40038, "Scale x2", ofObjects, Scale<all, 2, 1>, 0, "scale-mul by 2"},
    {661, "Scale /2", ofObjects, Scale<all, 1, 2>, 0, "scale-div by 2"},
    {16001, "Scale x3", ofObjects, Scale<all, 3, 1>, 0, "scale-mul by 3"},
    {16002, "Scale /3", ofObjects, Scale<all, 1, 3>, 0, "scale-div by 3"},
    {15113, "Scale x4", ofObjects, Scale<all, 4, 1>, 0, "scale-mul by 4"},
    {15114, "Scale /4", ofObjects, Scale<all, 1, 4>, 0, "scale-div by 4"},
    {40168, "Scale 3/4", ofObjects, Scale<all, 3, 4>, 0, "scale-div by 3/4"},
    {16000, "Scale 3/2", ofObjects, Scale<all, 3, 2>, 0, "scale-mul by 3/2"},
    {15112, "Scale x10", ofObjects, Scale<all, 10, 1>, 0, "scale-mul by 10"},
    {40123, "Scale /10", ofObjects, Scale<all, 1, 10>, 0, "scale-div by 10"},
    {40125, "Scale x100", ofObjects, Scale<all, 100, 1>, 0, "scale-mul by 100"},
    {40124, "Scale /100", ofObjects, Scale<all, 1, 100>, 0, "scale-div by 100"},
    {16084, "Scale Horizontal x2", ofObjects, Scale<horizontal, 2, 1>, 0, "scale-mul x2 XZ"},
    {16085, "Scale Horizontal x3/2", ofObjects, Scale<horizontal, 3, 2>, 0, "scale-mul 3/2 XZ"},
    {16282, "Scale Horizontal x3/4", Needs::Object | Does::MoveObjects, Scale<horizontal, 3, 4>},
    {16086, "Scale Horizontal /2", ofObjects, Scale<horizontal, 1, 2>, 0, "scale-mul /2 XZ"},
    {16066, "Scale Vertical x2", ofObjects, Scale<vertical, 2, 1>, 0, "scale-y-mul by 2"},
    {16065, "Scale Vertical /2", ofObjects, Scale<vertical, 1, 2>, 0, "scale-y-div by 2"},
    {448, "Radial Scale", Needs::Object | Needs::NoModule, ScaleRadially, 0, "radial scale"},

    {246, "Flip /x", Needs::SingleSelection | Needs::NoModule | Does::MoveObjects, Flip<true>, 0,
     "flip /x"},
    {247, "Flip /y", Needs::SingleSelection | Needs::NoModule | Does::MoveObjects, Flip<true>, 1,
     "flip /y"},
    {248, "Flip /z", Needs::SingleSelection | Needs::NoModule | Does::MoveObjects, Flip<true>, 2,
     "flip /z"},
    {16266, "Flip Basic /x", Needs::SingleSelection | Does::MoveObjects, Flip<false>, 0},
    {16267, "Flip Basic /y", Needs::SingleSelection | Does::MoveObjects, Flip<false>, 1},
    {16268, "Flip Basic /z", Needs::SingleSelection | Does::MoveObjects, Flip<false>, 2},
    {15797, "Twist up -90° /x", Needs::Object | Needs::NoModule, Twist<90, 0>, 0, "twist"},
    {15798, "Twist up -90° /y", Needs::Object | Needs::NoModule, Twist<90, 0>, 1, "twist"},
    {15799, "Twist up -90° /z", Needs::Object | Needs::NoModule, Twist<90, 0>, 2, "twist"},
    {15800, "Twist up -45° /x", Needs::Object | Needs::NoModule, Twist<45, 0>, 0, "twist"},
    {15801, "Twist up -45° /y", Needs::Object | Needs::NoModule, Twist<45, 0>, 1, "twist"},
    {15802, "Twist up -45° /z", Needs::Object | Needs::NoModule, Twist<45, 0>, 2, "twist"},
    {15803, "Twist +-25° /x", Needs::Object | Needs::NoModule, Twist<25, -25>, 0, "twist"},
    {15804, "Twist +-25° /y", Needs::Object | Needs::NoModule, Twist<25, -25>, 1, "twist"},
    {15805, "Twist +-25° /z", Needs::Object | Needs::NoModule, Twist<25, -25>, 2, "twist"},
    {15714, "Set To Upper", Needs::Object, SetToUpper},
};

} // namespace

std::span<const Command> TransformCommands() {
    return rows;
}
