#pragma once

// Bends or stretches an object along an axis: one end stays, the other follows wholly, and what
// lies between them in part.
//
//     const AxisShape shape = KeepAxisShape(mesh, 0, false); // before it is deformed
//     DeformAlongAxis(mesh, shape, deformation);             // as often as you like

#include <vector>

#include "engine/mesh/object3d.h"

// The object as it was, and how far along the axis each of its vertices lies.
struct AxisShape {
    int axis = 0; // 0 to 2: x, y, z
    bool onlySelected = false;
    std::vector<float> along; // by vertex, 0 to 1
    std::vector<Vec3> positions;
    std::vector<VertexKey> keys;
};
// onlySelected: the ends are those of the selected vertices, and the others stay.
AxisShape KeepAxisShape(const Object3D& object, int axis, bool onlySelected);

enum class AxisFalloff { Even, Early, Earliest }; // how soon vertices follow

struct AxisDeformation {
    bool isReversed = false; // the other end stays
    AxisFalloff falloff = AxisFalloff::Even;
    bool stretches = false; // else it bends
    bool twists = false;    // it bends around the axis itself, by the first amount
    // Factors of the size along the two other axes, or angles around them, in radians.
    Vec2 amounts;
};
// False: the object has other vertices now, and stays as it is.
bool DeformAlongAxis(Object3D& object, const AxisShape& shape, const AxisDeformation& deformation);
