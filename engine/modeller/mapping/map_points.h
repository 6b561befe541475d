#pragma once

// Edits of single points of an object's map: the map coordinates of its selected vertices (keyFlag)
// among those of its selected faces (mark).

#include <optional>
#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

// Whether each vertex belongs to a selected face.
std::vector<bool> ShownMapPoints(const Object3D& object);

struct MapBox {
    Vec2 least, most;
    Vec2 Middle() const { return (least + most) * 0.5f; }
};
std::optional<MapBox> BoxOfMapPoints(const Object3D& object); // nothing: none is selected
std::optional<Vec2> MeanOfMapPoints(const Object3D& object);

// As it was when a drag began: the map of each vertex. What follows is always made of it.
std::vector<Vec2> SaveMap(const Object3D& object);
void MoveMapPoints(Object3D& object, const std::vector<Vec2>& saved, Vec2 way);
void ScaleMapPoints(Object3D& object, const std::vector<Vec2>& saved, Vec2 fixed, Vec2 factors);
void RotateMapPoints(Object3D& object, const std::vector<Vec2>& saved, Vec2 centre, float radians);

void SetMapPoints(Object3D& object, Vec2 map);
void SetMapPointsU(Object3D& object, float u);
void SetMapPointsV(Object3D& object, float v);

// As they are seen along the axis that each face looks to most. The box around them becomes 0 to 1.
void MapPointsPlanar(Object3D& object);
// Along the axis that is closest to this direction.
void MapPointsPlanarAlong(Object3D& object, const Vec3& direction);
// Around the upright axis, or one across it when they are seen from above.
void MapPointsCylindrical(Object3D& object, const Vec3& direction);

// To multiples of so many texels. The part of a texel stays.
void AlignMapPoints(Object3D& object, int width, int height, int texels);

// Selected points that other faces share get a copy for these, so that moving them tears the map.
void DetachMapPoints(Object3D& object);

// Each selected face gets the same small triangle around this point.
void GatherFaceMaps(Object3D& object, Vec2 point);

// Selects the vertices of these faces, and no others unless they were before.
void SelectPointsOfFaces(Object3D& object, const std::vector<int>& faces);
