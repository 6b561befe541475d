#pragma once

// Puts a new mesh in the place of an object's mesh, or of its selected faces.

#include "engine/edit/core/edit.h"

struct Object3D;

// Gets a copy that it may spoil; null: there is no result.
using Remodel = std::function<std::unique_ptr<Object3D>(Object3D& copy)>;

// Remodels the selected faces and puts them behind the others. With none, or all, it gets the whole
// mesh.
std::unique_ptr<Object3D> RemodelSelectedFaces(const Object3D& mesh, const Remodel& remodel);

// Remodels each object as long work. Nothing is selected in the results. An object stays as it is
// when no face would be left, and clouds of points do.
struct RemodelTexts {
    std::string tip;
    std::string caption = {}; // of the progress; empty: made of the tip
};
Outcome RemodelObjects(Edit& edit, const std::vector<ObjectRef>& objects, ShapeIs shape,
                       const Remodel& remodel, const RemodelTexts& texts);

void ClearMeshSelection(Object3D& mesh);
