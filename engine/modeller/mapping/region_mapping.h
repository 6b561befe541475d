#pragma once

// Cuts objects into regions of faces and lays each one out flat in a rectangle around its outline.
// The normals of the object are new afterwards.

#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

// ---- Textures: each region takes the whole map from 0 to 1, whatever its proportions
//
// Only the marked faces count, unless none is marked, and their marks become 1. A vertex of two
// regions gets a copy for the other one, behind all vertices.

// Flat regions.
void MapPlanar(Object3D& object);
// Connected parts, as seen along the normal of their last face. Closed ones keep their map.
void MapPlanarConnected(Object3D& object);
// The same with v pointing away from the y axis.
void MapPlanarRadial(Object3D& object);
void MapPlanarConnectedRadial(Object3D& object);

// ---- Frames, for what gives each region a place of its own in a picture

// The rectangle around a region, in the object's space.
struct RegionFrame {
    Vec3 origin;
    Vec3 uEnd, vEnd; // far ends of its two sides
    Vec3 normal;
    // The ways on which u and v of the object's own map grow, of unit length and square to each
    // other. Those of the rectangle where the map has no area.
    Vec3 mapU, mapV;
};

struct RegionFrames {
    std::vector<RegionFrame> frames; // by the faces' tags, from 1; the first is empty
    std::vector<Vec2> coordinates;   // of each vertex in its region's frame, 0 to 1
};

// Both work on all faces, number the regions in the faces' tags, and give vertices that regions
// share a copy for each. The map stays.
RegionFrames BuildPlanarRegionFrames(Object3D& object);
// Regions go on over edges of less than 41 degrees, and their u runs as upright as it can. Those
// that reach round, like a sphere, are cut into sides, so that none of their faces is seen from
// behind.
RegionFrames BuildSmoothRegionFrames(Object3D& object);
