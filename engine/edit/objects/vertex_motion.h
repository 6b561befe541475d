#pragma once
// Moves, turns and scales the selected vertices of a mesh, in its vertex keys too. Where a key is
// given, only this one changes. With the matrices of the bones that bend the object, all goes as
// one sees it in that pose.

#include <optional>
#include <span>

#include "engine/math/vectors.h"

struct Object3D;

// In the object's space; nothing: none is selected.
std::optional<Vec3> SelectedVerticesCentroid(const Object3D& mesh, std::span<const Mat4> pose = {});

constexpr int everyKey = -1;

// By a quarter of the offset. In each key the move keeps its direction to the surface there. With a
// key given, the neighbours in a mesh without keys go half the way.
void MoveSelectedVertices(Object3D& mesh, const Vec3& offset, int onlyKey = everyKey,
                          std::span<const Mat4> pose = {});
// The same, but y is along the normal of each vertex, or of its selected face; x and z are across.
void OffsetSelectedFacesLocal(Object3D& mesh, const Vec3& offset, int onlyKey = everyKey);

// The matrices act about the middle of the selected vertices.
void TransformSelectedVertices(Object3D& mesh, const Mat4& matrix,
                               const std::optional<Mat4>& forNeighbours = {},
                               int onlyKey = everyKey, std::span<const Mat4> pose = {});

// Along the direction, by as much as makes the mesh's radius longer by the amount.
void ScaleSelectedVertices(Object3D& mesh, const Vec3& direction, float amount,
                           int onlyKey = everyKey, std::span<const Mat4> pose = {});

// What lengthens an extent by the amount. It never gets flat or turns over; a flat one gives 1.
Vec3 GrowthFactors(const Vec3& extents, const Vec3& amounts);
Vec3 LargestCoordinates(const Object3D& mesh); // without their signs

// Each connected part of the selected faces keeps its shape, and moves as the scale would move its
// middle, or its foot: the vertices at the top of the map. False: no face or every face is
// selected.
bool SpreadSelectedParts(Object3D& mesh, const Vec3& factors, bool byFoot);

// Blends from the turn by the second angle at the low end of the axis to the first at the high end.
// False: the object is flat there and stays as it is, because the second angle is 0.
bool TwistObjectAlongAxis(Object3D& mesh, float highDegrees, float lowDegrees, const Vec3& axis);
// Each vertex sinks by its distance from the y axis.
void RadialScale(Object3D& mesh);
// The highest selected vertex comes to the height of the highest of all.
void SetSelectedVerticesToUpper(Object3D& mesh);
