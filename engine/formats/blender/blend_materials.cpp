#include "engine/formats/blender/blend_materials.h"

#include <algorithm>
#include <array>
#include <set>

namespace {

BlendRecord ImageOrNone(const BlendRecord& record) {
    return record.Type() == "Image" ? record : BlendRecord();
}

// Up to version 2.79 a material has a row of textures, each for some of its properties.
BlendRecord ImageOfTextures(const BlendRecord& material) {
    constexpr size_t textureSlots = 18;
    constexpr int mapsToColour = 1, imageTexture = 8, isNormalMap = 2048;
    for (size_t i = 0; i < textureSlots; i++) {
        const BlendRecord slot = material.Follow("mtex", i), texture = slot.Follow("tex");
        if ((slot.Int("mapto") & mapsToColour) != 0 && texture.Int("type") == imageTexture &&
            (texture.Int("imaflag") & isNormalMap) == 0 && ImageOrNone(texture.Follow("ima"))) {
            return texture.Follow("ima");
        }
    }
    return {};
}

BlendRecord FindSocket(const BlendRecord& node, std::span<const std::string_view> names) {
    for (const BlendRecord& socket : node.List("inputs")) {
        if (std::ranges::find(names, socket.Text("name")) != names.end()) {
            return socket;
        }
    }
    return {};
}

// The colour inputs of the tree's shader nodes, and behind them those of groups that serve as one.
// Groups may lie in other files, so their inputs are known by their names first.
void AddColourSockets(const BlendRecord& tree, std::set<int>& seenTrees,
                      std::vector<BlendRecord>& sockets) {
    constexpr std::array<std::string_view, 2> names = {"Base Color", "Color"};
    constexpr std::array<std::string_view, 4> groupNames = {"BaseColor", "Base Color", "Color",
                                                            "Diffuse"};
    constexpr size_t mostTrees = 256; // groups may lie in groups
    if (!tree || seenTrees.size() >= mostTrees || !seenTrees.insert(tree.Block()).second) {
        return;
    }
    const std::vector<BlendRecord> nodes = tree.List("nodes");
    for (const BlendRecord& node : nodes) {
        const std::string_view kind = node.Text("idname");
        const bool isSurface =
            kind.starts_with("ShaderNodeBsdf") && kind != "ShaderNodeBsdfTransparent";
        if (isSurface || kind == "ShaderNodeEmission") {
            if (const BlendRecord socket = FindSocket(node, names)) {
                sockets.push_back(socket);
            }
        }
    }
    for (const BlendRecord& node : nodes) {
        if (node.Text("idname") != "ShaderNodeGroup") {
            continue;
        }
        if (const BlendRecord socket = FindSocket(node, groupNames)) {
            sockets.push_back(socket);
        } else {
            AddColourSockets(node.Follow("id"), seenTrees, sockets);
        }
    }
}

// The nearest image that flows into the socket, through any other nodes.
BlendRecord ImageBehind(const BlendRecord& socket) {
    constexpr size_t longestSearch = 256;
    std::vector<BlendRecord> sockets = {socket};
    const auto addInputs = [&](const BlendRecord& node) {
        const std::vector<BlendRecord> inputs = node.List("inputs");
        sockets.insert(sockets.end(), inputs.begin(), inputs.end());
    };
    for (size_t i = 0; i < std::min(sockets.size(), longestSearch); i++) {
        const BlendRecord node = sockets[i].Follow("link").Follow("fromnode");
        if (ImageOrNone(node.Follow("id"))) {
            return node.Follow("id");
        }
        addInputs(node);
        if (node.Text("idname") == "ShaderNodeGroup") {
            for (const BlendRecord& inner : node.Follow("id").List("nodes")) {
                if (inner.Text("idname") == "NodeGroupOutput") {
                    addInputs(inner);
                }
            }
        }
    }
    return {};
}

// Empty: the image lies in a file of its own.
std::span<const uint8_t> PackedBytes(const BlendRecord& image) {
    const std::vector<BlendRecord> list = image.List("packedfiles");
    const BlendRecord packed = (list.empty() ? image : list[0]).Follow("packedfile");
    const std::span<const uint8_t> bytes = packed.Follow("data").Bytes();
    return bytes.first(std::min<size_t>(bytes.size(), std::max(packed.Int("size"), 0)));
}

void AddImage(ModelScene& scene, int id, const BlendRecord& image) {
    std::string_view path = image.Text("name");
    path.remove_prefix(path.starts_with("//") ? 2 : 0); // beside the Blender file
    const std::string name = path.empty() ? BlendName(image) : std::string(path);
    const std::span<const uint8_t> bytes = PackedBytes(image);
    ModelSceneAddTexture(scene, id, name).embedded.assign(bytes.begin(), bytes.end());
}

} // namespace

BlendMaterials FindBlendMaterials(const BlendFile& file) {
    constexpr int firstWithLight = 250, isManaged = 1;
    bool isLight = file.version >= firstWithLight;
    for (const BlendRecord& scene : FindBlendRecords(file, "Scene")) {
        // Up to version 2.63 scenes have a switch for it, and then the name of a screen.
        const std::string_view screen = scene.Member("display_settings").Text("display_device");
        const bool isOn = screen.empty()
                              ? (scene.Member("r").Int("color_mgt_flag") & isManaged) != 0
                              : screen != "None";
        isLight = isLight && isOn;
    }
    return {.scale = isLight ? ColourScale::Light : ColourScale::Screen};
}

BlendRecord FindBlendMaterial(const BlendRecord& object, const BlendRecord& mesh, int number) {
    // Flags tell which materials are the object's own: bytes, and before version 2.5 bits.
    const std::span<const uint8_t> flags = object.Follow("matbits").Bytes();
    const size_t index = std::clamp(number, 0, std::max(mesh.Int("totcol") - 1, 0));
    const bool isOwn = index < flags.size() ? flags[index] != 0
                                            : index < 16 && (object.Int("colbits") >> index & 1);
    const BlendRecord material = (isOwn ? object : mesh).Follow("mat").FollowElement(index);
    return material.Type() == "Material" ? material : BlendRecord();
}

int BlendMaterialId(const BlendRecord& look, BlendMaterials& materials, ModelResult& result) {
    std::map<int, int>& ids = materials.ids;
    if (!look || ids.contains(look.Block())) {
        return look ? ids[look.Block()] : -1;
    }
    const int id = static_cast<int>(result.scene.materials.size());
    if (id == maximumModelMaterials) {
        AddRemark(result, tooManyMaterials);
        return -1;
    }
    if (ImageOrNone(look)) {
        AddImage(result.scene, id, look);
        return ids[look.Block()] = id;
    }
    std::set<int> seenTrees;
    std::vector<BlendRecord> sockets;
    if (look.Int("use_nodes") != 0) {
        AddColourSockets(look.Follow("nodetree"), seenTrees, sockets);
    }
    // Shaders are mixed: a picture on any of them says more than the colour of the first.
    BlendRecord image;
    for (size_t i = 0; i < sockets.size() && !image; i++) {
        image = ImageBehind(sockets[i]);
    }
    image = image ? image : ImageOfTextures(look);
    if (image) {
        const int imageId = BlendMaterialId(image, materials, result);
        return ids[look.Block()] = imageId;
    }
    const BlendRecord value = sockets.empty() ? BlendRecord() : sockets[0].Follow("default_value");
    ModelSceneAddColour(result.scene, id,
                        value.Type() == "bNodeSocketValueRGBA"
                            ? value.Vector("value")
                            : Vec3{look.Float("r"), look.Float("g"), look.Float("b")},
                        materials.scale);
    return ids[look.Block()] = id;
}
