#pragma once

// Bodies and ground for tests.

#include <memory>
#include <vector>

#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/collision_shapes.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/physics/props.h"
#include "engine/shapes/primitives.h"

// Awake, and ready for a world.
inline std::unique_ptr<Prop> MakeBody(PropShape shape, const Vec3& position, float mass = 1) {
    auto prop = std::make_unique<Prop>();
    prop->shapeKind = shape;
    prop->position = position;
    prop->restitution = 0.3f;
    prop->resting = false;
    prop->restCountdown = 10;
    SetPropMass(*prop, mass);
    return prop;
}

inline std::unique_ptr<Prop> MakeSphereBody(const Vec3& position, float radius, float mass = 1) {
    auto prop = MakeBody(PropShape::Sphere, position, mass);
    SetPropRadius(*prop, radius);
    ComputePropInertia(*prop);
    RefreshPropWorldState(*prop);
    return prop;
}

// With its own faces as reducedMesh, unless it is a TreeBox.
inline std::unique_ptr<Prop> MakeBoxBody(const Vec3& position, const Vec3& size,
                                         PropShape shape = PropShape::TreeBox, float mass = 1) {
    auto prop = MakeBody(shape, position, mass);
    auto mesh = std::make_shared<Object3D>();
    CreateBoxMesh(*mesh, size.x, size.y, size.z);
    prop->boundingTree = BuildBoundingTree(*mesh, 0, 0);
    SetPropRadius(*prop, 0.5f * Vec3Length(size));
    if (shape == PropShape::Mesh) {
        ComputeFaceBoundingSpheres(*mesh);
        prop->meshCells = BuildCollisionCells(*mesh, 3);
        prop->reducedMesh = std::move(mesh);
    }
    ComputePropInertia(*prop);
    RefreshPropWorldState(*prop);
    return prop;
}

// A square at y = 0 with its normals up, to -y.
inline std::unique_ptr<Object3D> MakeGround(float size, int cells = 1) {
    auto ground = std::make_unique<Object3D>();
    AllocateVerticesAndFaces(*ground, (cells + 1) * (cells + 1), 2 * cells * cells);
    const auto at = [&](int i) { return size * (static_cast<float>(i) / cells - 0.5f); };
    for (int i = 0; i <= cells; i++) {
        for (int j = 0; j <= cells; j++) {
            SetPosition(ground->vertices[i * (cells + 1) + j], {at(i), 0, at(j)});
        }
    }
    int face = 0;
    for (int i = 0; i < cells; i++) {
        for (int j = 0; j < cells; j++) {
            const int a = i * (cells + 1) + j, b = a + cells + 1;
            SetFaceIndices(ground->faces[face++], a, a + 1, b);
            SetFaceIndices(ground->faces[face++], a + 1, b + 1, b);
        }
    }
    ComputeFaceBoundingSpheres(*ground);
    return ground;
}
