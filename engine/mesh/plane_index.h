#pragma once

// Finds the faces that lie in one plane, connected or not.

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <vector>

#include "engine/mesh/object3d.h"
#include "platform/basics/convert.h"

// Distance of the face's plane from the origin, along its normal.
inline float PlaneOffset(const Object3D& object, const ObjectFace& face) {
    return Vec3Dot(face.normal, Position(object.vertices[face.n0]));
}

// Whether planes have the same direction and lie less than this far apart.
inline bool SamePlane(const Vec3& normal, float offset, const Vec3& otherNormal, float otherOffset,
                      float distance) {
    return Vec3Dot(normal, otherNormal) > 1 - TINY_EPSILON &&
           std::fabs(offset - otherOffset) < distance;
}

// The faces of an object by the direction of their normals and their distance from the origin. It
// holds as long as they don't move.
class PlaneIndex {
public:
    // Planes less than this far apart count as one.
    PlaneIndex(const Object3D& object, float distance)
        : object(object),
          distance(distance),
          reach(1.5f * std::sqrt(2 * TINY_EPSILON)),
          cellSize(4 * reach) {
        entries.reserve(object.faces.size());
        for (size_t i = 0; i < object.faces.size(); i++) {
            const ObjectFace& face = object.faces[i];
            const int64_t cell = CellOf(CellIndex(face.normal.x), CellIndex(face.normal.y),
                                        CellIndex(face.normal.z));
            const float offset = PlaneOffset(object, face);
            // A face without a normal lies in no plane but its own.
            if (Vec3LengthSquared(face.normal) > 0.5f && std::isfinite(offset)) {
                entries.push_back({cell, offset, static_cast<int>(i)});
            }
        }
        std::sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
            return a.cell != b.cell       ? a.cell < b.cell
                   : a.offset != b.offset ? a.offset < b.offset
                                          : a.face < b.face;
        });
        for (size_t i = 0; i < entries.size(); i++) {
            cells.try_emplace(entries[i].cell, i).first->second.end = i + 1;
        }
    }

    // Calls the operation for every face in the plane of this one.
    template <typename Operation>
    void ForEachInPlane(int faceNumber, Operation operation) const {
        const ObjectFace& face = object.faces[faceNumber];
        const Vec3& normal = face.normal;
        const float offset = PlaneOffset(object, face);
        for (int x = CellIndex(normal.x - reach); x <= CellIndex(normal.x + reach); x++) {
            for (int y = CellIndex(normal.y - reach); y <= CellIndex(normal.y + reach); y++) {
                for (int z = CellIndex(normal.z - reach); z <= CellIndex(normal.z + reach); z++) {
                    const auto cell = cells.find(CellOf(x, y, z));
                    if (cell == cells.end()) {
                        continue;
                    }
                    const auto end = entries.begin() + cell->second.end;
                    auto entry = std::partition_point(
                        entries.begin() + cell->second.begin, end,
                        [&](const Entry& e) { return e.offset < offset - 2 * distance; });
                    for (; entry != end && entry->offset <= offset + 2 * distance; ++entry) {
                        if (SamePlane(normal, offset, object.faces[entry->face].normal,
                                      entry->offset, distance)) {
                            operation(entry->face);
                        }
                    }
                }
            }
        }
    }

private:
    struct Entry {
        int64_t cell;
        float offset;
        int face;
    };
    struct Range {
        Range(size_t begin) : begin(begin) {}
        size_t begin, end = 0;
    };

    int CellIndex(float coordinate) const {
        return TruncateToRange((coordinate + 2) / cellSize, 0, 0xfffff);
    }
    static int64_t CellOf(int64_t x, int64_t y, int64_t z) { return x << 40 | y << 20 | z; }

    const Object3D& object;
    float distance;
    float reach; // how far the normals of faces in one plane may lie apart
    float cellSize;
    std::vector<Entry> entries;
    std::unordered_map<int64_t, Range> cells;
};
