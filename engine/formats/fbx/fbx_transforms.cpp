#include "engine/formats/fbx/fbx_transforms.h"

namespace {

// The files' angles turn the other way from ours, about the axes in one of six orders.
Mat4 EulerMatrix(const Vec3& degrees, int order = 0) {
    constexpr std::array<std::string_view, 6> orders = {"xyz", "xzy", "yzx", "yxz", "zxy", "zyx"};
    Mat4 matrix;
    if (degrees == Vec3()) {
        return matrix;
    }
    for (const char axis : orders[order >= 0 && order < std::ssize(orders) ? order : 0]) {
        Mat4RotateEulerDegrees(matrix, axis == 'x' ? -degrees.x : 0, axis == 'y' ? -degrees.y : 0,
                               axis == 'z' ? -degrees.z : 0);
    }
    return matrix;
}

Mat4 Transposed(const Mat4& matrix) {
    Mat4 transposed;
    return Mat4TransposeCopy(matrix, transposed);
}

Mat4 LocalRotation(const FbxTransform& transform) {
    if (!transform.rotationActive || transform.rotationSpaceForLimitOnly) {
        return EulerMatrix(transform.lclRotation);
    }
    Mat4 rotation = Transposed(EulerMatrix(transform.postRotation));
    Mat4PostMultiply(rotation, EulerMatrix(transform.lclRotation, transform.rotationOrder));
    Mat4PostMultiply(rotation, EulerMatrix(transform.preRotation));
    return rotation;
}

Mat4 LocalMatrix(const FbxTransform& transform, const Mat4& rotation) {
    Mat4 matrix;
    Mat4TranslateVec(matrix, -transform.scalingPivot);
    Mat4ScaleVec(matrix, transform.lclScaling);
    Mat4TranslateVec(matrix,
                     transform.scalingPivot + transform.scalingOffset - transform.rotationPivot);
    Mat4PostMultiply(matrix, rotation);
    Mat4TranslateVec(matrix,
                     transform.rotationPivot + transform.rotationOffset + transform.lclTranslation);
    return matrix;
}

// What a model hands on to its children.
struct Placement {
    Mat4 world;
    Mat4 rotation; // its own and those of all its ancestors
    Vec3 ownScaling = {1, 1, 1};
};

float Reciprocal(float scale) {
    return scale == 0 ? 1 : 1 / scale;
}

Placement Place(const FbxTransform& transform, const Placement& parent) {
    const Mat4 rotation = LocalRotation(transform);
    Placement placement;
    placement.ownScaling = transform.lclScaling;
    Mat4Multiply(placement.rotation, rotation, parent.rotation);
    Mat4Multiply(placement.world, LocalMatrix(transform, rotation), parent.world);
    if (transform.inheritance == FbxInheritance::Whole) {
        return placement;
    }

    // The place stays, but the parent's scaling is left out or comes before the model's rotation.
    Mat4 world, parentLinear;
    Mat4ScaleVec(world, transform.lclScaling);
    Mat4RotationPart(parent.world, parentLinear);
    if (transform.inheritance == FbxInheritance::WithoutParentsOwn) {
        Mat4PostMultiply(world, rotation);
        Mat4Scale(world, Reciprocal(parent.ownScaling.x), Reciprocal(parent.ownScaling.y),
                  Reciprocal(parent.ownScaling.z));
        Mat4PostMultiply(world, parentLinear);
    } else {
        Mat4PostMultiply(world, parentLinear);
        Mat4PostMultiply(world, Transposed(parent.rotation));
        Mat4PostMultiply(world, placement.rotation);
    }
    Mat4TranslateVec(world, TranslationOf(placement.world));
    placement.world = world;
    return placement;
}

void Animate(FbxTransform& transform, const FbxImportState& state, const FbxTrack& track,
             double time) {
    auto channel = track.begin();
    for (Vec3* vector :
         {&transform.lclTranslation, &transform.lclRotation, &transform.lclScaling}) {
        for (float* number : {&vector->x, &vector->y, &vector->z}) {
            *number = channel->defaultValue.value_or(*number);
            if (channel->curve >= 0) {
                *number = EvaluateFbxKeyList(state.curves[channel->curve], time, *number);
            }
            ++channel;
        }
    }
}

} // namespace

Mat4 FbxGeometricMatrix(const FbxTransform& transform) {
    Mat4 matrix;
    Mat4ScaleVec(matrix, transform.geometricScaling);
    Mat4PostMultiply(matrix, EulerMatrix(transform.geometricRotation));
    Mat4TranslateVec(matrix, transform.geometricTranslation);
    return matrix;
}

std::vector<Mat4> ComputeFbxWorldMatrices(const FbxImportState& state, const FbxTake* take,
                                          double time) {
    const Placement scene;
    std::vector<Placement> placements(state.slots.size());
    std::vector<Mat4> matrices(state.slots.size());
    for (const int index : state.parentsFirst) {
        const FbxModelSlot& slot = state.slots[index];
        FbxTransform transform = slot.transform;
        if (take != nullptr && take->tracks.contains(index)) {
            Animate(transform, state, take->tracks.at(index), time);
        }
        placements[index] = Place(transform, slot.parent < 0 ? scene : placements[slot.parent]);
        matrices[index] = placements[index].world;
    }
    return matrices;
}
