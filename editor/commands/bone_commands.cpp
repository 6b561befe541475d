// The popup "Biped / Quadriped".

#include "editor/commands/command.h"
#include "engine/edit/rigging/bone_trees.h"

namespace {

constexpr Command rows[] = {
    {40148, "New Biped", Needs::WorldObject, NewBiped},
    {550, "New Quadriped", Needs::WorldObject, NewQuadruped},
    {40137, "Tree weights", Needs::WorldObject, WeightByTree},
    {338, "Delete", Needs::WorldObject, DeleteTree},
};

} // namespace

std::span<const Command> BoneCommands() {
    return rows;
}
