#include "tools/projects/bank_projects.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/edit/files/bank_files.h"
#include "engine/mesh/face_tags.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/project_writer.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "tools/projects/part_models.h"

namespace {

enum Material : int { stone, moss, wood, leaf, metal, cloth, clay, paper, materialCount };

constexpr MaterialLook looks[materialCount] = {
    {{176, 172, 164}, {112, 110, 108}, 16, 16}, {{126, 148, 84}, {78, 98, 54}, 16, 16},
    {{188, 138, 88}, {138, 92, 54}, 4, 64},     {{104, 158, 70}, {54, 104, 44}, 8, 16},
    {{186, 192, 198}, {138, 144, 152}, 64, 4},  {{92, 122, 168}, {70, 96, 138}, 8, 8},
    {{204, 116, 78}, {164, 84, 54}, 32, 8},     {{240, 228, 196}, {220, 202, 162}, 16, 16},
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

} // namespace

std::string WriteBankProjects(const std::string& folder) {
    std::string list;
    int number = 0;
    for (const Bank& bank : MakeBanks()) {
        Project project;
        SceneRecord& scene = *project.scene;
        scene.orbitAngles = {512, -220, 16}; // for who opens it to change the objects
        std::array<bool, materialCount> isUsed = {};
        float place = 0;
        for (const Model& model : bank.models) {
            std::unique_ptr<Object3D> mesh = BuildModel(model.name, model.parts);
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
            if (isUsed[i] && !AddMaterialPicture(scene, i, looks[i])) {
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
