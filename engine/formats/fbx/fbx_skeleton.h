#pragma once

// From the limbs and skins of an FBX file to a skeleton with the takes as its keys.

#include <span>
#include <vector>

#include "engine/formats/fbx/fbx_geometry.h"
#include "engine/formats/fbx/fbx_takes.h"
#include "engine/formats/model/model_skin.h"

// The models that become the bones of one skeleton.
struct FbxRig {
    // Of each bone, in the order of the file. Bone 0 is the root; -1: it is an added one.
    std::vector<int> slotOfBone;
    // Of each slot: its own bone, else that of its nearest ancestor, else 0.
    std::vector<int> boneOfSlot;
    std::vector<Mat4> rest; // of each slot, its place in the world when the skeleton is at rest
    FbxBaking baking;
    int wantedBones = 0; // before the least used ones were merged into their parents
};

// The bones are the limbs, the models that move these skins, and the empty models around them. With
// `lean`, end bones that move nothing are left out, and a root is added only above several trees.
// An animated rig rests as its skins were bound; any other as the file was saved.
FbxRig BuildFbxRig(const FbxImportState& state, std::span<const FbxShownMesh> skinned, bool lean);

// Gives the vertices their bones and weights. Those that no cluster moves get no weight at all.
void ApplyFbxClusterWeights(const FbxImportState& state, const FbxRig& rig,
                            const FbxGeometry& geometry, PolygonObject& built);

// The skeleton at rest, without keys. The matrix leads from the file's world to the object's space.
Skeleton BuildFbxSkeleton(const FbxImportState& state, const FbxRig& rig, const Mat4& toObject);

// Stores the keys. An added root carries the first bone's way through the world. False: a
// bone is sheared in some key, which its pose can only come near to.
bool BakeLimbTakes(const FbxImportState& state, const FbxRig& rig, const Mat4& toObject,
                   Skeleton& skeleton);

// A box along each link that is longer than the given length, bound to the link's upper bone.
Object3D BuildBoneMeshObject(const Skeleton& skeleton, float boneSize, float shortestLink);
