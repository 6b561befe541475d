// The popup "Align" of the Create menus.

#include "editor/commands/command.h"
#include "engine/edit/core/edit.h"
#include "engine/edit/objects/alignment.h"
#include "engine/scene/scene_record.h"

namespace {

// The smallest sides of figures are no guide, the largest are.
Outcome AlignSmallest(Edit& edit, const CommandCall& call) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (edit.scene.multiSelectMode || (current && SkeletonOf(edit.scene, *current) != nullptr)) {
        return TooManyFaces();
    }
    return AlignSecondObject(edit, {.axis = call.level});
}

Outcome AlignLargest(Edit& edit, const CommandCall& call) {
    return edit.scene.multiSelectMode
               ? TooManyFaces()
               : AlignSecondObject(edit, {.axis = call.level, .largest = true});
}

constexpr Command rows[] = {
    {40225, "Axis X", Needs::Object | Needs::NoModule | Does::MoveObjects, AlignSmallest, 0,
     "align x"},
    {40226, "Axis Y", Needs::Object | Needs::NoModule | Does::MoveObjects, AlignSmallest, 1,
     "align y"},
    {40227, "Axis Z", Needs::Object | Needs::NoModule | Does::MoveObjects, AlignSmallest, 2,
     "align z"},
    {347, "Axis - X", Needs::Object | Needs::NoModule | Does::MoveObjects, AlignLargest, 0,
     "align x"},
    {348, "Axis - Y", Needs::Object | Needs::NoModule | Does::MoveObjects, AlignLargest, 1,
     "align y"},
    {349, "Axis - Z", Needs::Object | Needs::NoModule | Does::MoveObjects, AlignLargest, 2,
     "align z"},
    {46103, "Align Ground", Needs::WorldObject | Needs::NoModule | Does::ChangeObjects,
     AlignKeysOnGround},
};

} // namespace

std::span<const Command> AlignCommands() {
    return rows;
}
