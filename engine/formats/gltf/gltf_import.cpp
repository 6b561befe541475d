#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <map>

#include "engine/formats/gltf/gltf_files.h"
#include "engine/formats/gltf/gltf_rig.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/polygon_mesh.h"

namespace {

constexpr size_t jointsWithoutWarning = 128;
constexpr size_t mostTints = 128; // of one picture, which may be large: each makes a copy

struct GltfReading {
    ModelResult result;
    GltfDocument document;
    std::vector<FarMatrix> farWorlds;
    GltfWorlds worlds; // for the object at work
    // By image (-1: it has none) and colour; -1: there was no room for it.
    std::map<int, std::map<std::array<float, 3>, int>> texturesOfImage;
    ModelBudget budget;
};

// ---- Pictures

// Adds the material's picture or colour to the scene when it is first used. Equal ones share it.
int TextureOf(GltfReading& reading, int materialPlace) {
    ModelScene& scene = reading.result.scene;
    GltfMaterial material =
        materialPlace < 0 ? GltfMaterial() : reading.document.materials[materialPlace];
    const auto colour = [&] { return std::bit_cast<std::array<float, 3>>(material.colour); };
    std::map<std::array<float, 3>, int>& textures = reading.texturesOfImage[material.image];
    if (material.image >= 0 && material.colour != Vec3{1, 1, 1} && textures.size() >= mostTints &&
        !textures.contains(colour())) {
        AddRemark(reading.result,
                  "Only the first " + std::to_string(mostTints) + " tints of a picture are read.");
        material.colour = {1, 1, 1};
    }
    const auto [entry, isNew] = textures.try_emplace(colour(), -1);
    int& id = entry->second;
    if (!isNew) {
        return id;
    }
    if (scene.textures.size() == maximumModelMaterials) {
        AddRemark(reading.result, tooManyMaterials);
        return -1;
    }
    id = static_cast<int>(scene.textures.size());
    if (material.image >= 0) {
        const GltfImage& image = reading.document.images[material.image];
        ModelTexture& texture = ModelSceneAddTexture(scene, id, image.path);
        texture.embedded = {image.embedded.begin(), image.embedded.end()};
        texture.tint = material.colour;
    } else {
        ModelSceneAddColour(scene, id, material.colour, ColourScale::Light);
    }
    return id;
}

// ---- Meshes

// How the mesh of one node gets into an object.
struct Placing {
    Mat4 matrix;                   // of the vertices that no joint moves
    int bone = -1;                 // which they follow; -1: the object has no skeleton
    const GltfRig* skin = nullptr; // whose joints the vertices name
};

int TriangleCount(const GltfPrimitive& primitive) {
    const int corners = primitive.indexed ? primitive.indices.count : primitive.positions.count;
    return primitive.mode == GltfMode::Triangles ? corners / 3 : std::max(corners - 2, 0);
}

std::array<uint32_t, 3> TriangleAt(const GltfPrimitive& primitive, int i) {
    const auto corner = [&](int place) {
        return primitive.indexed ? primitive.indices.Index(place) : static_cast<uint32_t>(place);
    };
    if (primitive.mode == GltfMode::Triangles) {
        return {corner(3 * i), corner(3 * i + 1), corner(3 * i + 2)};
    }
    if (primitive.mode == GltfMode::Strip) {
        return {corner(i), corner(i + 1 + i % 2), corner(i + 2 - i % 2)};
    }
    return {corner(0), corner(i + 1), corner(i + 2)};
}

// Its place and its normal as the file has them; (0, 0, 0): no normal.
ObjectVertex StoredVertex(const GltfPrimitive& primitive, int element) {
    ObjectVertex vertex;
    SetPosition(vertex, primitive.positions.Vector(element));
    if (element < primitive.normals.count) {
        vertex.normal = primitive.normals.Vector(element);
    }
    return vertex;
}

// Gives the vertex its bones, and its place in the shape at rest.
void SkinVertex(ObjectVertex& vertex, const GltfPrimitive& primitive, int element,
                const Placing& placing, std::vector<BoneWeight>& scratch) {
    scratch.clear();
    const ObjectVertex bound = StoredVertex(primitive, element);
    SkinBlend blend;
    for (const auto& [joints, weights] : primitive.jointsAndWeights) {
        for (int i = 0; placing.skin && i < 4 && element < std::min(joints.count, weights.count);
             i++) {
            const uint32_t joint = joints.Index(element, i);
            const float weight = weights.Float(element, i);
            if (weight > 0 && joint < placing.skin->joints.size()) {
                scratch.push_back({static_cast<int>(joint), weight});
                AddJoint(blend, bound, placing.skin->meshToRest[joint], weight);
            }
        }
    }
    PlaceVertex(vertex, blend);
    BindVertex(vertex, scratch, placing.bone);
}

// Adds those whose number is not -1, and numbers them.
void AddVertices(Object3D& object, const GltfPrimitive& primitive, const Mat4& mapTransform,
                 const Placing& placing, std::vector<int>& numbers) {
    std::vector<BoneWeight> scratch;
    for (int i = 0; i < primitive.positions.count; i++) {
        if (numbers[i] < 0) {
            continue;
        }
        numbers[i] = VertexCount(object);
        ObjectVertex& vertex = object.vertices.emplace_back(StoredVertex(primitive, i));
        SetPosition(vertex, Transformed(Position(vertex), placing.matrix));
        vertex.normal = TransformedNormal(vertex.normal, placing.matrix);
        if (i < primitive.maps.count) {
            const Vec3 map = Transformed(primitive.maps.Vector(i), mapTransform);
            vertex.u = map.x;
            vertex.v = map.y;
        }
        if (placing.bone >= 0) {
            SkinVertex(vertex, primitive, i, placing, scratch);
        } else if (i < primitive.colours.count) {
            const Vec3 colour = primitive.colours.Vector(i);
            SetVertexColour(vertex, {colour.x, colour.y, colour.z, 1});
        } else {
            vertex.weights = {1, 0, 0, 0};
        }
    }
}

// Primitives may share one array of vertices: each gets only those that it uses.
void AddPrimitive(GltfReading& reading, Object3D& object, const GltfPrimitive& primitive,
                  const Placing& placing) {
    const auto texture = static_cast<int16_t>(TextureOf(reading, primitive.material));
    if (placing.bone >= 0 && primitive.colours.count > 0) { // weights take their place
        AddRemark(reading.result, vertexColoursLeftOut);
    }
    const bool mirrored = Mirrors(placing.matrix);
    const size_t firstFace = object.faces.size();
    std::vector<int> numbers(primitive.positions.count, -1);
    for (int i = 0, count = TriangleCount(primitive); i < count; i++) {
        const auto [a, b, c] = TriangleAt(primitive, i);
        if (std::max({a, b, c}) >= numbers.size()) {
            continue;
        }
        numbers[a] = numbers[b] = numbers[c] = 0;
        ObjectFace& face = object.faces.emplace_back();
        face.n0 = static_cast<int>(a);
        face.n1 = static_cast<int>(mirrored ? b : c);
        face.n2 = static_cast<int>(mirrored ? c : b);
        face.nt = texture;
    }
    if (std::ssize(object.faces) - static_cast<int>(firstFace) < TriangleCount(primitive)) {
        AddRemark(reading.result,
                  "Faces that name vertices which the file doesn't have are left out.");
    }
    AddVertices(object, primitive,
                primitive.material < 0
                    ? Mat4()
                    : reading.document.materials[primitive.material].mapTransform,
                placing, numbers);
    for (ObjectFace& face : std::span(object.faces).subspan(firstFace)) {
        face.n0 = numbers[face.n0];
        face.n1 = numbers[face.n1];
        face.n2 = numbers[face.n2];
    }
}

Placing PlacingOf(const GltfReading& reading, int node, const GltfRig* rig) {
    if (rig == nullptr) {
        return {reading.worlds.matrices[node]};
    }
    if (reading.document.nodes[node].skin >= 0 && !rig->meshToRest.empty()) {
        return {rig->meshToRest[0], 0, rig};
    }
    const int bone = rig->boneOfNode[node];
    if (bone < 0) {
        return {reading.worlds.matrices[node], static_cast<int>(rig->joints.size())};
    }
    const std::vector<Mat4>& worlds = reading.worlds.matrices;
    return {worlds[node] * InverseOrIdentity(worlds[rig->joints[bone]]) * rig->jointToRest[bone],
            bone};
}

// The meshes of these nodes as one object. `firstVertices` is the count of the first primitive.
Object3D GltfBuildObject(GltfReading& reading, const std::vector<int>& nodes, const GltfRig* rig,
                         int& firstVertices) {
    const GltfDocument& document = reading.document;
    Object3D object;
    int64_t faces = 0, vertices = 0;
    for (const int node : nodes) {
        for (const GltfPrimitive& primitive : document.meshes[document.nodes[node].mesh]) {
            const int64_t triangles = TriangleCount(primitive);
            const int64_t used = std::min<int64_t>(primitive.positions.count, 3 * triangles);
            if (!reading.budget.Spend(1 + std::max(used, triangles))) {
                reading.result.reason = modelTooLarge;
                return object;
            }
            faces += triangles;
            vertices += used;
        }
    }
    object.faces.reserve(faces);
    object.vertices.reserve(vertices);
    for (const int node : nodes) {
        for (const GltfPrimitive& primitive : document.meshes[document.nodes[node].mesh]) {
            AddPrimitive(reading, object, primitive, PlacingOf(reading, node, rig));
            firstVertices = firstVertices > 0 ? firstVertices : VertexCount(object);
        }
    }
    if (FaceCount(object) <= mostFlatFaces) { // the format's faces are flat without normals
        HardenEdgesWithoutNormals(object);
    }
    ComputeMissingNormals(object);
    return object;
}

// ---- Objects

void AddRigged(GltfReading& reading, const std::vector<int>& nodes, const GltfRig& rig,
               std::string_view kind, size_t number) {
    int firstVertices = 0;
    Object3D object = GltfBuildObject(reading, nodes, &rig, firstVertices);
    if (object.faces.empty()) {
        return;
    }
    std::optional<Skeleton> skeleton =
        GltfBuildSkeleton(reading.document, rig, object, reading.budget, reading.result);
    if (!skeleton) {
        return;
    }
    if (rig.joints.size() == maximumGltfJoints) {
        AddRemark(reading.result, "Only the first " + std::to_string(maximumGltfJoints) +
                                      " joints of a skeleton are read.");
    }
    const std::string name =
        std::string(kind) + "(" + reading.document.title + "_" + std::to_string(number) + ")";
    ModelNode& node = ModelSceneAddObject(reading.result.scene, name, std::move(object));
    GiveModelSkeleton(node, std::move(*skeleton));
    MoveModelObject(*node.object, rig.place);
    node.boundByFile = true;
}

// Its origin is the middle of its first primitive.
void AddFixed(GltfReading& reading, const std::vector<int>& nodes, int number) {
    int firstVertices = 0;
    Object3D object = GltfBuildObject(reading, nodes, nullptr, firstVertices);
    if (object.faces.empty()) {
        return;
    }
    double x = 0, y = 0, z = 0;
    for (const ObjectVertex& vertex : std::span(object.vertices).first(firstVertices)) {
        x += vertex.x;
        y += vertex.y;
        z += vertex.z;
    }
    Vec3 middle = Vec3{static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)} *
                  (1 / static_cast<float>(firstVertices));
    const Vec3 place = middle + reading.worlds.place;
    middle = place - reading.worlds.place; // floats may be coarse there
    for (ObjectVertex& vertex : object.vertices) {
        SetPosition(vertex, Position(vertex) - middle);
    }
    ModelScene& scene = reading.result.scene;
    const int id = std::max(gltfFixedNodeId + number, static_cast<int>(scene.nodes.size()));
    MoveModelObject(*ModelSceneAddObject(scene, id, "FIXED", std::move(object)).object, place);
}

// Takes the nodes that fit out of the list.
template <typename Fits>
std::vector<int> TakeNodes(std::vector<int>& nodes, Fits fits) {
    const auto end = std::stable_partition(nodes.begin(), nodes.end(), fits);
    const std::vector<int> taken(nodes.begin(), end);
    nodes.erase(nodes.begin(), end);
    return taken;
}

void SetPlace(GltfReading& reading, const Vec3& place) {
    if (place == reading.worlds.place && !reading.worlds.matrices.empty()) {
        return;
    }
    reading.worlds = {place};
    for (const FarMatrix& world : reading.farWorlds) {
        reading.worlds.matrices.push_back(MatrixFrom(world, place));
    }
}

// One object for all, unless it is so large that floats can't hold it.
void AddAllFixed(GltfReading& reading, std::vector<int> nodes) {
    constexpr float largest = 500'000;
    for (int number = 0; !nodes.empty(); number++) {
        const Vec3 place = reading.farWorlds[nodes.front()].place;
        const auto isNear = [&](int node) {
            const Vec3 way = reading.farWorlds[node].place - place;
            return std::max({std::abs(way.x), std::abs(way.y), std::abs(way.z)}) < largest;
        };
        SetPlace(reading, place);
        AddFixed(reading, TakeNodes(nodes, isNear), number);
    }
}

void AddObjects(GltfReading& reading) {
    const GltfDocument& document = reading.document;
    std::vector<int> nodes; // whose meshes are in no object yet
    for (int i = 0; i < std::ssize(document.nodes); i++) {
        if (document.nodes[i].inScene && document.nodes[i].mesh >= 0) {
            nodes.push_back(i);
        }
    }
    for (int skin = 0; skin < std::ssize(document.skins); skin++) {
        const auto wearsSkin = [&](int node) { return document.nodes[node].skin == skin; };
        const size_t jointCount = document.skins[skin].joints.size();
        if (jointCount == 0 || std::none_of(nodes.begin(), nodes.end(), wearsSkin)) {
            continue;
        }
        if (jointCount > jointsWithoutWarning) {
            AddRemark(reading.result, "Skins of this file contains skin with more than 128 nodes.");
        }
        SetPlace(reading, reading.farWorlds[document.skins[skin].joints[0]].place);
        const GltfRig rig = GltfRigOfSkin(document, document.skins[skin], reading.worlds);
        const auto belongs = [&](int node) {
            return wearsSkin(node) || (document.nodes[node].skin < 0 && rig.boneOfNode[node] >= 0);
        };
        AddRigged(reading, TakeNodes(nodes, belongs), rig, "SKIN", skin);
    }
    const std::vector<bool> moved = GltfMovedNodes(document);
    if (std::any_of(nodes.begin(), nodes.end(), [&](int node) { return moved[node]; })) {
        SetPlace(reading, reading.farWorlds[nodes[0]].place);
        AddRigged(reading, nodes, GltfRigOfNodes(document, reading.worlds), "SCENE",
                  document.skins.size());
    } else {
        AddAllFixed(reading, std::move(nodes));
    }
}

} // namespace

ModelResult ImportGltfScene(const ModelSource& source) {
    GltfReading reading;
    reading.document = ReadGltfDocument(source, reading.result);
    if (!reading.result.Refused()) {
        reading.farWorlds = GltfWorldMatrices(reading.document);
        AddObjects(reading);
    }
    return reading.result.Refused() ? RefuseModel(reading.result.reason)
                                    : std::move(reading.result);
}
