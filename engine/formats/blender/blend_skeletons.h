#pragma once

// The armatures of a Blender file, and the weights by which they move meshes.

#include <vector>

#include "engine/formats/blender/blend_file.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/polygon_mesh.h"

// The armature object that bends this mesh object; missing: there is none.
BlendRecord FindBlendArmature(const BlendRecord& object);

// Each before its children. The matrix leads from the file's world to the space of the pivots.
std::vector<ModelJoint> ReadBlendJoints(const BlendRecord& armatureObject, const Mat4& toObject);

// Binds the vertices to the joints that their groups are named after; those without any to the
// given bone.
void BindBlendVertices(const BlendRecord& object, std::span<const ModelJoint> joints,
                       int boneIfNone, PolygonObject& built);
