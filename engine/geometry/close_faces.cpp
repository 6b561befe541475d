#include "engine/geometry/close_faces.h"

#include <algorithm>
#include <cassert>

#include "engine/geometry/box_tree.h"
#include "engine/geometry/cell_mask.h"
#include "engine/geometry/real3.h"

namespace {

using Triangle = std::array<Real3, 3>;

Triangle CornersOf(const Surface& surface, int face) {
    const auto [a, b, c] = surface.faces[face];
    return {Real3(surface.positions[a]), Real3(surface.positions[b]), Real3(surface.positions[c])};
}

// Whether the plane of the first face comes within the margin of the other face.
bool PlaneIsNear(const Triangle& face, const Triangle& other, double margin) {
    const Real3 normal = Cross(face[1] - face[0], face[2] - face[0]);
    const double a = Dot(other[0] - face[0], normal), b = Dot(other[1] - face[0], normal),
                 c = Dot(other[2] - face[0], normal);
    const double room = margin * Length(normal);
    return std::min({a, b, c}) <= room && std::max({a, b, c}) >= -room;
}

// Whether the faces pass each other across an edge of each. Long faces that cross the same region
// mostly do.
bool PassEachOther(const Triangle& face, const Triangle& other, double margin) {
    for (int i = 0; i < 3; i++) {
        const Real3 edge = face[(i + 1) % 3] - face[i];
        for (int j = 0; j < 3; j++) {
            const Real3 axis = Cross(edge, other[(j + 1) % 3] - other[j]);
            // An edge has one place along the axis, the corner across from it another.
            const double across = Dot(face[(i + 2) % 3] - face[i], axis);
            const double near = Dot(other[j] - face[i], axis);
            const double far = Dot(other[(j + 2) % 3] - face[i], axis);
            const double room = margin * Length(axis);
            if (std::min(near, far) > std::max(across, 0.0) + room ||
                std::max(near, far) < std::min(across, 0.0) - room) {
                return true;
            }
        }
    }
    return false;
}

// The faces of a surface that may meet others, by a coarse picture of where those lie.
std::vector<int> SelectFacesNear(const Surface& surface, const CellMask& others, float margin) {
    return CollectInOrder<int>(
        static_cast<int>(surface.faces.size()), parallelGrain,
        [&](int begin, int end, std::vector<int>& found) {
            for (int i = begin; i < end; i++) {
                if (!IsCollapsed(surface.faces[i]) &&
                    others.Meets(WidenedBox(BoundsOfFace(surface, i), margin))) {
                    found.push_back(i);
                }
            }
        });
}

template <typename FaceAt>
CellMask DrawMask(const Surface& surface, const PositionBox& region, int count, FaceAt faceAt) {
    CellMask mask(region);
    ParallelFor(count, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            mask.Add(BoundsOfFace(surface, faceAt(i)));
        }
    });
    return mask;
}

} // namespace

std::vector<FacePair> FindClosePairs(const Surface& surface, const Surface& cutter, float margin) {
    assert(margin >= 0);
    const PositionBox region = WidenedBox(FindPositionBox(cutter.positions), margin);
    const CellMask cutterMask =
        DrawMask(cutter, region, static_cast<int>(cutter.faces.size()), [](int i) { return i; });
    const std::vector<int> faces = SelectFacesNear(surface, cutterMask, margin);
    const CellMask mask =
        DrawMask(surface, region, static_cast<int>(faces.size()), [&](int i) { return faces[i]; });
    const std::vector<int> cutterFaces = SelectFacesNear(cutter, mask, margin);

    std::vector<PositionBox> boxes;
    for (const int face : cutterFaces) {
        boxes.push_back(WidenedBox(BoundsOfFace(cutter, face), margin));
    }
    const BoxTree tree = BuildBoxTree(boxes);
    return CollectInOrder<FacePair>(
        static_cast<int>(faces.size()), 256, [&](int begin, int end, std::vector<FacePair>& found) {
            for (int i = begin; i < end; i++) {
                const Triangle face = CornersOf(surface, faces[i]);
                ForEachFaceInBounds(tree, BoundsOfFace(surface, faces[i]), [&](int number) {
                    const Triangle cutterFace = CornersOf(cutter, cutterFaces[number]);
                    if (PlaneIsNear(face, cutterFace, margin) &&
                        PlaneIsNear(cutterFace, face, margin) &&
                        !PassEachOther(face, cutterFace, margin)) {
                        found.push_back({faces[i], cutterFaces[number]});
                    }
                });
            }
        });
}
