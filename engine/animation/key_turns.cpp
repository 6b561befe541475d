#include "engine/animation/key_turns.h"

#include "engine/math/near_angles.h"

AddedObjectKey WithWholeOrientation(const AddedObjectKey& key) {
    return {{key.position, {}}, WholeOrientation(key), key.morphKey};
}

Vec3 WholeRotation(const AddedObjectKey& key, const Vec3& near) {
    if (key.orientation == Quat()) {
        return key.rotation;
    }
    Mat4 turn;
    Mat4RotateEulerDegreesVec(turn, key.rotation);
    Mat4RotateQuat(turn, key.orientation);
    return EulerDegreesNear(turn, near);
}

bool TurnInTwoWays(const AddedObjectKey& a, const AddedObjectKey& b) {
    const auto byRotation = [](const AddedObjectKey& key) {
        return key.rotation != Vec3() && key.orientation == Quat();
    };
    const auto byOrientation = [](const AddedObjectKey& key) {
        return key.rotation == Vec3() && key.orientation != Quat();
    };
    return (byRotation(a) && byOrientation(b)) || (byOrientation(a) && byRotation(b));
}
