#pragma once

// The meshes of an FBX file and their skins.

#include <optional>
#include <span>
#include <vector>

#include "engine/formats/fbx/fbx_import_state.h"
#include "engine/formats/fbx/fbx_materials.h"
#include "engine/formats/model/polygon_mesh.h"

// How much a cluster moves a control point.
struct FbxInfluence {
    int point = 0, cluster = 0;
    float weight = 0;
};

struct FbxGeometry {
    PolygonMesh mesh;                // a polygon's material is a place in the model's materialList
    Vec3 place;                      // points with the coordinates of a map are relative to it
    std::vector<int32_t> textureIds; // of each polygon, a place in its textureList, or -1
    std::vector<FbxInfluence> influences; // in the order of the points; empty: it has no skin
};

// Reads the positions, the polygons, their materials and one set of map coordinates. No
// value: it is damaged.
std::optional<FbxGeometry> ReadFbxGeometry(const FbxImportState& state, const FbxMeshEntry& entry);

// A model and the mesh that it shows.
struct FbxShownMesh {
    int slot = 0;
    const FbxGeometry* geometry = nullptr;
};

// Where a mesh stands in a pose of the whole file.
struct FbxMeshPose {
    std::span<const Mat4> world; // of each slot
    Mat4 toObject;               // from the file's world to the space of the result
};

// The mesh as the model of this slot shows it, bent by its skin. No value: it is damaged.
std::optional<PolygonObject> BuildFbxGeometryObject(const FbxImportState& state, int slot,
                                                    const FbxGeometry& geometry,
                                                    const FbxMaterialIds& materials,
                                                    const FbxMeshPose& pose);
