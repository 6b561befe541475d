#pragma once

// Bends an object around a cylinder. Its longer horizontal side runs along the arc, or the shorter
// one, and its height becomes the way from the axis. Coarse faces are divided first. An object
// without length there stays.

struct Object3D;

struct WarpOptions {
    float angleDegrees = 90; // of the whole arc
    bool alongShorterSide = false;
};
[[nodiscard]] bool CylindricalWarp(Object3D& object, const WarpOptions& options);
