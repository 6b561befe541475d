#include "engine/formats/model/model_scene.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <unordered_map>

#include "engine/animation/keyframe_track.h"
#include "engine/formats/model/far_places.h"
#include "engine/formats/model/model_text.h"
#include "engine/mesh/transforms.h"
#include "platform/basics/convert.h"

namespace {

constexpr int colourPictureSize = 32;

template <typename Entries>
auto* LastWithId(Entries& entries, int id) {
    const auto found = std::find_if(entries.rbegin(), entries.rend(),
                                    [id](const auto& entry) { return entry.id == id; });
    return found == entries.rend() ? nullptr : &*found;
}

ModelNode& GiveObject(ModelNode& node, std::string_view name, Object3D object, Mat4 matrix) {
    const Vec3 place = TakeFarPlace(object, matrix);
    TransformModelObject(object, matrix);
    PutObject(object, {place, {}});
    node.name = object.name = ModelName(name);
    node.object = std::make_unique<Object3D>(std::move(object));
    node.flags = modelNodeMesh;
    node.position = {};
    node.rotation = {};
    node.scale = {1, 1, 1};
    return node;
}

// ---- Evaluating

struct NodeMatrices {
    Mat4 bind;     // where the node stands at rest
    Mat4 animated; // and where its keys put it
};

Mat4 KeyMatrix(const ModelNode& node, int frame) {
    if (node.keys.size() < 2 || frame < 1) {
        return {};
    }
    const int wanted = frame % static_cast<int>(node.keys.size());
    const auto key = std::find_if(node.keys.begin(), node.keys.end(),
                                  [wanted](const ModelKey& k) { return k.frame == wanted; });
    return key == node.keys.end() ? Mat4() : ComposeMatrix(key->position);
}

NodeMatrices PlaceNode(const ModelNode& node, const NodeMatrices* parent, int frame) {
    const Mat4 key = KeyMatrix(node, frame);
    const Mat4 local = ComposeMatrix(node.position, node.rotation);
    if (parent == nullptr) {
        return {local, key};
    }
    const Mat4 bind = local * parent->bind;
    if ((node.flags & modelNodeAroundPivot) != 0) {
        const Mat4 pivot = ComposeMatrix(node.pivotPosition, node.pivotRotation);
        return {bind, InverseOrIdentity(pivot) * key * pivot * parent->animated};
    }
    const Mat4 pivot = ComposeMatrix(node.pivotPosition);
    return {bind, bind * InverseOrIdentity(pivot) * key * pivot * parent->animated};
}

void SkinNode(ModelNode& node, const std::unordered_map<int, int>& places,
              const std::vector<NodeMatrices>& matrices) {
    std::vector<ObjectVertex>& vertices = node.object->vertices;
    for (size_t i = 0; i < vertices.size(); i++) {
        Vec3 sum;
        float weights = 0;
        if (i < node.influences.size()) {
            for (const ModelInfluence& influence : node.influences[i]) {
                const auto bone = places.find(influence.nodeId);
                const Mat4 matrix = bone == places.end() ? Mat4() : matrices[bone->second].animated;
                sum += Transformed(influence.offset, matrix) * influence.weight;
                weights += influence.weight;
            }
        }
        vertices[i].calcPosition = weights > 0 ? sum * (1 / weights) : Position(vertices[i]);
        vertices[i].calcNormal = vertices[i].normal;
    }
    node.object->rayCache = nullptr;
}

// ---- Colours

Vec3 ScreenOfLight(const Vec3& light) {
    const auto shown = [](float part) {
        constexpr float half = 0.5f / 255; // rounds to the nearest byte
        return half +
               (part <= 0.0031308f ? part * 12.92f : 1.055f * std::pow(part, 1 / 2.4f) - 0.055f);
    };
    return {shown(light.x), shown(light.y), shown(light.z)};
}

float LightOfScreen(float shown) {
    return shown <= 0.04045f ? shown / 12.92f : std::pow((shown + 0.055f) / 1.055f, 2.4f);
}

std::array<uint8_t, 3> BytesOfColour(const Vec3& shown) {
    const auto byte = [](float part) {
        return static_cast<uint8_t>(TruncateToRange(part * 255, 0, 255));
    };
    return {byte(shown.x), byte(shown.y), byte(shown.z)};
}

} // namespace

ModelNode& ModelNodeAppend(ModelScene& scene, int id) {
    ModelNode& node = scene.nodes.emplace_back();
    node.id = id;
    return node;
}

ModelNode& ModelNodeFindOrAdd(ModelScene& scene, int id) {
    if (static_cast<size_t>(id) < scene.nodes.size() && scene.nodes[id].id == id) {
        return scene.nodes[id];
    }
    const auto found = std::find_if(scene.nodes.begin(), scene.nodes.end(),
                                    [id](const ModelNode& node) { return node.id == id; });
    return found != scene.nodes.end() ? *found : ModelNodeAppend(scene, id);
}

ModelMaterial& ModelSceneNewMaterial(ModelScene& scene) {
    return scene.materials.emplace_back();
}

ModelTexture& ModelSceneNewTexture(ModelScene& scene) {
    return scene.textures.emplace_back();
}

ModelNode& ModelSceneAddObject(ModelScene& scene, int id, std::string_view name, Object3D object,
                               const Mat4& matrix) {
    return GiveObject(ModelNodeFindOrAdd(scene, id), name, std::move(object), matrix);
}

ModelNode& ModelSceneAddObject(ModelScene& scene, std::string_view name, Object3D object,
                               const Mat4& matrix) {
    ModelNode& node = ModelNodeAppend(scene, static_cast<int>(scene.nodes.size()));
    return GiveObject(node, name, std::move(object), matrix);
}

ModelTexture& ModelSceneAddTexture(ModelScene& scene, int id, std::string_view path) {
    ModelSceneNewMaterial(scene) = {.id = id, .textureId = id};
    return ModelSceneNewTexture(scene) = {.id = id, .path = ModelName(path)};
}

ColourScale ScaleOfColours(std::string_view program) {
    // Before version 2.5 it called itself "Blender3D" or "Blender v:248".
    const bool isBlender = program.find("Blender ") != std::string_view::npos &&
                           program.find("Blender v:") == std::string_view::npos;
    return isBlender ? ColourScale::Light : ColourScale::Screen;
}

ModelTexture& ModelSceneAddColour(ModelScene& scene, int id, const Vec3& colour,
                                  ColourScale scale) {
    ModelTexture& texture =
        ModelSceneAddTexture(scene, id, "diffuse" + std::to_string(id) + ".png");
    if (CreateImage(texture.picture, colourPictureSize, colourPictureSize)) {
        const std::array<uint8_t, 3> bytes =
            BytesOfColour(scale == ColourScale::Light ? ScreenOfLight(colour) : colour);
        for (size_t i = 0; i < texture.picture.pixels.size(); i++) {
            texture.picture.pixels[i] = i % 4 < 3 ? bytes[i % 4] : 255;
        }
    }
    return texture;
}

void TintPicture(ImageBuffer& picture, const Vec3& tint) {
    ExpandGreyImage(picture);
    std::array<std::array<uint8_t, 3>, 256> tinted;
    for (size_t i = 0; i < tinted.size(); i++) {
        tinted[i] = BytesOfColour(ScreenOfLight(tint * LightOfScreen(static_cast<float>(i) / 255)));
    }
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        uint8_t& byte = picture.pixels[i];
        byte = i % 4 < 3 ? tinted[byte][i % 4] : byte;
    }
}

ModelNode* ModelSceneFindNode(ModelScene& scene, std::string_view name) {
    const auto found = std::find_if(scene.nodes.begin(), scene.nodes.end(),
                                    [name](const ModelNode& node) { return node.name == name; });
    return found == scene.nodes.end() ? nullptr : &*found;
}

const ModelMaterial* ModelSceneFindMaterial(const ModelScene& scene, int id) {
    return LastWithId(scene.materials, id);
}

const ModelTexture* ModelSceneFindTexture(const ModelScene& scene, int id) {
    return LastWithId(scene.textures, id);
}

ModelTexture* ModelSceneFindTexture(ModelScene& scene, int id) {
    return LastWithId(scene.textures, id);
}

std::vector<const ModelNode*> NodesWithObjects(const ModelScene& scene) {
    std::vector<const ModelNode*> nodes;
    for (const ModelNode& node : scene.nodes) {
        if (node.object && !node.isAlternative) {
            nodes.push_back(&node);
        }
    }
    return nodes;
}

const Object3D& ShownMesh(const ModelScene& scene, const ModelNode& node) {
    const int source = node.object->impostorIndex;
    return source < 0 ? *node.object : *scene.nodes[source].object;
}

void ModelSceneAddGroup(ModelScene& scene) {
    std::unordered_map<int, const ModelMaterial*> materials;
    for (const ModelMaterial& material : scene.materials) {
        materials[material.id] = &material;
    }
    std::unordered_map<int, const ModelTexture*> textures;
    for (const ModelTexture& texture : scene.textures) {
        textures[texture.id] = &texture;
    }
    for (ModelNode& node : scene.nodes) {
        if (!node.object) {
            continue;
        }
        std::vector<ObjectVertex>& vertices = node.object->vertices;
        std::vector<const ModelTexture*> textureOfVertex(vertices.size());
        for (ObjectFace& face : node.object->faces) {
            const ModelMaterial* material = materials[face.nt];
            if (material == nullptr) {
                continue;
            }
            const ModelTexture* texture = textures[material->textureId];
            face.ref = texture != nullptr && texture->hasAlpha ? 1 : 0;
            textureOfVertex[face.n0] = textureOfVertex[face.n1] = textureOfVertex[face.n2] =
                texture;
        }
        for (size_t i = 0; i < vertices.size(); i++) {
            const ModelTexture* texture = textureOfVertex[i];
            vertices[i].tag = texture == nullptr ? -1 : texture->id;
            if (texture != nullptr && texture->mapping != Mat4()) {
                // The mapping works on coordinates whose v runs up.
                const Mat4& m = texture->mapping;
                const float u = vertices[i].u, v = 1 - vertices[i].v;
                vertices[i].u = m[0] * u + m[4] * v;
                vertices[i].v = 1 - (m[1] * u + m[5] * v);
            }
        }
    }
    for (ModelTexture& texture : scene.textures) {
        texture.mapping = {};
    }
}

void ModelSceneEvaluate(ModelScene& scene, int frame) {
    const int count = static_cast<int>(scene.nodes.size());
    std::unordered_map<int, int> places;
    for (int i = 0; i < count; i++) {
        places.emplace(scene.nodes[i].id, i);
    }
    std::vector<int> parents(count, -1);
    for (int i = 0; i < count; i++) {
        const auto parent = places.find(scene.nodes[i].parentId);
        if (scene.nodes[i].parentId > 0 && parent != places.end()) {
            parents[i] = parent->second;
        }
    }

    std::vector<NodeMatrices> matrices(count);
    for (const int i : OrderParentsFirst(parents)) {
        matrices[i] =
            PlaceNode(scene.nodes[i], parents[i] < 0 ? nullptr : &matrices[parents[i]], frame);
    }

    for (int i = 0; i < count; i++) {
        ModelNode& node = scene.nodes[i];
        node.resultTransform = node.resultRotation = {};
        if (node.object && (node.flags & modelNodeSkinned) != 0) {
            SkinNode(node, places, matrices);
        } else {
            node.resultTransform = frame < 1 ? matrices[i].bind : matrices[i].animated;
            Mat4RotationPart(node.resultTransform, node.resultRotation);
        }
    }
}

Mat4 ModelNodePlacement(const ModelNode& node) {
    return StandingPlacement(*node.object) * node.resultTransform;
}
