#include "tools/projects/bank_projects.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/edit/files/bank_files.h"
#include "engine/image/texture_slots.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"
#include "platform/basics/random.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

enum Material : int { stone, moss, wood, leaf, metal, cloth, clay, paper, materialCount };

// Light and dark tones, and how much longer than wide the grain is.
struct MaterialLook {
    Vec3 light, dark;
    int grainX, grainY;
};
constexpr MaterialLook looks[materialCount] = {
    {{176, 172, 164}, {112, 110, 108}, 16, 16}, {{126, 148, 84}, {78, 98, 54}, 16, 16},
    {{188, 138, 88}, {138, 92, 54}, 4, 64},     {{104, 158, 70}, {54, 104, 44}, 8, 16},
    {{186, 192, 198}, {138, 144, 152}, 64, 4},  {{92, 122, 168}, {70, 96, 138}, 8, 8},
    {{204, 116, 78}, {164, 84, 54}, 32, 8},     {{240, 228, 196}, {220, 202, 162}, 16, 16},
};

enum class Shape { Box, Cylinder, Cone, Ball, Rock };

// Up is -y. The place is the middle; the ground lies at 0.
struct Part {
    Shape shape;
    Vec3 size, place;
    Material material;
    Vec3 turn = {};
};

struct Model {
    const char* name;
    std::vector<Part> parts;
};

struct Bank {
    const char* name;
    std::vector<Model> models;
};

std::vector<Part> Legs(float x, float z, float height, float width) {
    std::vector<Part> legs;
    for (const float sideX : {-x, x}) {
        for (const float sideZ : {-z, z}) {
            legs.push_back({Shape::Box, {width, height, width}, {sideX, -height / 2, sideZ}, wood});
        }
    }
    return legs;
}

Model With(Model model, const std::vector<Part>& more) {
    model.parts.insert(model.parts.end(), more.begin(), more.end());
    return model;
}

// Leaves round a stem: flat cones that bend outwards.
std::vector<Part> Rosette(int count, float length, float lean, float height, float width) {
    std::vector<Part> leaves;
    for (int i = 0; i < count; i++) {
        const float angle = 360 * static_cast<float>(i) / static_cast<float>(count);
        const float radians = angle * 0.0174533f, leaning = lean * 0.0174533f;
        const float reach = length / 2 * std::sin(leaning);
        leaves.push_back({Shape::Cone,
                          {width, length, width / 4},
                          {reach * std::sin(radians), -height - length / 2 * std::cos(leaning),
                           reach * std::cos(radians)},
                          leaf,
                          {-lean, angle, 0}});
    }
    return leaves;
}

std::vector<Bank> MakeBanks() {
    using enum Shape;
    return {
        {"Rocks",
         {{"Boulder", {{Rock, {2.4f, 1.7f, 2}, {0, -0.7f, 0}, stone}}},
          {"Standing Stone", {{Rock, {1.1f, 3.4f, 0.8f}, {0, -1.5f, 0}, stone, {4, 0, 3}}}},
          {"Mossy Rocks",
           {{Rock, {1.8f, 1.2f, 1.5f}, {0, -0.45f, 0}, moss},
            {Rock, {1, 0.8f, 1.1f}, {1.2f, -0.3f, 0.4f}, stone, {0, 40, 0}},
            {Rock, {0.7f, 0.5f, 0.6f}, {0.5f, -0.2f, 1.1f}, stone, {0, 80, 0}}}},
          {"Cairn",
           {{Rock, {1.6f, 0.6f, 1.5f}, {0, -0.25f, 0}, stone},
            {Rock, {1.2f, 0.5f, 1.1f}, {0.05f, -0.7f, 0}, stone, {0, 70, 0}},
            {Rock, {0.8f, 0.4f, 0.8f}, {-0.05f, -1.1f, 0}, stone, {0, 140, 0}},
            {Rock, {0.4f, 0.3f, 0.4f}, {0, -1.4f, 0}, stone, {0, 20, 0}}}}}},
        {"Plants",
         {{"Fir",
           {{Cylinder, {0.35f, 1, 0.35f}, {0, -0.5f, 0}, wood},
            {Cone, {2.4f, 1.6f, 2.4f}, {0, -1.6f, 0}, leaf},
            {Cone, {1.9f, 1.4f, 1.9f}, {0, -2.4f, 0}, leaf},
            {Cone, {1.3f, 1.3f, 1.3f}, {0, -3.2f, 0}, leaf}}},
          With({"Agave", {}}, Rosette(9, 1.6f, 42, 0, 0.34f)),
          {"Shrub",
           {{Rock, {1.3f, 1.1f, 1.2f}, {0, -0.6f, 0}, leaf},
            {Rock, {0.9f, 0.8f, 0.9f}, {0.6f, -0.45f, 0.2f}, moss, {0, 50, 0}},
            {Rock, {0.8f, 0.7f, 0.8f}, {-0.5f, -0.4f, 0.4f}, leaf, {0, 90, 0}}}},
          {"Mushroom",
           {{Cylinder, {0.3f, 0.9f, 0.3f}, {0, -0.45f, 0}, paper},
            {Cone, {1.3f, 0.55f, 1.3f}, {0, -1.05f, 0}, clay}}},
          With({"Potted Plant", {{Cylinder, {0.9f, 0.7f, 0.9f}, {0, -0.35f, 0}, clay}}},
               Rosette(7, 1.3f, 24, 0.6f, 0.4f))}},
        {"Furniture",
         {With({"Chair",
                {{Box, {1, 0.1f, 1}, {0, -0.95f, 0}, cloth},
                 {Box, {1, 0.9f, 0.1f}, {0, -1.55f, 0.45f}, wood}}},
               Legs(0.42f, 0.42f, 0.9f, 0.12f)),
          With({"Table", {{Box, {2.6f, 0.12f, 1.4f}, {0, -1.46f, 0}, wood}}},
               Legs(1.15f, 0.55f, 1.4f, 0.14f)),
          {"Shelf",
           {{Box, {0.1f, 2.4f, 0.6f}, {-0.9f, -1.2f, 0}, wood},
            {Box, {0.1f, 2.4f, 0.6f}, {0.9f, -1.2f, 0}, wood},
            {Box, {1.7f, 0.08f, 0.6f}, {0, -0.2f, 0}, wood},
            {Box, {1.7f, 0.08f, 0.6f}, {0, -0.9f, 0}, wood},
            {Box, {1.7f, 0.08f, 0.6f}, {0, -1.6f, 0}, wood},
            {Box, {1.7f, 0.08f, 0.6f}, {0, -2.3f, 0}, wood},
            {Box, {0.5f, 0.4f, 0.4f}, {-0.5f, -1.14f, 0}, cloth},
            {Box, {0.3f, 0.5f, 0.4f}, {0.4f, -1.89f, 0}, clay}}},
          {"Lamp",
           {{Cylinder, {0.8f, 0.08f, 0.8f}, {0, -0.04f, 0}, metal},
            {Cylinder, {0.08f, 2.2f, 0.08f}, {0, -1.1f, 0}, metal},
            {Cone, {1, 0.8f, 1}, {0, -2.4f, 0}, paper}}}}},
        {"Tools",
         {{"Crate",
           {{Box, {1.2f, 1.2f, 1.2f}, {0, -0.65f, 0}, wood},
            {Box, {1.3f, 0.14f, 1.3f}, {0, -0.07f, 0}, metal},
            {Box, {1.3f, 0.14f, 1.3f}, {0, -1.23f, 0}, metal}}},
          {"Barrel",
           {{Cylinder, {1, 1.5f, 1}, {0, -0.75f, 0}, wood},
            {Cylinder, {1.06f, 0.1f, 1.06f}, {0, -0.35f, 0}, metal},
            {Cylinder, {1.06f, 0.1f, 1.06f}, {0, -1.15f, 0}, metal}}},
          {"Hammer",
           {{Cylinder, {0.14f, 1.6f, 0.14f}, {0, -0.8f, 0}, wood},
            {Box, {0.9f, 0.32f, 0.32f}, {0, -1.6f, 0}, metal}}},
          {"Spade",
           {{Cylinder, {0.1f, 1.8f, 0.1f}, {0, -1.6f, 0}, wood},
            {Cylinder, {0.1f, 0.5f, 0.1f}, {0, -2.5f, 0}, wood, {0, 0, 90}},
            {Box, {0.6f, 0.8f, 0.06f}, {0, -0.4f, 0}, metal}}}}},
    };
}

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

void MakeShape(Object3D& mesh, Shape shape) {
    constexpr int sides = 16;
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

std::unique_ptr<Object3D> BuildModel(const Model& model) {
    MeshMerger merger;
    for (const Part& part : model.parts) {
        Object3D mesh;
        MakeShape(mesh, part.shape);
        const ObjectBounds bounds = VertexBounds(mesh);
        const Vec3 size = bounds.max - bounds.min;
        Mat4 matrix;
        Mat4TranslateVec(matrix, (bounds.min + bounds.max) * -0.5f);
        Mat4Scale(matrix, part.size.x / size.x, part.size.y / size.y, part.size.z / size.z);
        Mat4RotateEulerDegreesVec(matrix, {part.turn.x, 0, part.turn.z});
        Mat4RotateEulerDegrees(matrix, 0, part.turn.y, 0);
        Mat4TranslateVec(matrix, part.place);
        BakeMatricesIntoObject(mesh, matrix, matrix);
        SetAllFaceTextures(mesh, static_cast<int16_t>(part.material));
        MeshMergerAddObject(merger, mesh);
    }
    std::unique_ptr<Object3D> mesh = MeshMergerToObject(merger);
    MapFaces(*mesh);
    ComputeVertexNormals(*mesh);
    mesh->name = model.name;
    return mesh;
}

// Soft noise whose edges meet.
bool AddMaterial(SceneRecord& scene, int material) {
    constexpr int side = 128;
    const MaterialLook& look = looks[material];
    ImageBuffer picture;
    if (!CreateImage(picture, side, side)) {
        return false;
    }
    RandomGenerator random = {static_cast<uint32_t>(material + 1)};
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
    return TextureImageSet(scene, material, picture, {});
}

} // namespace

std::string WriteBankProjects(const std::string& folder) {
    std::string list;
    int number = 0;
    for (const Bank& bank : MakeBanks()) {
        Project project;
        SceneRecord& scene = *project.scene;
        std::array<bool, materialCount> isUsed = {};
        float place = 0;
        for (const Model& model : bank.models) {
            std::unique_ptr<Object3D> mesh = BuildModel(model);
            for (const ObjectFace& face : mesh->faces) {
                isUsed[face.nt] = true;
            }
            if (&model == &bank.models.front()) {
                // Banks keep no pictures.
                const std::unique_ptr<Object3D> plain = DuplicateObject3D(*mesh);
                SetAllFaceTextures(*plain, whiteTexture);
                if (!WriteObjectBank(folder, number++, *plain)) {
                    return "A bank could not be written.";
                }
            }
            mesh->x = place;
            place += 4;
            AddAddedObject(scene, std::move(mesh));
        }
        for (int i = 0; i < materialCount; i++) {
            if (isUsed[i] && !AddMaterial(scene, i)) {
                return "A picture could not be made.";
            }
        }
        std::string error;
        const std::string file = bank.name + std::string(".ovq");
        if (!SaveProjectFile(project, JoinPath(folder, file), {}, error)) {
            return error;
        }
        list += file + "\n";
    }
    return SaveTextFile(JoinPath(folder, "banklist.txt"), list) ? "" : "The list can't be written.";
}
