#pragma once

// What helps to find one's way in the 3D view: its background, the grid, arrows and boxes.

#include "engine/math/vectors.h"
#include "engine/render/builtin_textures.h"

struct EditorProgram;
struct Object3D;
struct SceneRecord;
struct VegetationObject;

// Over the whole viewport: this texture, else the user's wallpaper, else a quiet gradient.
void DrawBackgroundPicture(EditorProgram& program, int texture = -1);

// The y of the lowest point of the world, or 0 if that lies above it.
float GroundLevel(const SceneRecord& scene);
// It leaves no depth, so the scene covers it.
void DrawGroundGrid(EditorProgram& program);
void DrawGroundGrid(EditorProgram& program, const SceneRecord& scene); // below another one

// ---- Arrows. They take their colour from a texture, and only their direction from `to`.

enum ArrowTexture : int {
    redArrow = firstPlainTexture,
    greenArrow,
    blueArrow,
    magentaArrow,
    pinkArrow,
    whiteArrow
};

// At the scales 1 it is 1.5 long, and its shaft 0.05 thick.
struct ArrowShape {
    float width = 1, length = 1;
    bool shines = true;
};
void DrawArrowMeshScaled(EditorProgram& program, const Vec3& from, const Vec3& to,
                         const ArrowShape& shape, int texture);
constexpr ArrowShape ThinArrow(float length) {
    return {0.5f, length, false};
}
constexpr ArrowShape WideArrow(float length) {
    return {1.5f, length, false};
}
constexpr ArrowShape SpecularArrow(float length) {
    return {0.5f, 0.5f * length, true};
}
constexpr ArrowShape Scaled(const ArrowShape& shape, float scale) {
    return {shape.width * scale, shape.length * scale, shape.shines};
}

// Where the camera turns around, if that is not at the current object.
void DrawCameraTargetAxes(EditorProgram& program);
// The axes of the current object or plant, and the corners of its box.
void DrawSelectionAxesAndBox(EditorProgram& program);

// ---- Boxes, along the axes of the world

void DrawSelectionBoxCorners(EditorProgram& program, const Object3D& object);
void DrawVegetationBoxCorners(EditorProgram& program, const VegetationObject& plant);
void DrawObjectBoundingBox(EditorProgram& program, const Object3D& object);
// From where a scan was seen, as a pyramid that looks at it.
void DrawObjectPyramid(EditorProgram& program, const Object3D& object);
