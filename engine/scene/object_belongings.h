#pragma once

// What belongs to an object beside its mesh. It goes along with each copy and each part of it:
//
//     ObjectBelongings belongings = CopyBelongings(scene, object); // before the object is deleted
//     const ObjectRef part = *AddNewObject(scene, false, std::move(mesh));
//     GiveBelongings(scene, part, std::move(belongings));
//
// So a part of a figure has its bones, stays in its pose, and reflects as the figure does.

#include "engine/scene/scene_objects.h"

struct ObjectBelongings {
    KeptWorldState world;
    KeptAddedState added;
    std::unique_ptr<Skeleton> skeleton, boneList; // null: it has none
};

ObjectBelongings CopyBelongings(const SceneObjects& scene, ObjectRef object);
// What only the other kind of objects has is dropped.
void GiveBelongings(SceneObjects& scene, ObjectRef object, ObjectBelongings belongings);
