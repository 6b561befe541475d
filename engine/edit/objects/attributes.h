#pragma once

// What kind of thing the current object is. Both refuse when there is none.

#include "engine/edit/core/edit.h"

struct Object3D;
struct SceneRecord;

Outcome SetObjectAttribute(Edit& edit, int status);
Outcome SetObjectEnvMapping(Edit& edit, bool isOn);

// Faces without an environment map get the scene's first texture.
void FillEnvironmentMaps(const SceneRecord& scene, Object3D& mesh);

// What the dialog "Attributes" sets. Each kind of object has its own.
struct ObjectAttributes {
    std::string name;
    int status = 0;

    bool isSmooth = false; // of world objects

    // Of added ones.
    std::string text; // its tags
    bool envMapped = false;
    bool castsShadows = true;
    bool fullNormals = false;
    int shape = 0; // for physics: 0 box, 1 to 3 cylinders, 4 sphere, 5 mesh, 6 full mesh

    bool operator==(const ObjectAttributes&) const = default;
};

ObjectAttributes AttributesOf(const SceneRecord& scene, ObjectRef object);
// Of the current object. Those that are as they were write no line.
Outcome SetObjectAttributes(Edit& edit, const ObjectAttributes& attributes);
