#pragma once

// Adds, subtracts and splits the volumes of the current and the second world object. They may be
// stored either way round, and a flat object counts as its whole plane.

#include "engine/edit/core/edit.h"

struct SceneRecord;

enum class VolumeBoolean {
    Add, // each object keeps what lies outside the other; of a room and a solid, the room what lies
         // outside the solid, and that what stands in the room
    Sub, // the second one becomes the wall of the hole that it cuts into the current one
    Split,       // the current object's part in the second one becomes an object of its own
    CutSelected, // as Add, but only by the selected faces of the other
};

struct BooleanOptions {
    VolumeBoolean kind = VolumeBoolean::Add;
    bool fullCutting = false; // open cutters: their faces cut as whole planes
    bool exactTest = false;   // open cutters: only faces that cross the other object cut it
};

// Refused, and nothing changes: the surfaces don't cross.
Outcome BooleanOperation(Edit& edit, const BooleanOptions& options);

// What every operation on two volumes needs. Nothing: two world objects aren't selected.
struct VolumePair {
    ObjectRef current, second;
};
std::optional<VolumePair> SelectedVolumes(const SceneRecord& scene);
constexpr std::string_view badBooleanMessage = "Bad selection for boolean operation.";

// Whether the normals point into the object: those of a closed one are asked, for others the
// way in which its kind is stored counts.
bool IsTurnedInward(SceneRecord& scene, ObjectRef object);
