#pragma once

// Meshes and the bones that move them: binding vertices, the shapes of bones for physics, and the
// markers by which the editor shows bones.

#include <span>
#include <vector>

#include "engine/scene/object_ref.h"
#include "engine/scene/scene_project.h"

struct Object3D;
struct ObjectVertex;
struct SceneRecord;

// Binds every vertex to the three bones whose pivots are nearest, with the weights 0.6, 0.3 and
// 0.1. With fewer bones, the nearest one takes the others' weights; without any nothing changes.
void BindVerticesToNearestBones(Object3D& object, const Skeleton& skeleton);

// The skeleton that bends the object; null: it stands as it is, with or without bones.
Skeleton* BendingSkeleton(const SceneRecord& scene, ObjectRef object);
// Gives the bones the matrices of the current pose, unless physics moves them. Others may have left
// those of a pose or a place of their own.
void PoseFigure(const SceneRecord& scene, ObjectRef object);

// Puts the calculated vertices where the skeleton's current pose moves them, as
// TransformObjectVertices does for objects without bones.
void ApplySkeletonPoseToObject(Object3D& object, Skeleton& skeleton);
// The same with matrices of the bones that are there already, and put them into the world.
void ApplyBoneMatrices(Object3D& object, std::span<const Mat4> matrices);

// Of the bones that bend the object, as they put it into the world. Empty: none do.
std::vector<Mat4> PoseInWorld(const SceneRecord& scene, ObjectRef object);
// Carries what is seen beside a vertex in this pose to where the object has it without: so it is
// stored.
Mat4 WithoutPose(const Object3D& object, const ObjectVertex& vertex, std::span<const Mat4> pose);

// Gives every bone the shape of the vertices that follow it, in the skeleton's current pose: see
// Bone. worldMatrix puts the skeleton into the world; scale widens bones with a single child.
void FitBoneShapesToVertices(Skeleton& skeleton, const Mat4& worldMatrix, Object3D& object,
                             float scale);

struct BoneProjection {
    Vec3 foot;             // of the perpendicular from the point on the line
    bool isWithin = false; // it lies on the way from a to b, which doesn't count itself
};
BoneProjection ProjectPointOnBoneSegment(const Vec3& a, const Vec3& b, const Vec3& point);

struct BoneMarkerOptions {
    bool fromPose = false; // in the pose of presetMatrices; else as ComputeRestPose leaves them
    bool tips = false;     // another point at each end of the tree
};

// Of this bone and all below it. Leaves their pose in the skeleton's matrices.
std::vector<BoneMarker> MakeBoneMarkers(Skeleton& skeleton, int bone,
                                        const BoneMarkerOptions& options = {});
// The same into the scene's boneMarkers.
void BuildBoneMarkers(SceneEditing& scene, Skeleton& skeleton, int bone,
                      const BoneMarkerOptions& options = {});
// Shows the joints of the skeleton at rest as spheres, and leaves their markers in the scene.
void DrawBoneMarkers(SceneRecord& scene, Skeleton& skeleton, const Mat4& matrix);
