#pragma once

#include "engine/scriptapi/arguments/handlers.h"

struct Object3D;

// Turned first, by Euler degrees.
inline Mat4 PlaceInWorld(const Vec3& position, const Vec3& rotation,
                         const Vec3& scale = {1, 1, 1}) {
    Mat4 world;
    Mat4RotateEulerDegreesVec(world, rotation);
    Mat4ScaleVec(world, scale);
    Mat4TranslateVec(world, position);
    return world;
}

// Appends the mesh to the added objects of the current scene, which draws it from now on. Its
// number; -1: reported.
int AppendShown(const ScriptCall& call, std::unique_ptr<Object3D> mesh);

// Appends a copy to the added objects of the current scene. The first two arguments of the call are
// the texture and the second texture of its faces.
int AddSurfaceToScene(const ScriptCall& call, const Object3D& surface, const Vec3& position,
                      const Vec3& rotation);
