#pragma once

// The armatures of a Blender file, and the weights by which they move meshes.

#include <map>
#include <string_view>
#include <vector>

#include "engine/formats/blender/blend_file.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/polygon_mesh.h"

// The armature object that bends this mesh object; missing: there is none.
BlendRecord FindBlendArmature(const BlendRecord& object);

// Objects that hang on a bone stand where its pose has them. These matrices lead the world from
// there to where they stand while the armature rests; by the armature's block and the bone's name.
using BlendRests = std::map<int, std::map<std::string_view, Mat4>>;

void AddBlendRests(const BlendRecord& armatureObject, BlendRests& rests);

// From the object to the world, with the armatures at rest that it hangs on.
Mat4 BlendPlaceAtRest(const BlendRecord& object, const BlendRests& rests);

// Each before its children. The matrix leads from the armature to the space of the pivots.
std::vector<ModelJoint> ReadBlendJoints(const BlendRecord& armatureObject, const Mat4& matrix);

// Binds the vertices to the joints that their groups are named after; those without any to the
// given bone.
void BindBlendVertices(const BlendRecord& object, std::span<const ModelJoint> joints,
                       int boneIfNone, PolygonObject& built);
