#include "engine/formats/gltf/gltf_document.h"

#include <algorithm>
#include <limits>
#include <nlohmann/json.hpp>

#include "engine/formats/model/base64.h"
#include "engine/formats/model/byte_reader.h"
#include "engine/formats/model/model_text.h"

namespace {

using Json = nlohmann::json;
using Bytes = std::span<const uint8_t>;

constexpr int largestInt = std::numeric_limits<int>::max();
constexpr std::string_view packingExtensions[] = {
    "KHR_draco_mesh_compression", "EXT_meshopt_compression", "KHR_meshopt_compression"};
constexpr std::pair<std::string_view, int> componentCounts[] = {
    {"SCALAR", 1}, {"VEC2", 2}, {"VEC3", 3}, {"VEC4", 4}, {"MAT2", 4}, {"MAT3", 9}, {"MAT4", 16}};
// Of an accessor whose elements are zeros that the file doesn't store.
constexpr int maximumUnstoredElements = 1 << 22;

struct BufferView {
    Bytes bytes;
    size_t stride = 0; // 0: no gaps
};

// After a fault it goes on with defaults; the first fault is the reason.
class DocumentReader {
public:
    DocumentReader(const Json& root, const ModelSource& source, ModelResult& result)
        : root(root), source(source), result(result) {}

    GltfDocument Read(Bytes binaryChunk) {
        ReadAsset();
        for (size_t i = 0; i < List(root, "buffers").size() && !result.Refused(); i++) {
            buffers.push_back(ReadBuffer(root["buffers"][i], binaryChunk));
        }
        ReadTable("bufferViews", views, &DocumentReader::ReadView);
        accessors.resize(List(root, "accessors").size());
        ReadTable("images", document.images, &DocumentReader::ReadImage);
        ReadTable("materials", document.materials, &DocumentReader::ReadMaterial);
        ReadTable("meshes", document.meshes, &DocumentReader::ReadMesh);
        ReadTable("skins", document.skins, &DocumentReader::ReadSkin);
        ReadTable("nodes", document.nodes, &DocumentReader::ReadNode);
        ReadTable("animations", document.animations, &DocumentReader::ReadAnimation);
        LinkNodes();
        return std::move(document);
    }

private:
    // ---- Values

    void Fail(std::string reason) {
        if (!result.Refused()) {
            result.reason = std::move(reason);
        }
    }

    void FailAt(std::string_view key) {
        Fail("The value of \"" + std::string(key) + "\" is of the wrong kind or out of range.");
    }

    // Null when it is missing.
    static const Json& Member(const Json& object, std::string_view key) {
        static const Json missing;
        const auto found = object.find(key);
        return found == object.end() ? missing : *found;
    }

    const Json::array_t& List(const Json& object, std::string_view key) {
        static const Json::array_t empty;
        const Json& list = Member(object, key);
        if (!list.is_null() && !list.is_array()) {
            FailAt(key);
        }
        return list.is_array() ? list.get_ref<const Json::array_t&>() : empty;
    }

    static std::string_view TextOf(const Json& value) {
        return value.is_string() ? std::string_view(value.get_ref<const std::string&>()) : "";
    }

    // From 0 to below the limit; -1 after a fault.
    int Below(const Json& value, size_t limit, std::string_view key) {
        const double number = value.is_number() ? value.get<double>() : -1;
        if (number < 0 || number >= static_cast<double>(limit)) {
            FailAt(key);
            return -1;
        }
        return static_cast<int>(number);
    }

    // A place in one of the document's lists; -1: none.
    int Place(const Json& object, std::string_view key, std::string_view list) {
        const Json& value = Member(object, key);
        return value.is_null() ? -1 : Below(value, List(root, list).size(), key);
    }

    int Number(const Json& object, std::string_view key, int valueIfNone = 0) {
        const Json& value = Member(object, key);
        return value.is_null() ? valueIfNone : std::max(Below(value, largestInt, key), 0);
    }

    template <size_t count, typename Number = float>
    std::array<Number, count> Floats(const Json& object, std::string_view key,
                                     std::array<Number, count> values) {
        const Json::array_t& list = List(object, key);
        for (size_t i = 0; i < count && !list.empty(); i++) {
            if (i >= list.size() || !list[i].is_number()) {
                FailAt(key);
                break;
            }
            values[i] = list[i].get<Number>();
        }
        return values;
    }

    Vec3 Vector(const Json& object, std::string_view key, float valueIfNone) {
        return std::bit_cast<Vec3>(Floats<3>(object, key, {valueIfNone, valueIfNone, valueIfNone}));
    }

    template <typename Entry>
    void ReadTable(std::string_view key, std::vector<Entry>& table,
                   Entry (DocumentReader::*read)(const Json&)) {
        for (const Json& element : List(root, key)) {
            table.push_back(result.Refused() ? Entry() : (this->*read)(element));
        }
    }

    // ---- Data

    void ReadAsset() {
        const Json& asset = Member(root, "asset");
        if (!TextOf(Member(asset, "version")).starts_with('2')) {
            Fail(
                "Only glTF 2.0 is read, and this file is not: export the model again as glTF 2.0.");
        }
        for (const Json& name : List(root, "extensionsRequired")) {
            if (std::count(std::begin(packingExtensions), std::end(packingExtensions),
                           TextOf(name)) > 0) {
                Fail("The meshes are packed with " + std::string(TextOf(name)) +
                     ": export the model again without compression.");
            }
        }
        const Json& title = Member(Member(asset, "extras"), "title");
        document.title = TextOf(title.is_null() ? Member(asset, "title") : title);
    }

    // Empty: the URI names a file.
    Bytes EmbeddedData(std::string_view uri) {
        if (!uri.starts_with("data:")) {
            return {};
        }
        std::optional<std::vector<uint8_t>> bytes = DecodeBase64(uri.substr(uri.find(',') + 1));
        if (!bytes) {
            FailAt("uri");
            return {};
        }
        return document.storage.emplace_back(std::move(*bytes));
    }

    Bytes ReadBuffer(const Json& buffer, Bytes binaryChunk) {
        const std::string_view uri = TextOf(Member(buffer, "uri"));
        if (uri.empty() || uri.starts_with("data:")) {
            return uri.empty() ? binaryChunk : EmbeddedData(uri);
        }
        std::optional<std::vector<uint8_t>> bytes = ReadSideFile(source, PathOfUri(uri));
        if (!bytes) {
            Fail("The file \"" + PathOfUri(uri) + "\" with the model's data was not found.");
            return {};
        }
        return document.storage.emplace_back(std::move(*bytes));
    }

    BufferView ReadView(const Json& view) {
        const int buffer = Place(view, "buffer", "buffers");
        ByteReader reader = {buffer < 0 ? Bytes() : buffers[buffer]};
        reader.Seek(Number(view, "byteOffset"));
        const Bytes bytes = reader.Take(Number(view, "byteLength"));
        if (reader.failed) {
            Fail(fileCutShort);
        }
        return {bytes, static_cast<size_t>(Number(view, "byteStride"))};
    }

    // Points the accessor, whose kind and count are set, to the bytes that the object names.
    GltfAccessor Located(GltfAccessor accessor, const Json& object) {
        const int view = Place(object, "bufferView", "bufferViews");
        const size_t size = accessor.components * GltfComponentSize(accessor.type);
        const size_t offset = Number(object, "byteOffset");
        if (view < 0 || size == 0 || accessor.count == 0) {
            FailAt("accessors");
            return {};
        }
        accessor.stride = views[view].stride == 0 ? size : views[view].stride;
        if (offset + (accessor.count - 1) * accessor.stride + size > views[view].bytes.size()) {
            Fail(fileCutShort);
            return {};
        }
        accessor.first = views[view].bytes.data() + offset;
        return accessor;
    }

    // A copy of the elements, in which those that the sparse part lists are replaced.
    GltfAccessor WithSparsePart(GltfAccessor accessor, const Json& sparse) {
        const size_t size = accessor.components * GltfComponentSize(accessor.type);
        if (size == 0 || !copies.Spend(accessor.count * size / sizeof(Vec3)) ||
            (accessor.first == nullptr && accessor.count > maximumUnstoredElements)) {
            FailAt("accessors");
            return {};
        }
        std::vector<uint8_t>& bytes = document.storage.emplace_back(accessor.count * size);
        for (int i = 0; accessor.first != nullptr && i < accessor.count; i++) {
            std::memcpy(&bytes[i * size], accessor.first + i * accessor.stride, size);
        }
        accessor.first = bytes.data();
        accessor.stride = size;
        if (sparse.is_null()) {
            return accessor;
        }
        const Json& indices = Member(sparse, "indices");
        GltfAccessor values = accessor;
        values.count = Number(sparse, "count");
        values = Located(values, Member(sparse, "values"));
        const auto type = static_cast<GltfComponent>(Number(indices, "componentType"));
        const GltfAccessor places =
            Located({.count = values.count, .components = 1, .type = type}, indices);
        for (int i = 0; i < places.count; i++) {
            if (places.Index(i) < static_cast<uint32_t>(accessor.count)) {
                std::memcpy(&bytes[places.Index(i) * size], values.first + i * values.stride, size);
            }
        }
        return accessor;
    }

    GltfAccessor ReadAccessor(const Json& object) {
        GltfAccessor accessor = {
            .count = Number(object, "count"),
            .type = static_cast<GltfComponent>(Number(object, "componentType")),
            .normalized = Member(object, "normalized") == true};
        for (const auto& [name, count] : componentCounts) {
            accessor.components += TextOf(Member(object, "type")) == name ? count : 0;
        }
        if (accessor.count == 0) {
            return {};
        }
        const bool stored = object.contains("bufferView");
        accessor = stored ? Located(accessor, object) : accessor;
        const Json& sparse = Member(object, "sparse");
        return stored && sparse.is_null() ? accessor : WithSparsePart(accessor, sparse);
    }

    // Only those that are used are read, and each once.
    GltfAccessor Accessor(const Json& object, std::string_view key) {
        const int place = Place(object, key, "accessors");
        if (place >= 0 && !accessors[place]) {
            accessors[place] = ReadAccessor(root["accessors"][place]);
        }
        return place < 0 ? GltfAccessor() : *accessors[place];
    }

    // ---- Materials

    GltfImage ReadImage(const Json& image) {
        const std::string_view uri = TextOf(Member(image, "uri"));
        const int view = Place(image, "bufferView", "bufferViews");
        const Bytes embedded = view < 0 ? EmbeddedData(uri) : views[view].bytes;
        if (view < 0 && !uri.starts_with("data:")) {
            return {PathOfUri(uri)};
        }
        const std::string_view name = TextOf(Member(image, "name"));
        return {name.empty() ? "image" + std::to_string(document.images.size()) : std::string(name),
                embedded};
    }

    void ReadTextureUse(const Json& use, GltfMaterial& material) {
        const int texture = Place(use, "index", "textures");
        if (texture < 0) {
            return;
        }
        material.image = Place(root["textures"][texture], "source", "images");
        if (material.image < 0) {
            AddRemark(result,
                      "Pictures in formats that only extensions of glTF know are not read.");
        }
        const Json& transform = Member(Member(use, "extensions"), "KHR_texture_transform");
        material.mapSet = Number(transform, "texCoord", Number(use, "texCoord"));
        const auto offset = Floats<2>(transform, "offset", {0, 0});
        const auto scale = Floats<2>(transform, "scale", {1, 1});
        const Json& angle = Member(transform, "rotation");
        material.mapTransform =
            ComposeMatrix({offset[0], offset[1], 0},
                          RotationAbout({0, 0, -1}, angle.is_number() ? angle.get<float>() : 0),
                          {scale[0], scale[1], 1});
    }

    GltfMaterial ReadMaterial(const Json& object) {
        const Json& metallic = Member(object, "pbrMetallicRoughness");
        const Json& glossy =
            Member(Member(object, "extensions"), "KHR_materials_pbrSpecularGlossiness");
        const Json& base = Member(metallic, "baseColorTexture");
        const Json& diffuse = Member(glossy, "diffuseTexture");
        const bool isGlossy =
            base.is_null() && (!diffuse.is_null() || !metallic.contains("baseColorFactor"));
        GltfMaterial material;
        material.colour =
            isGlossy ? Vector(glossy, "diffuseFactor", 1) : Vector(metallic, "baseColorFactor", 1);
        ReadTextureUse(isGlossy ? diffuse : base, material);
        return material;
    }

    // ---- Meshes, nodes and animations

    GltfPrimitive ReadPrimitive(const Json& object, GltfMode mode) {
        const Json& attributes = Member(object, "attributes");
        GltfPrimitive primitive = {.mode = mode,
                                   .positions = Accessor(attributes, "POSITION"),
                                   .normals = Accessor(attributes, "NORMAL"),
                                   .colours = Accessor(attributes, "COLOR_0"),
                                   .indices = Accessor(object, "indices"),
                                   .indexed = object.contains("indices"),
                                   .material = Place(object, "material", "materials")};
        const int mapSet =
            primitive.material < 0 ? 0 : document.materials[primitive.material].mapSet;
        primitive.maps = Accessor(attributes, "TEXCOORD_" + std::to_string(mapSet));
        for (int set = 0; attributes.contains("JOINTS_" + std::to_string(set)); set++) {
            GltfAccessor weights = Accessor(attributes, "WEIGHTS_" + std::to_string(set));
            weights.normalized = true;
            primitive.jointsAndWeights.push_back(
                {Accessor(attributes, "JOINTS_" + std::to_string(set)), weights});
        }
        primitive.colours.normalized = true;
        if (!List(object, "targets").empty()) {
            AddRemark(result, "Morph targets are not read.");
        }
        return primitive;
    }

    std::vector<GltfPrimitive> ReadMesh(const Json& mesh) {
        std::vector<GltfPrimitive> primitives;
        for (const Json& primitive : List(mesh, "primitives")) {
            const auto mode = static_cast<GltfMode>(
                Number(primitive, "mode", static_cast<int>(GltfMode::Triangles)));
            if (mode >= GltfMode::Triangles && mode <= GltfMode::Fan) {
                primitives.push_back(ReadPrimitive(primitive, mode));
            } else {
                AddRemark(result, linesLeftOut);
            }
        }
        return primitives;
    }

    std::vector<int> NodeList(const Json& object, std::string_view key) {
        std::vector<int> nodes;
        for (const Json& value : List(object, key)) {
            if (const int node = Below(value, List(root, "nodes").size(), key); node >= 0) {
                nodes.push_back(node);
            }
        }
        return nodes;
    }

    GltfSkin ReadSkin(const Json& skin) {
        return {NodeList(skin, "joints"), Accessor(skin, "inverseBindMatrices")};
    }

    GltfNode ReadNode(const Json& object) {
        GltfNode node = {.name = std::string(TextOf(Member(object, "name"))),
                         .mesh = Place(object, "mesh", "meshes"),
                         .skin = Place(object, "skin", "skins")};
        const auto [x, y, z, w] = Floats<4>(object, "rotation", {0, 0, 0, 1});
        MatrixParts& parts = node.transform;
        parts = {Vector(object, "translation", 0), {w, x, y, z}, Vector(object, "scale", 1)};
        QuatNormalize(parts.rotation);
        Mat4 local = ComposeMatrix(parts.translation, parts.rotation, parts.scale);
        ExactPoint place = Floats(object, "translation", ExactPoint());
        if (object.contains("matrix")) {
            using Numbers = std::array<float, 16>;
            local = std::bit_cast<Mat4>(Floats(object, "matrix", std::bit_cast<Numbers>(local)));
            parts = DecomposeMatrix(local);
            const auto exact = Floats(object, "matrix", std::array<double, 16>());
            place = {exact[12], exact[13], exact[14]};
        }
        node.local = MakeFarMatrix(local, place);
        if (Member(object, "extensions").contains("EXT_mesh_gpu_instancing")) {
            AddRemark(result,
                      "Of meshes that EXT_mesh_gpu_instancing repeats, only one copy is read.");
        }
        return node;
    }

    GltfAnimation ReadAnimation(const Json& animation) {
        const Json::array_t& samplers = List(animation, "samplers");
        GltfAnimation read = {std::string(TextOf(Member(animation, "name"))), {}};
        for (const Json& object : List(animation, "channels")) {
            const Json& target = Member(object, "target");
            const std::string_view path = TextOf(Member(target, "path"));
            const int node = Place(target, "node", "nodes");
            const int place = Below(Member(object, "sampler"), samplers.size(), "sampler");
            if (node < 0 || place < 0 ||
                (path != "translation" && path != "rotation" && path != "scale")) {
                continue;
            }
            const Json& sampler = samplers[place];
            const std::string_view interpolation = TextOf(Member(sampler, "interpolation"));
            GltfChannel channel = {node,
                                   path == "rotation" ? GltfPath::Rotation
                                   : path == "scale"  ? GltfPath::Scale
                                                      : GltfPath::Translation,
                                   interpolation == "CUBICSPLINE" ? GltfInterpolation::Cubic
                                   : interpolation == "STEP"      ? GltfInterpolation::Step
                                                                  : GltfInterpolation::Linear,
                                   Accessor(sampler, "input"), Accessor(sampler, "output")};
            channel.values.normalized =
                channel.values.normalized || channel.path == GltfPath::Rotation;
            const int valuesOfKey = channel.interpolation == GltfInterpolation::Cubic ? 3 : 1;
            channel.times.count = std::min(channel.times.count, channel.values.count / valuesOfKey);
            if (channel.times.count > 0) {
                read.channels.push_back(channel);
            }
        }
        return read;
    }

    // Finds the parents, and the nodes of the scene; without a scene all count.
    void LinkNodes() {
        std::vector<GltfNode>& nodes = document.nodes;
        std::vector<int> parents(nodes.size(), -1);
        for (size_t i = 0; i < nodes.size(); i++) {
            for (const int child : NodeList(root["nodes"][i], "children")) {
                parents[child] = static_cast<int>(i);
            }
        }
        const std::vector<int> given = parents;
        document.nodeOrder = OrderParentsFirst(parents);
        if (parents != given) {
            Fail("Nodes are their own children.");
        }
        const Json::array_t& scenes = List(root, "scenes");
        if (!scenes.empty()) {
            for (const int node :
                 NodeList(scenes[std::max(Place(root, "scene", "scenes"), 0)], "nodes")) {
                nodes[node].inScene = true;
            }
        }
        for (const int i : document.nodeOrder) {
            GltfNode& node = nodes[i];
            node.parent = parents[i];
            node.inScene =
                node.inScene || scenes.empty() || (node.parent >= 0 && nodes[node.parent].inScene);
            if (!node.inScene && node.mesh >= 0) {
                AddRemark(result, "Meshes that are not in the file's main scene are not read.");
            }
        }
    }

    const Json& root;
    const ModelSource& source;
    ModelResult& result;
    GltfDocument document;
    std::vector<Bytes> buffers;
    std::vector<BufferView> views;
    std::vector<std::optional<GltfAccessor>> accessors;
    ModelBudget copies;
};

} // namespace

GltfDocument ReadGltfDocument(const ModelSource& source, ModelResult& result) {
    // The container: "glTF" | u32 version | u32 length | chunks of u32 length, u32 kind and bytes
    Bytes text = source.bytes, binaryChunk;
    if (ByteReader container = {source.bytes}; container.ReadText(4) == "glTF") {
        const auto takeChunk = [&] {
            const uint32_t length = container.Read<uint32_t>();
            container.Read<uint32_t>();
            return container.Take(length);
        };
        container.Read<uint64_t>();
        text = takeChunk();
        binaryChunk = takeChunk();
    }
    const Json root = Json::parse(text.begin(), text.end(), nullptr, false);
    if (!root.is_object()) {
        result.reason = "The file holds no sound JSON: it is cut short, damaged or no glTF 2.0.";
        return {};
    }
    return DocumentReader(root, source, result).Read(binaryChunk);
}
