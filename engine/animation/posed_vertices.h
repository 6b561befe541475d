#pragma once

// Vertices that the processor puts into a pose: by bones, or between two vertex keys.

#include "engine/animation/skeleton.h"

struct Object3D;
struct ObjectVertex;

// Linear blend skinning: the bones' matrices, by the weights of the vertex divided by their sum. A
// bone beyond the matrices counts as bone 0, and without weights the first bone counts alone.
Mat4 BlendedBoneMatrix(const ObjectVertex& vertex, std::span<const Mat4> matrices);

// Moves the stored vertices and keys into the skeleton's current pose. Leaves their normals.
void MoveIntoPose(Object3D& object, Skeleton& skeleton);
// The way back, for what was made in the pose.
void MoveOutOfPose(Object3D& object, Skeleton& skeleton);
// Moves into the pose, which becomes the one at rest.
void FixPose(Object3D& object, Skeleton& skeleton);

// For edits of a mesh as one sees it. The first moves its vertices into the current pose, and keeps
// their places at rest in a last vertex key. The second takes what the mesh has become back to
// rest, where all that the edits left alone stands exactly as before, and drops that key.
void EnterPose(Object3D& object, Skeleton& skeleton);
void LeavePose(Object3D& object, Skeleton& skeleton);

// Where a point is at rest that the pose shows at this place. `near` is where it was before, or
// about there: it stays there if the bones hide it.
Vec3 PlaceAtRest(const Vec3& seen, const Mat4& bones, const Vec3& near);

// Of the vertex's first bone, as last computed. A bone that the skeleton lacks counts as bone 0.
Mat4 FirstBoneMatrix(const Skeleton& skeleton, const ObjectVertex& vertex);

// These two write the calculated positions and normals. Each vertex follows its first bone alone.
void CalculateSkinnedVertices(Object3D& object, const Skeleton& skeleton, const Mat4& placement);
// The object has both keys. The normals keep the length that blending gives them.
void CalculateMorphedVertices(Object3D& object, int key1, int key2, float t, const Mat4& placement);

// These two overwrite the stored vertices. The object has both keys.
void MorphVertexPositions(Object3D& object, int key1, int key2, float t);
// Also the normals. The colours become a grey, up to `brightest`, by the calculated normals.
void MorphShadedVertices(Object3D& object, int key1, int key2, float t, float brightest);
