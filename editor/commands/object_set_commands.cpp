// The popups "Set" and "Physic" of the Create menus: what kind of things objects are, and the lines
// of their texts.

#include "editor/commands/command.h"
#include "engine/edit/core/edit.h"
#include "engine/edit/objects/object_kinds.h"
#include "engine/edit/objects/script_lines.h"

namespace {

template <ObjectKind kind>
Outcome SetKind(Edit& edit) {
    return SetObjectKind(edit, kind);
}

Outcome SetSmoothing(Edit& edit, const CommandCall& call) {
    return SetWorldSmoothing(edit, call.level);
}

template <AddedProperty property>
Outcome Set(Edit& edit) {
    return SetAddedProperty(edit, property);
}

constexpr PhysicsLine physicsLines[] = {
    {"LINK"}, {"PIVOTX"}, {"PIVOTY"}, {"PIVOTZ"}, {.word = "SPRING", .isSpring = true}};

template <bool toSecond>
Outcome AddPhysics(Edit& edit, const CommandCall& call) {
    PhysicsLine line = physicsLines[call.level];
    line.toSecond = toSecond;
    return AddPhysicsLine(edit, line);
}

Outcome Deform(Edit& edit, const CommandCall& call) {
    return AddDeformableLine(edit, call.level == 1);
}

constexpr Command rows[] = {
    {557, "Set Interior Empty", Needs::Object | Needs::NoModule, SetKind<ObjectKind::Empty>, 0,
     "set empty"},
    {558, "Set Interior Plain", Needs::Object | Needs::NoModule, SetKind<ObjectKind::Plain>, 0,
     "set plain"},
    {559, "Set Exterior", Needs::Object | Needs::NoModule, SetKind<ObjectKind::Exterior>, 0,
     "set exterior"},
    {303, "Set all exterior", Needs::NoModule, SetAllExterior},
    {665, "Set to Smooth", Needs::WorldObject | Needs::NoModule, SetSmoothing, 1},
    {666, "Unset to smooth", Needs::WorldObject | Needs::NoModule, SetSmoothing, 0},

    {46000, "Set Dynamic", Needs::AddedObject | Needs::NoModule, Set<AddedProperty::Dynamic>},
    {46001, "Set Unbreakable", Needs::AddedObject | Needs::NoModule,
     Set<AddedProperty::Unbreakable>},
    {46002, "Set Fixed", Needs::AddedObject | Needs::NoModule, Set<AddedProperty::Fixed>},
    {46004, "Set Env Mapping", Needs::AddedObject | Needs::NoModule,
     Set<AddedProperty::EnvMapping>},
    {46005, "Set Non Env Mapping", Needs::AddedObject | Needs::NoModule,
     Set<AddedProperty::NoEnvMapping>},
    {57218, "Set Full Normals", Needs::AddedObject | Needs::NoModule,
     Set<AddedProperty::FullNormals>},
    {57219, "Unset Full Normals", Needs::AddedObject | Needs::NoModule,
     Set<AddedProperty::NoFullNormals>},
    {46020, "Set Cast shadow", Needs::AddedObject | Needs::NoModule,
     Set<AddedProperty::CastsShadows>},
    {46021, "Set Do not cast shadows", Needs::AddedObject | Needs::NoModule,
     Set<AddedProperty::NoShadows>},
    {57019, "Set Glass", Needs::AddedObject | Needs::NoModule, Set<AddedProperty::Glass>},
    {57216, "Set Non Glass", Needs::AddedObject | Needs::NoModule, Set<AddedProperty::NoGlass>},
    {46008, "Set Full Mesh", Needs::AddedObject, Set<AddedProperty::FullMesh>},
    {46006, "Set Mesh", Needs::AddedObject | Needs::NoModule, Set<AddedProperty::Mesh>},
    {46007, "Set Box", Needs::AddedObject | Needs::NoModule, Set<AddedProperty::Box>},
    {46009, "Set Sphere", Needs::AddedObject | Needs::NoModule, Set<AddedProperty::Sphere>},
    {16299, "Toggle Draw Flat", Needs::Object, ToggleDrawFlat},

    {243, "Vertices Static Physic Link", Needs::AddedObject | Needs::NoModule, AddPhysics<false>,
     0},
    {15574, "Vertices Static Physic Pivot X", Needs::AddedObject, AddPhysics<false>, 1},
    {15575, "Vertices Static Physic Pivot Y", Needs::AddedObject, AddPhysics<false>, 2},
    {15576, "Vertices Static Physic Pivot Z", Needs::AddedObject, AddPhysics<false>, 3},
    {15577, "Vertices Static Physic Spring", Needs::AddedObject, AddPhysics<false>, 4},
    {244, "Vertices Physic Link", Needs::AddedObject | Needs::NoModule, AddPhysics<true>, 0},
    {15570, "Vertices Physic Pivot X", Needs::AddedObject, AddPhysics<true>, 1},
    {15571, "Vertices Physic Pivot Y", Needs::AddedObject, AddPhysics<true>, 2},
    {15572, "Vertices Physic Pivot Z", Needs::AddedObject, AddPhysics<true>, 3},
    {15573, "Vertices Physic Spring", Needs::AddedObject, AddPhysics<true>, 4},
    {281, "Deformable", Needs::AddedObject | Needs::NoModule, Deform, 0},
    {282, "Deformable Wind", Needs::AddedObject | Needs::NoModule, Deform, 1},
    {472, "Set Script", Needs::AddedObject | Needs::NoModule, SetBlockingScript},
};

} // namespace

std::span<const Command> ObjectSetCommands() {
    return rows;
}
