#include "engine/runtime/volumes/voxel_volume.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstdlib>

namespace {

// The voxels from `from` up to `to`, of which both lie in the volume.
template <typename Use>
void ForEachVoxel(VoxelVolume& volume, const VoxelPlace& from, const VoxelPlace& to, Use use) {
    for (int z = from.z; z < to.z; z++) {
        for (int y = from.y; y < to.y; y++) {
            for (int x = from.x; x < to.x; x++) {
                use(VoxelPlace{x, y, z}, *VoxelAt(volume, {x, y, z}));
            }
        }
    }
}

VoxelPlace Within(const VoxelVolume& volume, int64_t x, int64_t y, int64_t z) {
    const int64_t last = std::max(volume.dimension - 1, 0);
    const auto clamp = [last](int64_t value) {
        return static_cast<int>(std::clamp<int64_t>(value, 0, last));
    };
    return {clamp(x), clamp(y), clamp(z)};
}

} // namespace

VoxelVolume MakeVolume(int side, const Vec3& min, const Vec3& max) {
    assert(side > 0 && side <= maximumVolumeSide);
    const size_t count = static_cast<size_t>(side) * side * side;
    return {side, min, max, std::make_shared<std::vector<uint8_t>>(count)};
}

uint8_t* VoxelAt(const VoxelVolume& volume, const VoxelPlace& place) {
    const int n = volume.dimension;
    const auto isInside = [n](int value) { return value >= 0 && value < n; };
    if (!isInside(place.x) || !isInside(place.y) || !isInside(place.z)) {
        return nullptr;
    }
    return &(*volume.cells)[place.x +
                            static_cast<size_t>(n) * (place.y + static_cast<size_t>(n) * place.z)];
}

void FillVolumeBall(VoxelVolume& volume, const VoxelPlace& centre, int radius, uint8_t value) {
    const int64_t r = radius;
    const VoxelPlace from = Within(volume, centre.x - r, centre.y - r, centre.z - r);
    const VoxelPlace to = Within(volume, centre.x + r, centre.y + r, centre.z + r);
    ForEachVoxel(volume, from, to, [&](const VoxelPlace& place, uint8_t& voxel) {
        const double x = 0.0 + place.x - centre.x, y = 0.0 + place.y - centre.y,
                     z = 0.0 + place.z - centre.z;
        if (std::sqrt(x * x + y * y + z * z) < radius) {
            voxel = value;
        }
    });
}

void FillVolumeBox(VoxelVolume& volume, const VoxelPlace& a, const VoxelPlace& b, uint8_t value) {
    const VoxelPlace from =
        Within(volume, std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z));
    const VoxelPlace to =
        Within(volume, std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z));
    ForEachVoxel(volume, from, to, [value](const VoxelPlace&, uint8_t& voxel) { voxel = value; });
}

void FillVolumeLine(VoxelVolume& volume, const VoxelPlace& a, const VoxelPlace& b, uint8_t value) {
    const std::array<int64_t, 3> way = {int64_t{b.x} - a.x, int64_t{b.y} - a.y, int64_t{b.z} - a.z};
    const int64_t steps = std::max({std::abs(way[0]), std::abs(way[1]), std::abs(way[2])});
    // Of a long line only the part within the volume costs time.
    const int64_t n = volume.dimension;
    int64_t first = 0, end = steps;
    const std::array<int64_t, 3> start = {a.x, a.y, a.z};
    for (int axis = 0; axis < 3; axis++) {
        if (std::abs(way[axis]) == steps && steps > 0) {
            const int64_t atStart = way[axis] > 0 ? -start[axis] : start[axis] - (n - 1);
            first = std::max(first, atStart);
            end = std::min(end, atStart + n);
        }
    }
    for (int64_t k = first; k < end; k++) {
        const auto at = [&](int axis) {
            return static_cast<int>(start[axis] + k * way[axis] / steps);
        };
        if (uint8_t* voxel = VoxelAt(volume, {at(0), at(1), at(2)})) {
            *voxel = value;
        }
    }
}

bool CombineVolumes(VoxelVolume& result, const VoxelVolume& a, const VoxelVolume& b,
                    VolumeOperation operation) {
    if (result.dimension == 0) {
        return true;
    }
    const size_t count = result.cells->size();
    if (a.dimension < result.dimension || b.dimension < result.dimension) {
        return false;
    }
    const auto combine = [operation](int first, int second) {
        switch (operation) {
            case VolumeOperation::Add:
                return std::min(first + second, 255);
            case VolumeOperation::Average:
                return (first + second) / 2;
            case VolumeOperation::Subtract:
                return std::max(first - second, 0);
            case VolumeOperation::CutAway:
                return second == 0 ? first : 0;
        }
        return 0;
    };
    for (size_t i = 0; i < count; i++) {
        (*result.cells)[i] = static_cast<uint8_t>(combine((*a.cells)[i], (*b.cells)[i]));
    }
    return true;
}

void BlendVolumes(const VoxelVolume& a, const VoxelVolume& b, int t, int ease,
                  std::vector<uint8_t>& field) {
    assert(a.cells->size() == b.cells->size() && t >= 0 && t <= 255);
    // How far a difference is overcome: on the way up, and from the end on the way down.
    std::array<uint8_t, 256> up, down;
    for (int d = 0; d < 256; d++) {
        const auto eased = [&](int moment) {
            return static_cast<uint8_t>(d * std::pow(static_cast<float>(moment) / 255, ease));
        };
        up[d] = eased(t);
        down[d] = eased(255 - t);
    }
    field.resize(a.cells->size());
    for (size_t i = 0; i < field.size(); i++) {
        const int from = (*a.cells)[i], to = (*b.cells)[i];
        field[i] = static_cast<uint8_t>(to >= from ? from + up[to - from] : to + down[from - to]);
    }
}

bool MorphTowardsVolume(const VoxelVolume& volume, int step, std::vector<uint8_t>& field) {
    assert(field.size() == volume.cells->size());
    bool isMoving = false;
    for (size_t i = 0; i < field.size(); i++) {
        const int now = field[i], goal = (*volume.cells)[i];
        const int next = now < goal ? std::min(now + step, goal) : std::max(now - step, goal);
        isMoving |= next != now;
        field[i] = static_cast<uint8_t>(next);
    }
    return isMoving;
}

int VolumeDifference(const VoxelVolume& a, const VoxelVolume& b) {
    assert(a.cells->size() == b.cells->size());
    int largest = 0;
    for (size_t i = 0; i < a.cells->size(); i++) {
        largest = std::max(largest, std::abs((*a.cells)[i] - (*b.cells)[i]));
    }
    return largest;
}
