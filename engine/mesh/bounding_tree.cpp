#include "engine/mesh/bounding_tree.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <vector>

#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/object3d.h"

namespace {

struct BoxFace {
    std::array<Vec3, 3> corners;
    // What each corner counts: its angle. By the number of faces at each vertex instead, the box of
    // a cube would turn with the diagonals that divide its sides.
    std::array<float, 3> weights;
};
using Faces = std::vector<BoxFace>;

constexpr size_t fewestFacesToDivide = 8;

float CornerAngle(const std::array<Vec3, 3>& corners, int corner) {
    const Vec3 next = corners[(corner + 1) % 3] - corners[corner];
    const Vec3 previous = corners[(corner + 2) % 3] - corners[corner];
    return std::atan2(Vec3Length(Cross(next, previous)), Vec3Dot(next, previous));
}

template <typename PositionOf>
BoxFace MakeBoxFace(const Object3D& object, const ObjectFace& face, PositionOf positionOf) {
    BoxFace boxFace;
    for (int corner = 0; corner < 3; corner++) {
        boxFace.corners[corner] = positionOf(object.vertices[Corner(face, corner)]);
    }
    for (int corner = 0; corner < 3; corner++) {
        boxFace.weights[corner] = CornerAngle(boxFace.corners, corner);
    }
    return boxFace;
}

// The faces that the test takes.
template <typename Test, typename PositionOf>
Faces ChooseFaces(const Object3D& object, Test takes, PositionOf positionOf) {
    Faces chosen;
    for (const ObjectFace& face : object.faces) {
        if (takes(face)) {
            chosen.push_back(MakeBoxFace(object, face, positionOf));
        }
    }
    return chosen;
}

Faces ChooseTaggedFaces(const Object3D& object, int tag) {
    return ChooseFaces(
        object, [tag](const ObjectFace& face) { return face.tag == tag; }, Position);
}

Vec3 MeanCorner(const Faces& faces) {
    double x = 0, y = 0, z = 0, weight = 0;
    for (const BoxFace& face : faces) {
        for (int i = 0; i < 3; i++) {
            x += double{face.weights[i]} * face.corners[i].x;
            y += double{face.weights[i]} * face.corners[i].y;
            z += double{face.weights[i]} * face.corners[i].z;
            weight += face.weights[i];
        }
    }
    if (!(weight > 0)) {
        return faces.empty() ? Vec3() : faces[0].corners[0];
    }
    return {static_cast<float>(x / weight), static_cast<float>(y / weight),
            static_cast<float>(z / weight)};
}

Vec3 MiddleOfBounds(const Faces& faces) {
    Vec3 low = faces[0].corners[0], high = low;
    for (const BoxFace& face : faces) {
        for (const Vec3& corner : face.corners) {
            low = {std::min(low.x, corner.x), std::min(low.y, corner.y), std::min(low.z, corner.z)};
            high = {std::max(high.x, corner.x), std::max(high.y, corner.y),
                    std::max(high.z, corner.z)};
        }
    }
    return (low + high) * 0.5f;
}

std::array<Vec3, 3> PrincipalAxes(const Faces& faces, const Vec3& centre) {
    double sums[3][3] = {};
    for (const BoxFace& face : faces) {
        for (int i = 0; i < 3; i++) {
            const Vec3 p = face.corners[i] - centre;
            const double offset[3] = {p.x, p.y, p.z};
            for (int row = 0; row < 3; row++) {
                for (int column = 0; column < 3; column++) {
                    sums[row][column] += face.weights[i] * offset[row] * offset[column];
                }
            }
        }
    }

    Mat4 covariance;
    for (int row = 0; row < 3; row++) {
        for (int column = 0; column < 3; column++) {
            covariance[row * 4 + column] = static_cast<float>(sums[row][column]);
        }
    }
    Mat4 vectors;
    Mat4SymmetricEigenvectors(vectors, covariance);
    std::array<Vec3, 3> axes;
    for (int row = 0; row < 3; row++) {
        axes[row] = {vectors[row * 4], vectors[row * 4 + 1], vectors[row * 4 + 2]};
        Vec3Normalize(axes[row]);
    }
    return axes;
}

// The box around the faces, measured from this centre.
std::unique_ptr<BoundingTreeNode> FitBox(const Faces& faces, const Vec3& centre) {
    auto box = std::make_unique<BoundingTreeNode>();
    if (faces.empty()) {
        return box;
    }
    box->centre = centre;
    box->axes = PrincipalAxes(faces, centre);
    for (int axis = 0; axis < 3; axis++) {
        float low = std::numeric_limits<float>::infinity(), high = -low;
        for (const BoxFace& face : faces) {
            for (const Vec3& corner : face.corners) {
                const float along = Vec3Dot(corner - centre, box->axes[axis]);
                low = std::min(low, along);
                high = std::max(high, along);
            }
        }
        box->minExtent[axis] = low;
        box->maxExtent[axis] = high;
    }
    return box;
}

// Moves the centre to the middle of the extents.
void CentreBox(BoundingTreeNode& box) {
    Vec3 centre = box.centre;
    for (int axis = 0; axis < 3; axis++) {
        const float low = box.minExtent[axis], high = box.maxExtent[axis];
        centre += box.axes[axis] * ((high + low) / 2);
        box.maxExtent[axis] = (high - low) / 2;
        box.minExtent[axis] = -box.maxExtent[axis];
    }
    box.centre = centre;
}

enum class Division { Overlapping, Separated, ThroughMiddle };

// Back and front halves of the faces, by the plane through the centre; empty ones: the box stays
// whole.
struct Halves {
    Faces back, front;
};

Halves DivideFaces(const Faces& faces, const Vec3& centre, const Vec3& normal, Division division) {
    Halves halves;
    size_t facesBefore = 0; // wholly in front of the plane
    for (const BoxFace& face : faces) {
        const auto [nearest, farthest] = std::minmax({Vec3Dot(face.corners[0] - centre, normal),
                                                      Vec3Dot(face.corners[1] - centre, normal),
                                                      Vec3Dot(face.corners[2] - centre, normal)});
        facesBefore += nearest > 0 ? 1 : 0;
        const bool isSeparated = division == Division::Separated;
        if (isSeparated ? farthest < 0 : nearest <= 0) {
            halves.back.push_back(face);
        }
        if (isSeparated ? nearest > 0 : farthest >= 0) {
            halves.front.push_back(face);
        }
    }
    const size_t decisive =
        division == Division::Separated ? faces.size() - facesBefore : facesBefore;
    if (division != Division::ThroughMiddle && decisive < fewestFacesToDivide) {
        return {};
    }
    return halves;
}

// Null: no faces.
std::unique_ptr<BoundingTreeNode> BuildTree(const Faces& faces, int levels, Division division,
                                            int& leafCount) {
    if (faces.empty()) {
        return nullptr;
    }
    const Vec3 centre =
        division == Division::ThroughMiddle ? MiddleOfBounds(faces) : MeanCorner(faces);
    std::unique_ptr<BoundingTreeNode> box = FitBox(faces, centre);
    CentreBox(*box);
    if (levels > 0) {
        const Vec3& normal = box->axes[LongestAxis(*box)];
        const Halves halves = DivideFaces(faces, centre, normal, division);
        box->back = BuildTree(halves.back, levels - 1, division, leafCount);
        box->front = BuildTree(halves.front, levels - 1, division, leafCount);
    }
    box->isLeaf = box->back == nullptr && box->front == nullptr;
    if (box->isLeaf) {
        box->leafNumber = leafCount++;
    }
    return box;
}

std::unique_ptr<BoundingTreeNode> BuildTaggedTree(const Object3D& object, int tag, int levels,
                                                  Division division) {
    assert(levels >= 0 && AllCornersExist(object));
    int leafCount = 0;
    auto root = BuildTree(ChooseTaggedFaces(object, tag), levels, division, leafCount);
    if (root == nullptr) {
        root = std::make_unique<BoundingTreeNode>();
    }
    root->leafCount = std::max(1, leafCount);
    return root;
}

} // namespace

std::unique_ptr<BoundingTreeNode> BuildBoundingTree(const Object3D& object, int tag, int levels) {
    return BuildTaggedTree(object, tag, levels, Division::Overlapping);
}

std::unique_ptr<BoundingTreeNode> ComputeTaggedFacesBox(const Object3D& object, int tag) {
    return BuildBoundingTree(object, tag, 0);
}

std::vector<BoundingTreeNode> PrincipalBoxesOfGroups(const Object3D& object, int count) {
    assert(AllCornersExist(object));
    std::vector<Faces> groups(std::max(count, 0));
    for (const ObjectFace& face : object.faces) {
        if (face.tag >= 0 && face.tag < count) {
            groups[face.tag].push_back(MakeBoxFace(object, face, Position));
        }
    }
    std::vector<BoundingTreeNode> boxes;
    for (const Faces& faces : groups) {
        boxes.push_back(std::move(*FitBox(faces, MeanCorner(faces))));
        CentreBox(boxes.back());
    }
    return boxes;
}

int LongestAxis(const BoundingTreeNode& box) {
    int longest = 0;
    for (int axis = 1; axis < 3; axis++) {
        if (box.maxExtent[axis] - box.minExtent[axis] >=
            box.maxExtent[longest] - box.minExtent[longest]) {
            longest = axis;
        }
    }
    return longest;
}
