#include "tools/projects/part_models.h"

#include <algorithm>
#include <cmath>

#include "engine/image/texture_slots.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"
#include "platform/basics/random.h"

namespace {

// A ball with dents, the same each time.
void MakeRock(Object3D& mesh) {
    constexpr int dents = 14, rings = 9;
    CreateSphereMeshClosed(mesh, 1, rings);
    RandomGenerator random;
    for (int i = 0; i < dents; i++) {
        const auto next = [&random] { return 2 * NextRandomFraction(random) - 1; };
        Vec3 way = {next(), next(), next()};
        Vec3Normalize(way);
        const float depth = 0.78f + 0.12f * NextRandomFraction(random);
        for (ObjectVertex& vertex : mesh.vertices) {
            const float beyond = Vec3Dot(Position(vertex), way) - depth;
            if (beyond > 0) { // cut flat
                SetPosition(vertex, Position(vertex) - way * beyond);
            }
        }
    }
}

void MakeShape(Object3D& mesh, Shape shape, int sides) {
    switch (shape) {
        case Shape::Box:
            CreateBoxMesh(mesh, 1, 1, 1);
            break;
        case Shape::Cylinder:
            CreateCylinderMesh(mesh, 1, 1, sides);
            InvertFaceOrientationAndNormals(mesh);
            break;
        case Shape::Cone:
            CreateConeMesh(mesh, 1, 1, sides);
            break;
        case Shape::Ball:
            CreateSphereMeshClosed(mesh, 1, sides);
            break;
        case Shape::Rock:
            MakeRock(mesh);
            break;
    }
}

// Each face as seen along its normal, so that the grain is as fine everywhere. Its vertices are its
// own: rocks and leaves look faceted.
void MapFaces(Object3D& mesh) {
    constexpr float mapOfUnit = 0.5f;
    std::vector<ObjectVertex> vertices;
    for (ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCorners(mesh, face);
        const Vec3 normal = Cross(c - a, b - a);
        const Vec3 size = {std::abs(normal.x), std::abs(normal.y), std::abs(normal.z)};
        const int first = static_cast<int>(vertices.size());
        for (const int corner : {face.n0, face.n1, face.n2}) {
            ObjectVertex vertex = mesh.vertices[corner];
            const bool isLevel = size.y >= std::max(size.x, size.z);
            vertex.u = (isLevel || size.z > size.x ? vertex.x : vertex.z) * mapOfUnit;
            vertex.v = (isLevel ? vertex.z : vertex.y) * mapOfUnit;
            vertex.tag = vertex.keyFlag = 0;
            vertices.push_back(vertex);
        }
        SetFaceIndices(face, first, first + 1, first + 2);
        face.tag = face.mark = 0;
    }
    mesh.vertices = std::move(vertices);
}

} // namespace

std::unique_ptr<Object3D> BuildModel(const std::string& name, const std::vector<Part>& parts) {
    MeshMerger merger;
    for (const Part& part : parts) {
        Object3D mesh;
        MakeShape(mesh, part.shape, part.sides);
        const ObjectBounds bounds = VertexBounds(mesh);
        const Vec3 size = bounds.max - bounds.min;
        Mat4 matrix;
        Mat4TranslateVec(matrix, (bounds.min + bounds.max) * -0.5f);
        Mat4Scale(matrix, part.size.x / size.x, part.size.y / size.y, part.size.z / size.z);
        Mat4RotateEulerDegreesVec(matrix, {part.turn.x, 0, part.turn.z});
        Mat4RotateEulerDegrees(matrix, 0, part.turn.y, 0);
        Mat4TranslateVec(matrix, part.place);
        BakeMatricesIntoObject(mesh, matrix, matrix);
        SetAllFaceTextures(mesh, static_cast<int16_t>(part.texture));
        MeshMergerAddObject(merger, mesh);
    }
    std::unique_ptr<Object3D> mesh = MeshMergerToObject(merger);
    MapFaces(*mesh);
    ComputeVertexNormals(*mesh);
    mesh->name = name;
    return mesh;
}

bool AddMaterialPicture(SceneRecord& scene, int slot, const MaterialLook& look) {
    constexpr int side = 128;
    ImageBuffer picture;
    if (!CreateImage(picture, side, side)) {
        return false;
    }
    RandomGenerator random = {static_cast<uint32_t>(slot + 1)};
    std::vector<float> cells(static_cast<size_t>(look.grainX) * look.grainY);
    std::ranges::generate(cells, [&random] { return NextRandomFraction(random); });
    const auto cellAt = [&](int x, int y) {
        return cells[static_cast<size_t>(y % look.grainY) * look.grainX + x % look.grainX];
    };
    for (int i = 0; i < side * side; i++) {
        const float x = static_cast<float>(i % side * look.grainX) / side;
        const float y = static_cast<float>(i / side * look.grainY) / side;
        const int cellX = static_cast<int>(x), cellY = static_cast<int>(y);
        const auto blend = [&](int row) {
            return std::lerp(cellAt(cellX, row), cellAt(cellX + 1, row),
                             x - static_cast<float>(cellX));
        };
        const float value =
            std::lerp(blend(cellY), blend(cellY + 1), y - static_cast<float>(cellY));
        const Vec3 colour = look.dark + (look.light - look.dark) * value;
        uint8_t* pixel = &picture.pixels[size_t{4} * i];
        pixel[0] = static_cast<uint8_t>(colour.x);
        pixel[1] = static_cast<uint8_t>(colour.y);
        pixel[2] = static_cast<uint8_t>(colour.z);
        pixel[3] = 255;
    }
    return TextureImageSet(scene, slot, picture, {});
}
