#pragma once

// The nodes with skeletons that an FBX file gives.

#include <span>

#include "engine/formats/fbx/fbx_geometry.h"
#include "engine/formats/model/model_files.h"

// What all nodes of one import are made from.
struct FbxAssembly {
    const FbxImportState& state;
    FbxMaterialIds materials;
    Mat4 toSystem; // from the file's world
    Vec3 place;    // the state's, in the system's axes: in the end all objects are moved there
};

// The nearest place for an object that is still the same once it was moved.
inline Vec3 PlaceThatStays(const FbxAssembly& assembly, const Vec3& place) {
    return (assembly.place + place) - assembly.place;
}

// Joins the skinned meshes, whose plain nodes the scene has in the same order, into one with a
// skeleton. A binary file may give alternatives to it that lack the added root:
//
//   "*TREE name"      one mesh with its own tree, where the file has a tree for each mesh
//   "*CORECTED name"  the whole, with vertices that no bone moves bound to the nearest fork
//
// False: a mesh is damaged.
[[nodiscard]] bool AddFbxFigures(const FbxAssembly& assembly, std::span<const FbxShownMesh> shown,
                                 ModelResult& result);
