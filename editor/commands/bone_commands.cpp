// The popup "Biped / Quadriped".

#include "editor/commands/command.h"
#include "engine/edit/rigging/bone_trees.h"

namespace {

constexpr Command rows[] = {
    {40148, "New Biped", Needs::WorldObject | Needs::NoModule, NewBiped},
    {550, "New Quadriped", Needs::WorldObject | Needs::NoModule, NewQuadruped},
    {40137, "Tree weights", Needs::WorldObject | Needs::NoModule, WeightByTree},
    {338, "Delete", Needs::WorldObject | Needs::NoModule | Does::ChangeObjects, DeleteTree},
};

} // namespace

std::span<const Command> BoneCommands() {
    return rows;
}
