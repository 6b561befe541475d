#include "engine/edit/shaping/voxel_bricks.h"

#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

template <class Visit>
bool AllOfRun(VoxelOccupancyGrid& grid, std::array<int, 3> cell, int axis, int length,
              Visit visit) {
    if (length < 1 || cell[axis] + length > grid.size[axis]) {
        return false;
    }
    for (int i = 0; i < length; i++, cell[axis]++) {
        if (!visit(grid.At(cell[0], cell[1], cell[2]))) {
            return false;
        }
    }
    return true;
}

} // namespace

Vec3 NormaliseBrickObject(Object3D& brick) {
    const ObjectBounds bounds = VertexBounds(brick);
    const Vec3 size = brick.vertices.empty() ? Vec3() : bounds.max - bounds.min;
    const auto inverse = [](float side) { return side > 0 ? 1 / side : 1; };
    Mat4 scale, upright;
    Mat4Scale(scale, inverse(size.x), inverse(size.y), inverse(size.z));
    BakeMatricesIntoObject(brick, scale, upright);
    Vec3 centroid;
    CenterObjectOnCentroid(brick, centroid);
    return size;
}

int ClaimBrickRun(VoxelOccupancyGrid& grid, std::array<int, 3> start, std::array<int, 3> lengths,
                  int chance) {
    constexpr int lowChances = 50;
    std::array<bool, 3> isFull;
    for (int axis = 0; axis < 3; axis++) {
        isFull[axis] =
            AllOfRun(grid, start, axis, lengths[axis], [](uint8_t cell) { return cell != 0; });
    }
    // A low chance takes the second of the full axes, a high one the first.
    int first = -1, second = -1;
    for (int axis = 0; axis < 3; axis++) {
        if (isFull[axis] && first < 0) {
            first = axis;
        } else if (isFull[axis] && second < 0) {
            second = axis;
        }
    }
    const int chosen = second >= 0 && chance <= lowChances ? second : first;
    if (chosen < 0) {
        return 0;
    }
    AllOfRun(grid, start, chosen, lengths[chosen], [](uint8_t& cell) {
        cell = 0;
        return true;
    });
    return chosen + 1;
}

bool AddVoxelBrick(SceneRecord& scene, const Object3D& brick, const ObjectPlace& place,
                   const Vec3& point, const Vec3& scale) {
    std::unique_ptr<Object3D> copy = DuplicateObject3D(brick);
    Mat4 matrix, upright;
    Mat4ScaleVec(matrix, scale);
    BakeMatricesIntoObject(*copy, matrix, upright);
    copy->name = "VOXELATE";
    PutObject(*copy, place);
    StandInWorld(*copy, point);
    ResetFaceMarks(*copy);
    copy->status = copy->status2 = 2;
    ComputeVertexNormals(*copy);
    copy->sceneId = scene.currentGroup;
    copy->changed = true;
    const int index = AddAddedObject(scene, std::move(copy));
    if (index >= 0) {
        scene.addedStates[index].selected = true;
    }
    return index >= 0;
}
