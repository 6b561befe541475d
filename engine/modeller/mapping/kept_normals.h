#pragma once

#include <array>
#include <cstddef>
#include <vector>

struct Object3D;

// Finding parts and regions computes normals for each vertex alone, and new maps split vertices.
// Where corners of faces shared one normal, as along the seam of a ball, they share one again at
// the end of the block; hard edges stay hard. The faces must keep their order.
class KeptNormals {
public:
    explicit KeptNormals(Object3D& object);
    ~KeptNormals();
    KeptNormals(const KeptNormals&) = delete;
    KeptNormals& operator=(const KeptNormals&) = delete;

private:
    Object3D& object;
    using CornerGroups = std::vector<std::array<int, 3>>; // by face
    CornerGroups groups;
    std::vector<CornerGroups> groupsOfKeys; // which have edges of their own
    size_t groupCount;
};
