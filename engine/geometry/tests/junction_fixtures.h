#pragma once

// Open objects whose borders junctions join, and what the joined solid must be like.

#include <cmath>
#include <numbers>

#include "engine/geometry/tests/solid_fixtures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"

// A round cup from its bottom to its open, marked rim. Its normals point outward.
struct Cup {
    Vec3 bottom, rim;
    int segments = 12;
    float radius = 1;
};

inline Object3D MakeCup(const Cup& cup) {
    Vec3 along = cup.rim - cup.bottom;
    Vec3Normalize(along);
    Vec3 across;
    Vec3PerpendicularBasis(across, along, 0);
    Vec3Normalize(across);
    const Vec3 third = Cross(along, across);

    const int n = cup.segments;
    Object3D object;
    AllocateVerticesAndFaces(object, 2 * n + 1, 3 * n);
    for (int i = 0; i < n; i++) {
        const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(i) / n + 0.1f;
        const Vec3 out = (across * std::cos(angle) + third * std::sin(angle)) * cup.radius;
        SetPosition(object.vertices[i], cup.bottom + out);
        SetPosition(object.vertices[n + i], cup.rim + out);
        object.vertices[n + i].keyFlag = 1;
        const int next = (i + 1) % n;
        SetFaceIndices(object.faces[3 * i], i, n + i, n + next);
        SetFaceIndices(object.faces[3 * i + 1], i, n + next, next);
        SetFaceIndices(object.faces[3 * i + 2], i, next, 2 * n);
    }
    SetPosition(object.vertices[2 * n], cup.bottom);
    object.status = 2;
    ComputeVertexNormals(object);
    return object;
}

// Both in one object, with their marks.
inline Object3D MakeCups(const Cup& a, const Cup& b) {
    Object3D first = MakeCup(a), second = MakeCup(b);
    TransformObjectVertices(first);
    TransformObjectVertices(second);
    Object3D both = JoinInWorld(&first, &second);
    both.status = 2;
    ComputeVertexNormals(both);
    return both;
}

// Of the objects with the junction between them.
inline SolidMeasure MeasureJoined(Object3D& first, Object3D& second, Object3D& junction) {
    for (Object3D* object : {&first, &second, &junction}) {
        TransformObjectVertices(*object);
    }
    const Object3D objects = JoinInWorld(&first, &second);
    return MeasureSolid(JoinInWorld(&objects, &junction));
}
