#pragma once

// Presses the open border of a mesh flat.

struct Object3D;

constexpr float shortFlattenZone = 0.015f; // for replicates that keep most of their shape

struct FlattenOptions {
    float zone = 0.075f;   // around the border, which follows it; a part of the box's diagonal
    bool strict = false;   // only edges that IsBorderEdge takes for open
    float fraction = 1;    // of its way that the border goes
    bool toMiddle = false; // of the box, not to the side that the faces turn their backs to
    bool onlyCut = false;  // only faces whose vertices all follow their first bone
};
// Selects the vertices of the border, and moves them across the thinnest axis of the object's box,
// if one is thinner than both others. Keys follow. False: the object has no border.
bool FlattenEdges(Object3D& object, const FlattenOptions& options);

// The same within the box that lies the way the faces do.
bool FlattenEdgesOriented(Object3D& object, const FlattenOptions& options);
