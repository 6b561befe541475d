#include "engine/geometry/close_faces.h"

#include <algorithm>
#include <limits>

#include "engine/geometry/box_tree.h"
#include "engine/geometry/cell_mask.h"
#include "engine/geometry/real3.h"

namespace {

// Whether the plane of the first face comes within the margin of the other face.
bool MayCross(const Surface& surface, const FaceVertices& face, const Surface& other,
              const FaceVertices& otherFace, double margin) {
    const Real3 normal = NormalOf(surface, face);
    const Real3 origin = Real3(surface.positions[face[0]]);
    double lowest = std::numeric_limits<double>::infinity(), highest = -lowest;
    for (const int place : otherFace) {
        const double distance = Dot(Real3(other.positions[place]) - origin, normal);
        lowest = std::min(lowest, distance);
        highest = std::max(highest, distance);
    }
    return lowest <= margin && highest >= -margin;
}

// The faces of a surface that may meet others, by a coarse picture of where those lie.
std::vector<int> SelectFacesNear(const Surface& surface, const CellMask& others, float margin) {
    return CollectInOrder<int>(
        static_cast<int>(surface.faces.size()), parallelGrain,
        [&](int begin, int end, std::vector<int>& found) {
            for (int i = begin; i < end; i++) {
                if (!IsFlatFace(surface.faces[i]) &&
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
                const FaceVertices& face = surface.faces[faces[i]];
                ForEachFaceInBounds(tree, BoundsOfFace(surface, faces[i]), [&](int number) {
                    const FaceVertices& cutterFace = cutter.faces[cutterFaces[number]];
                    if (MayCross(surface, face, cutter, cutterFace, margin) &&
                        MayCross(cutter, cutterFace, surface, face, margin)) {
                        found.push_back({faces[i], cutterFaces[number]});
                    }
                });
            }
        });
}
