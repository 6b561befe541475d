#include "engine/edit/worlds/ground_squares.h"

#include <algorithm>

#include "engine/edit/objects/creation.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/scene/scene_record.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

constexpr int quarterCount = 4;

// Of the middle of the face, from 1.
int QuarterOf(const Object3D& mesh, const ObjectFace& face) {
    const auto [a, b, c] = FaceCorners(mesh, face);
    const Vec3 sum = a + b + c;
    return 1 + (sum.x > 0 ? 1 : 0) + (sum.z > 0 ? 2 : 0);
}

// A piece belongs to the first quarter that one of its faces is in.
void TagQuarters(Object3D& mesh, int facesPerPiece) {
    for (int first = 0; first < FaceCount(mesh); first += facesPerPiece) {
        const int end = std::min(first + facesPerPiece, FaceCount(mesh));
        int quarter = quarterCount;
        for (int i = first; i < end; i++) {
            quarter = std::min(quarter, QuarterOf(mesh, mesh.faces[i]));
        }
        for (int i = first; i < end; i++) {
            mesh.faces[i].tag = quarter;
        }
    }
}

void CenterInPlace(Object3D& mesh) {
    Vec3 centre;
    CenterObjectOnBounds(mesh, centre);
    PutObject(mesh, {StandingPosition(mesh) + centre, {}});
}

void Split(Mesh mesh, int facesPerPiece, int depth, std::vector<Mesh>& squares) {
    CenterInPlace(*mesh);
    if (depth <= 0 || FaceCount(*mesh) <= facesPerPiece) {
        squares.push_back(std::move(mesh));
        return;
    }
    TagQuarters(*mesh, facesPerPiece);
    std::array<Mesh, quarterCount> quarters;
    for (int i = 0; i < quarterCount; i++) {
        quarters[i] = ExtractTaggedFaces(*mesh, i + 1);
    }
    mesh.reset();
    for (Mesh& quarter : quarters) {
        if (quarter != nullptr) {
            Split(std::move(quarter), facesPerPiece, depth - 1, squares);
        }
    }
}

} // namespace

Outcome AddGroundSquares(Edit& edit, Mesh mesh, const Vec3& point, int facesPerPiece, int depth) {
    constexpr int withoutShadow = 2 + 8; // of status2
    SceneRecord& scene = edit.scene;
    if (mesh->faces.empty()) {
        return NothingToDo();
    }
    std::vector<Mesh> squares;
    Split(std::move(mesh), facesPerPiece, std::min(depth, maximumSquareDepth), squares);
    const int first = AddedObjectCount(scene);
    if (first + std::ssize(squares) > maximumSceneObjects) {
        return TooManyObjects(true);
    }
    const int ground = scene.selectedObjectIndex[0];
    for (Mesh& square : squares) {
        square->name = "GRASS";
        square->status = exteriorStatus;
        square->status2 = withoutShadow;
        StandInWorld(*square, point);
        ResetFaceMarks(*square);
        ComputeVertexNormals(*square);
        (void)AddNewObject(scene, true, std::move(square)); // there is room, see above
    }
    scene.selectedObjectIndex = {first, ground};
    scene.orbitAngles.distance = newObjectOrbitDistance;
    return Done();
}
