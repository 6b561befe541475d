#include "engine/physics/props.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/math/unit_length.h"
#include "engine/mesh/prop.h"

namespace {

void SetShape(Prop& prop, PropShape shape, bool exactMesh) {
    prop.shapeKind = shape;
    prop.exactMesh = exactMesh;
    if (shape != PropShape::Mesh) {
        prop.reducedMesh = nullptr;
    }
}

float InverseOrZero(float value) {
    return value > 0 && std::isfinite(value) ? 1 / value : 0;
}

// The inertia along the body's axes, in the world's.
Mat4 TurnedInertia(const Mat4& inertia, const Mat4& rotation) {
    Mat4 turned;
    for (int row = 0; row < 3; row++) {
        for (int column = 0; column < 3; column++) {
            turned[row * 4 + column] = rotation[row] * inertia[0] * rotation[column] +
                                       rotation[4 + row] * inertia[5] * rotation[4 + column] +
                                       rotation[8 + row] * inertia[10] * rotation[8 + column];
        }
    }
    return turned;
}

} // namespace

void SetPropShapeSphere(Prop& prop) {
    SetShape(prop, PropShape::Sphere, false);
}

void SetPropShapeTreeBox(Prop& prop) {
    SetShape(prop, PropShape::TreeBox, false);
}

void SetPropShapeMesh(Prop& prop) {
    SetShape(prop, PropShape::Mesh, false);
}

void SetPropShapeFullMesh(Prop& prop) {
    SetShape(prop, PropShape::Mesh, true);
}

void SetPropRadius(Prop& prop, float radius) {
    prop.radius = radius;
}

float PropReach(const Prop& prop) {
    if (prop.shapeKind == PropShape::Sphere || !prop.boundingTree) {
        return prop.radius;
    }
    const auto& half = prop.boundingTree->maxExtent;
    return std::max(prop.radius, Vec3Length(prop.boundingTree->centre) +
                                     Vec3Length({half[0], half[1], half[2]}));
}

float SmallestHalfSize(const Prop& prop) {
    if (prop.shapeKind == PropShape::Sphere || !prop.boundingTree) {
        return prop.radius;
    }
    const std::array<float, 3>& half = prop.boundingTree->maxExtent;
    return *std::min_element(half.begin(), half.end());
}

float SetPropMass(Prop& prop, float mass) {
    prop.inverseMass = InverseOrZero(mass);
    prop.mass = prop.inverseMass > 0 ? mass : 0;
    return prop.inverseMass;
}

void SetPropRestitution(Prop& prop, float restitution) {
    prop.restitution = restitution;
}

void ComputePropInertia(Prop& prop) {
    Vec3 inertia = {prop.inertia[0], prop.inertia[5], prop.inertia[10]};
    if (prop.shapeKind == PropShape::Sphere) {
        const float ofSphere = 0.4f * prop.mass * prop.radius * prop.radius;
        inertia = {ofSphere, ofSphere, ofSphere};
    } else if (prop.shapeKind != PropShape::None && prop.boundingTree) {
        const auto& half = prop.boundingTree->maxExtent;
        const float x = 4 * half[0] * half[0], y = 4 * half[1] * half[1], z = 4 * half[2] * half[2];
        inertia = Vec3{y + z, x + z, x + y} * (prop.mass / 12);
    }
    prop.inertia = prop.inverseInertia = Mat4{};
    int element = 0;
    for (const float value : {inertia.x, inertia.y, inertia.z}) {
        prop.inertia[element] = value;
        prop.inverseInertia[element] = InverseOrZero(value);
        element += 5;
    }
}

void ResetPropMotion(Prop& prop) {
    prop.velocity = prop.angularVelocity = {};
    prop.forceAccumulator = prop.torqueAccumulator = {};
    prop.previousOrientation = prop.finalOrientation = prop.orientation;
}

Mat4& GetPropMatrix(const Prop& prop, Mat4& out) {
    GetPropOrientationMatrix(prop, out);
    Mat4TranslateVec(out, prop.position);
    return out;
}

Mat4& GetPropOrientationMatrix(const Prop& prop, Mat4& out) {
    return Mat4FromQuat(prop.orientation, out);
}

void StorePropDisplayMatrices(Prop& prop) {
    GetPropMatrix(prop, prop.displayMatrix);
    GetPropOrientationMatrix(prop, prop.displayRotation);
}

void RefreshPropWorldState(Prop& prop) {
    assert(HasUnitLength(prop.orientation));
    const Mat4 before = prop.collisionMatrix;
    GetPropOrientationMatrix(prop, prop.rotationMatrix);
    prop.collisionMatrix = prop.rotationMatrix;
    Mat4TranslateVec(prop.collisionMatrix, prop.position);
    prop.worldInverseInertia = TurnedInertia(prop.inverseInertia, prop.rotationMatrix);

    if (prop.shapeKind == PropShape::Mesh && prop.reducedMesh &&
        (prop.worldMesh.faces.empty() || !(before == prop.collisionMatrix))) {
        PlaceWorldMesh(prop.worldMesh, *prop.reducedMesh, prop.collisionMatrix);
    }
}

Quat QuaternionTimesVector(const Vec3& v, const Quat& q) {
    const Vec3 axis = {q.x, q.y, q.z};
    const Vec3 vector = v * q.w + Cross(v, axis);
    return {-Vec3Dot(v, axis), vector.x, vector.y, vector.z};
}

void TurnOrientation(Quat& orientation, const Vec3& angularVelocity, float time) {
    const Quat turn = QuaternionTimesVector(angularVelocity, orientation);
    const float half = 0.5f * time;
    orientation = {orientation.w + half * turn.w, orientation.x + half * turn.x,
                   orientation.y + half * turn.y, orientation.z + half * turn.z};
    QuatNormalize(orientation);
}
