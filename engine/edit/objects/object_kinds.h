#pragma once

// What kinds of things objects are: how they are drawn, lit, and met by others.

#include "engine/edit/core/edit.h"

struct SceneRecord;

// What a world object is. Those that are no rooms are stored inside out, so the faces turn round
// with the kind, and are seen as before. Of an added object it says what light it gets.
enum class ObjectKind { Empty, Plain, Exterior };

Outcome SetObjectKind(Edit& edit, ObjectKind kind);                    // of all targets
Outcome SetAllExterior(Edit& edit);                                    // all world objects
void SetWorldStatus(SceneRecord& scene, ObjectRef object, int status); // the same for any status

// The sign of a metaball's part: it adds to the surface or takes away from it.
Outcome SetMetaballSign(Edit& edit, bool isPositive);

// What added objects have beside their kind. Markers named "TAG" have none of it.
enum class AddedProperty {
    Dynamic,
    Unbreakable,
    Fixed,
    Glass,
    NoGlass,
    EnvMapping,
    NoEnvMapping,
    FullNormals,
    NoFullNormals,
    CastsShadows,
    NoShadows,
    // The shape that others meet.
    Box,
    Sphere,
    Mesh,
    FullMesh
};
Outcome SetAddedProperty(Edit& edit, AddedProperty property);

// Of world objects: see KeptWorldState.
Outcome SetWorldSmoothing(Edit& edit, int smoothing);
