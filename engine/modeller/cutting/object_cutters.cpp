#include "engine/modeller/cutting/object_cutters.h"

#include <algorithm>
#include <cassert>
#include <optional>
#include <utility>

#include "engine/geometry/face_cutting.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

void ClearPlace(Object3D& mesh) {
    mesh.x = mesh.y = mesh.z = mesh.rx = mesh.ry = mesh.rz = 0;
}

Mesh CopyInWorld(const Object3D& object) {
    Mesh copy = DuplicateObject3D(object);
    BakeObjectTransform(*copy);
    ClearPlace(*copy);
    TransformObjectVertices(*copy);
    return copy;
}

Mesh TakeInside(FacePartitionTree& tree, const Object3D& placed) {
    // Faces in the plane of a cut lie outside, behind it.
    constexpr float thresholdScale = 1;
    LoadCutFaces(tree, placed, [](const ObjectFace&) { return true; });
    CutFacesByTree(tree, thresholdScale);
    std::vector<int> inside;
    for (size_t i = 0; i < tree.cutFaces.size(); i++) {
        if (tree.cutFaces[i].tag == cutFaceInside) {
            inside.push_back(static_cast<int>(i));
        }
    }
    return BuildCutObject(tree, placed, inside);
}

struct Plane {
    Vec3 normal;
    float distance = 0;
};
enum class PlaneSide { Front, Back }; // faces in the plane count as behind it

Mesh TakeSide(const Object3D& placed, const Plane& plane, PlaneSide side) {
    const float length = Vec3Length(plane.normal);
    if (!(length > 0) || placed.faces.empty()) {
        return nullptr;
    }
    const bool takesFront = side == PlaneSide::Front;
    FacePartitionTree tree;
    tree.nodes = {{.normal = plane.normal * (1 / length),
                   .distance = plane.distance / length,
                   .front = takesFront ? insideLeaf : outsideLeaf,
                   .back = takesFront ? outsideLeaf : insideLeaf}};
    return TakeInside(tree, placed);
}

// In the object's own space.
Mesh ClipObject(const Object3D& object, const Plane& plane, PlaneSide side) {
    assert(IsSoundMesh(object));
    const Mesh copy = DuplicateObject3D(object);
    ClearPlace(*copy);
    TransformObjectVertices(*copy);
    Mesh piece = TakeSide(*copy, plane, side);
    if (piece != nullptr) {
        static_cast<ObjectBasics&>(*piece) = object;
    }
    return piece;
}

// The corners of the face and of a neighbour in its plane, round their outline.
struct Quad {
    int neighbour;
    std::array<Vec3, 4> corners;
};

std::optional<Quad> FindQuad(const Object3D& object, int faceNumber,
                             const std::vector<bool>& used) {
    const ObjectFace& face = object.faces[faceNumber];
    const std::array<Vec3, 3> corners = FaceCalcCorners(object, face);
    for (int edge = 0; edge < 3; edge++) {
        const int number = face.neighbour[edge];
        if (number < 0 || used[number] ||
            Vec3Dot(face.calcNormal, object.faces[number].calcNormal) <= 1 - TINY_EPSILON) {
            continue;
        }
        const int from = Corner(face, edge), to = Corner(face, (edge + 1) % 3);
        for (int i = 0; i < 3; i++) {
            const ObjectFace& other = object.faces[number];
            if (Corner(other, i) == to && Corner(other, (i + 1) % 3) == from) {
                const Vec3& apex = object.vertices[Corner(other, (i + 2) % 3)].calcPosition;
                return Quad{
                    number,
                    {corners[edge], apex, corners[(edge + 1) % 3], corners[(edge + 2) % 3]}};
            }
        }
    }
    return std::nullopt;
}

// In their order. Neighbours join first, so that many small pieces don't take long.
Mesh JoinPieces(std::vector<Mesh> pieces) {
    for (size_t step = 1; step < pieces.size(); step *= 2) {
        for (size_t i = 0; i + step < pieces.size(); i += 2 * step) {
            MergeObjectInto(*pieces[i], pieces[i + step].get());
            pieces[i + step] = nullptr;
        }
    }
    return pieces.empty() ? nullptr : std::move(pieces.front());
}

Mesh CutByFaces(const Object3D& object, const Object3D& other, bool joinsPairs) {
    assert(IsSoundMesh(object) && IsSoundMesh(other));
    if (object.faces.empty()) {
        return nullptr;
    }
    const Mesh placed = CopyInWorld(object), cutter = CopyInWorld(other);
    ComputeVertexNormals(*cutter);
    TransformObjectVertices(*cutter);
    BuildFaceNeighbours(*cutter);
    const auto isTagged = [](const ObjectFace& face) { return face.tag == 1; };
    joinsPairs &= std::ranges::count_if(other.faces, isTagged) == 2;

    std::vector<Mesh> pieces;
    std::vector<bool> used(cutter->faces.size());
    for (int i = 0; i < FaceCount(*cutter); i++) {
        if (!isTagged(other.faces[i]) || used[i]) {
            continue;
        }
        used[i] = true;
        FacePartitionTree tree;
        if (const auto quad = joinsPairs ? FindQuad(*cutter, i, used) : std::nullopt) {
            used[quad->neighbour] = true;
            BuildQuadPrismTree(tree, cutter->faces[i].calcNormal, quad->corners);
        } else {
            BuildFacePrismTree(tree, *cutter, i);
        }
        if (Mesh piece = TakeInside(tree, *placed)) {
            pieces.push_back(std::move(piece));
        }
    }
    return JoinPieces(std::move(pieces));
}

} // namespace

Mesh CutObjectByTaggedFaces(const Object3D& object, const Object3D& other) {
    return CutByFaces(object, other, false);
}

Mesh CutObjectByTaggedRegion(const Object3D& object, const Object3D& other) {
    return CutByFaces(object, other, true);
}

Mesh ClipObjectByPlane(const Object3D& object, const Vec3& normal, float distance) {
    return ClipObject(object, {normal, distance}, PlaneSide::Back);
}

std::array<Mesh, 9> CutObject3x3(const Object3D& object, const GridCutSizes& sizes) {
    std::array<Mesh, 9> pieces;
    if (object.vertices.empty()) {
        return pieces;
    }
    const auto [low, high] = VertexBounds(object);
    // Where the cuts lie along an axis, and how much the pieces are stretched.
    const auto cutsOf = [](float least, float most, float border) {
        const float width = std::max(most - least + border, 0.0f);
        const float start = (least + most - width) / 2;
        return std::pair(start + width / 3, start + 2 * width / 3);
    };
    const auto stretch = [](float dimension, float extent) {
        return extent > TINY_EPSILON && dimension > 0 ? dimension / extent : 1;
    };
    const auto clip = [](const Mesh& mesh, const Vec3& axis, float cut, PlaneSide side) {
        return mesh != nullptr ? ClipObject(*mesh, {axis, -cut}, side) : nullptr;
    };
    const auto inThree = [&](const Mesh& mesh, const Vec3& axis, std::pair<float, float> cuts) {
        const Mesh rest = clip(mesh, axis, cuts.first, PlaneSide::Front);
        return std::array{clip(mesh, axis, cuts.first, PlaneSide::Back),
                          clip(rest, axis, cuts.second, PlaneSide::Back),
                          clip(rest, axis, cuts.second, PlaneSide::Front)};
    };

    Mat4 scale;
    Mat4Scale(scale, stretch(sizes.dimensionX, high.x - low.x), 1,
              stretch(sizes.dimensionZ, high.z - low.z));
    const auto columns =
        inThree(DuplicateObject3D(object), {1, 0, 0}, cutsOf(low.x, high.x, sizes.borderX));
    for (int column = 0; column < 3; column++) {
        auto rows = inThree(columns[column], {0, 0, 1}, cutsOf(low.z, high.z, sizes.borderZ));
        for (int row = 0; row < 3; row++) {
            if (rows[row] != nullptr) {
                BakeMatricesIntoObject(*rows[row], scale, {});
                ComputeVertexNormals(*rows[row]);
            }
            pieces[3 * row + column] = std::move(rows[row]);
        }
    }
    return pieces;
}
