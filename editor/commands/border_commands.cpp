// Commands that close and join the borders of meshes.

#include "editor/commands/command.h"
#include "engine/edit/meshes/border_joins.h"

namespace {

Outcome CloseHole(Edit& edit, const CommandCall& call) {
    return CloseSelectedTopology(edit, call.keys.shift);
}

template <JunctionSource source>
Outcome Join(Edit& edit) {
    return JunctionFaces(edit, source);
}

constexpr Command rows[] = {
    {16039, "Triangulate Close Selected Topology", Needs::Object | Needs::NoModule, CloseHole, 0,
     "close hole"},
    {16413, "With Bank 1", Needs::Object, Join<JunctionSource::Bank1>},
    {16414, "With Bank 2", Needs::Object, Join<JunctionSource::Bank2>},
    {16415, "With Bank 3", Needs::Object, Join<JunctionSource::Bank3>},
    {16416, "With Bank 4", Needs::Object, Join<JunctionSource::Bank4>},
    {16417, "With Replicate", Needs::Object, Join<JunctionSource::Replicate>},
    {16418, "With Selected", Needs::Object, Join<JunctionSource::SecondObject>},
};

} // namespace

std::span<const Command> BorderCommands() {
    return rows;
}
