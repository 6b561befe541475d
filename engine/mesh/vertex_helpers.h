#pragma once
// Small measures and changes of an object's vertices that several operations share.

#include <span>
#include <string_view>

#include "engine/math/vectors.h"

struct Object3D;
struct ObjectVertex;

struct BoneWeight {
    int bone = 0;
    float weight = 0;
};

// Binds the vertex to its four heaviest bones, the heaviest first, with weights that add up to 1.
// Without any it follows the given bone. Reorders the list.
void BindVertex(ObjectVertex& vertex, std::span<BoneWeight> weights, int boneIfNone);

// The vertex follows no bones any more. Its weights are a colour from then on.
void DropBones(ObjectVertex& vertex, const Vec4& colour);

// The vertex moves as the mean of up to three others does, by shares that add up to 1. Without
// bones, the weights are a colour.
void BindToMean(ObjectVertex& vertex, std::span<const ObjectVertex* const> others,
                std::span<const float> shares);
void BindBetween(ObjectVertex& vertex, const ObjectVertex& a, const ObjectVertex& b); // halfway

// Adds a vertex on the way from one to another, with their bones and in all keys. Returns its
// number.
int AddVertexBetween(Object3D& object, int from, int to, float along);

// After new geometry: no face is selected or tagged, and the box is that of the vertices.
void RecomputeObjectBounds(Object3D& object);

void ScaleVertexPositions(Object3D& object, float factor); // in the keys too

// For the faces of a texture whose picture of rowCount rows has lost those above firstRow.
void RemapVToCroppedTexture(Object3D& object, int texture, float firstRow, float rowCount);

// Of the calculated positions; without vertices -1,000,000.
float MaxVertexProjection(const Object3D& object, const Vec3& direction);

float ShortestEdgeLength(const Object3D& object); // that has a length; 100,000 without one
