#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

#include "engine/animation/bone_pose.h"
#include "engine/formats/gltf/gltf_accessor.h"
#include "engine/formats/gltf/gltf_files.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/model_text.h"
#include "engine/image/glass_pictures.h"
#include "engine/image/png.h"
#include "engine/mesh/transforms.h"

namespace {

using Json = nlohmann::json;

constexpr int pngFilter = 2;
// The format's numbers for what a view holds and how pictures are sampled.
constexpr int holdsVertices = 34962, holdsIndices = 34963;
constexpr int filterLinear = 9729, filterLinearBetweenLevels = 9987, wrapRepeat = 10497;

struct GltfWriting {
    const GltfExport& model;
    Json document;
    std::vector<uint8_t> buffer;
    std::vector<ModelFile> files;
    std::vector<int> joints;      // bones, each before its children; joint j is node j + 1
    std::vector<int> jointOfBone; // 0 for those that are not in the tree
    std::vector<int> parentOfBone;
    // Of nodes: other programs find joints by them. Bones come first, so that they keep theirs.
    std::map<std::string, int> takenNames;
    std::vector<int> targets;   // vertex keys that are morph targets; the first key is the mesh
    std::vector<int> meshNodes; // whose weights blend them
};

Vec3 ToFile(const Vec3& point) {
    return Transformed(point, SystemToFile(FileAxes::YUp));
}

Vec4 ToFile(const Quat& rotation) {
    const Vec3 axis = ToFile(Vec3{rotation.x, rotation.y, rotation.z});
    return {axis.x, axis.y, axis.z, rotation.w};
}

Json JsonOf(const Vec3& v) {
    return {v.x, v.y, v.z};
}

size_t Append(Json& list, Json element) {
    list.push_back(std::move(element));
    return list.size() - 1;
}

// With a view of its own. All elements are multiples of four bytes long, so no gaps are needed.
template <typename Element>
size_t AddAccessor(GltfWriting& writing, const std::vector<Element>& elements, const char* kind,
                   GltfComponent type = GltfComponent::Float, int target = 0) {
    const size_t size = elements.size() * sizeof(Element);
    Json view = {{"buffer", 0}, {"byteOffset", writing.buffer.size()}, {"byteLength", size}};
    if (target != 0) {
        view["target"] = target;
    }
    const auto* bytes = reinterpret_cast<const uint8_t*>(elements.data());
    writing.buffer.insert(writing.buffer.end(), bytes, bytes + size);
    return Append(writing.document["accessors"],
                  {{"bufferView", Append(writing.document["bufferViews"], view)},
                   {"componentType", static_cast<int>(type)},
                   {"count", elements.size()},
                   {"type", kind}});
}

// ---- Meshes

size_t AddPositions(GltfWriting& writing, const std::vector<Vec3>& positions) {
    Vec3 low = positions[0], high = low;
    for (const auto [x, y, z] : positions) {
        low = {std::min(low.x, x), std::min(low.y, y), std::min(low.z, z)};
        high = {std::max(high.x, x), std::max(high.y, y), std::max(high.z, z)};
    }
    const size_t accessor =
        AddAccessor(writing, positions, "VEC3", GltfComponent::Float, holdsVertices);
    writing.document["accessors"][accessor]["min"] = JsonOf(low);
    writing.document["accessors"][accessor]["max"] = JsonOf(high);
    return accessor;
}

// The format wants each joint once, and weights that add up to 1.
ObjectVertex BoundToJoints(const GltfWriting& writing, ObjectVertex vertex) {
    std::array<BoneWeight, 4> weights;
    for (size_t i = 0; i < weights.size(); i++) {
        const size_t bone = vertex.bones[i];
        weights[i].bone = bone < writing.jointOfBone.size() ? writing.jointOfBone[bone] : 0;
        std::find_if(weights.begin(), weights.end(), [&](const BoneWeight& earlier) {
            return earlier.bone == weights[i].bone;
        })->weight += vertex.weights[i];
    }
    BindVertex(vertex, weights, weights[0].bone);
    return vertex;
}

// The format wants a length of 1, also for what has no direction.
Vec3 NormalToFile(const Vec3& normal) {
    constexpr Vec3 up = {0, -1, 0};
    Vec3 unit = ToFile(normal == Vec3() ? up : normal);
    Vec3Normalize(unit);
    return unit;
}

Json WritePrimitive(GltfWriting& writing, std::vector<int> corners) {
    std::vector<int> used = corners;
    std::sort(used.begin(), used.end());
    used.erase(std::unique(used.begin(), used.end()), used.end());
    for (int& corner : corners) {
        corner =
            static_cast<int>(std::lower_bound(used.begin(), used.end(), corner) - used.begin());
    }
    std::vector<Vec3> positions, normals;
    std::vector<Vec2> maps;
    std::vector<std::array<uint16_t, 4>> joints;
    std::vector<std::array<float, 4>> weights;
    Json targets = Json::array();
    for (const int key : writing.targets) {
        std::vector<Vec3> offsets, turns;
        for (const int i : used) {
            const KeyVertex& moved = writing.model.object.keys[key].vertices[i];
            const ObjectVertex& vertex = writing.model.object.vertices[i];
            offsets.push_back(ToFile(moved.position - Position(vertex)));
            turns.push_back(NormalToFile(moved.normal) - NormalToFile(vertex.normal));
        }
        const size_t positionsOfKey = AddPositions(writing, offsets);
        targets.push_back(
            {{"POSITION", positionsOfKey},
             {"NORMAL", AddAccessor(writing, turns, "VEC3", GltfComponent::Float, holdsVertices)}});
    }
    for (const int i : used) {
        const ObjectVertex& vertex = writing.model.object.vertices[i];
        positions.push_back(ToFile(Position(vertex)));
        normals.push_back(NormalToFile(vertex.normal));
        maps.push_back({vertex.u, vertex.v});
        if (!writing.joints.empty()) {
            const ObjectVertex bound = BoundToJoints(writing, vertex);
            joints.push_back(bound.bones);
            weights.push_back(bound.weights);
        }
    }
    Json attributes;
    attributes["POSITION"] = AddPositions(writing, positions);
    // Without them, readers show each face flat.
    attributes["NORMAL"] =
        AddAccessor(writing, normals, "VEC3", GltfComponent::Float, holdsVertices);
    attributes["TEXCOORD_0"] =
        AddAccessor(writing, maps, "VEC2", GltfComponent::Float, holdsVertices);
    if (!joints.empty()) {
        attributes["JOINTS_0"] =
            AddAccessor(writing, joints, "VEC4", GltfComponent::UInt16, holdsVertices);
        attributes["WEIGHTS_0"] =
            AddAccessor(writing, weights, "VEC4", GltfComponent::Float, holdsVertices);
    }
    Json primitive = {
        {"attributes", attributes},
        {"indices", AddAccessor(writing, corners, "SCALAR", GltfComponent::UInt32, holdsIndices)}};
    if (!targets.empty()) {
        primitive["targets"] = std::move(targets);
    }
    return primitive;
}

std::vector<std::string> NamesOfTargets(const GltfWriting& writing) {
    std::vector<std::string> names;
    for (const int key : writing.targets) {
        const std::string& name = writing.model.object.keys[key].name;
        names.push_back(name.empty() ? "key" + std::to_string(key) : name);
    }
    return names;
}

// How viewers are to draw the picture's alpha; empty: it is opaque.
std::string AlphaModeOf(const ImageBuffer& picture) {
    if (picture.hasAlpha && !picture.grey && IsNowhereOpaque(picture.pixels)) {
        return "BLEND";
    }
    constexpr uint8_t clear = 32, opaque = 224;
    size_t holes = 0, glass = 0;
    for (size_t i = 3; i < picture.pixels.size() && picture.hasAlpha && !picture.grey; i += 4) {
        const uint8_t alpha = picture.pixels[i];
        holes += alpha < clear ? 1 : 0;
        glass += alpha >= clear && alpha < opaque ? 1 : 0;
    }
    constexpr size_t softRim = 8; // texels for each clear one: a brush painted the hole
    return holes + glass == 0 ? "" : softRim * holes > glass ? "MASK" : "BLEND";
}

// Returns its place among the textures.
size_t AddPicture(GltfWriting& writing, const std::string& uri, std::vector<uint8_t> png) {
    Json& document = writing.document;
    writing.files.push_back({uri, std::move(png)});
    document["samplers"][0] = {{"magFilter", filterLinear},
                               {"minFilter", filterLinearBetweenLevels},
                               {"wrapS", wrapRepeat},
                               {"wrapT", wrapRepeat}};
    const size_t image = Append(document["images"], {{"uri", uri}});
    return Append(document["textures"], {{"sampler", 0}, {"source", image}});
}

size_t WriteMaterial(GltfWriting& writing, int textureId) {
    Json& document = writing.document;
    Json surface = {{"metallicFactor", 0}};
    Json relief;
    std::string alphaMode;
    const std::span<const ModelTexture> textures = writing.model.textures;
    const auto texture =
        std::find_if(textures.begin(), textures.end(),
                     [textureId](const ModelTexture& t) { return t.id == textureId; });
    if (texture != textures.end() && !texture->picture.pixels.empty()) {
        const std::string end = std::to_string(document["materials"].size()) + ".png";
        alphaMode = AlphaModeOf(texture->picture);
        const auto encode = alphaMode.empty() ? EncodePngRgb : EncodePngRgba;
        surface["baseColorTexture"] = {{"index", AddPicture(writing, "textures/diffuse" + end,
                                                            encode(texture->picture, pngFilter))},
                                       {"texCoord", 0}};
        if (const ImageBuffer& normals = texture->relief.normalMap; !normals.pixels.empty()) {
            relief["index"] =
                AddPicture(writing, "textures/normals" + end, EncodePngRgb(normals, pngFilter));
        }
    }
    Json material = {{"doubleSided", false}, {"name", "None"}, {"pbrMetallicRoughness", surface}};
    if (!alphaMode.empty()) {
        material["alphaMode"] = alphaMode;
    }
    if (!relief.empty()) {
        material["normalTexture"] = relief;
    }
    return Append(document["materials"], material);
}

// A skinned mesh is placed by its joints alone, so its node stands outside the root.
void WriteMeshes(GltfWriting& writing) {
    std::map<int, std::vector<int>> groups;
    for (const ObjectFace& face : writing.model.object.faces) {
        const std::array<int, 3> corners = FileCorners(face);
        std::copy(corners.begin(), corners.end(), std::back_inserter(groups[face.nt]));
    }
    Json& document = writing.document;
    for (auto& [textureId, corners] : groups) {
        Json primitive = WritePrimitive(writing, std::move(corners));
        const size_t group = primitive["material"] = WriteMaterial(writing, textureId);
        const std::string name = "topo" + std::to_string(group);
        Json mesh = {{"name", name}, {"primitives", Json::array({primitive})}};
        if (!writing.targets.empty()) {
            mesh["weights"] = std::vector<float>(writing.targets.size());
            mesh["extras"]["targetNames"] = NamesOfTargets(writing);
        }
        Append(document["meshes"], std::move(mesh));
        const size_t node =
            Append(document["nodes"],
                   {{"name", MakeUniqueModelName(name, writing.takenNames)}, {"mesh", group}});
        writing.meshNodes.push_back(static_cast<int>(node));
        if (writing.joints.empty()) {
            document["nodes"][0]["children"].push_back(node);
        } else {
            document["nodes"][node]["skin"] = 0;
            document["scenes"][0]["nodes"].push_back(node);
        }
    }
}

// ---- The skeleton

void CollectSkeletonJoints(GltfWriting& writing, const Skeleton& skeleton) {
    writing.jointOfBone.resize(skeleton.bones.size());
    writing.parentOfBone.resize(skeleton.bones.size());
    WalkBones(skeleton, skeleton.root, [&](int bone, int parent) {
        writing.jointOfBone[bone] = static_cast<int>(writing.joints.size());
        writing.parentOfBone[bone] = parent;
        writing.joints.push_back(bone);
    });
}

Vec3 OffsetFromParent(const GltfWriting& writing, int bone) {
    const std::vector<Bone>& bones = writing.model.skeleton->bones;
    const int parent = writing.parentOfBone[bone];
    return bones[bone].pivot - (parent < 0 ? Vec3() : bones[parent].pivot);
}

void WriteSkin(GltfWriting& writing) {
    Json& nodes = writing.document["nodes"];
    Json joints;
    std::vector<Mat4> inverses;
    for (const int id : writing.joints) {
        const Bone& bone = writing.model.skeleton->bones[id];
        const bool named = !bone.name.empty() && bone.name != "node" + std::to_string(id);
        const std::string name = named ? bone.name : "bone" + std::to_string(joints.size());
        const size_t node =
            Append(nodes, {{"name", MakeUniqueModelName(name, writing.takenNames)},
                           {"translation", JsonOf(ToFile(OffsetFromParent(writing, id)))}});
        const int parent = writing.parentOfBone[id];
        nodes[parent < 0 ? 0 : writing.jointOfBone[parent] + 1]["children"].push_back(node);
        joints.push_back(node);
        inverses.push_back(ComposeMatrix(-ToFile(bone.pivot)));
    }
    const size_t accessor = AddAccessor(writing, inverses, "MAT4");
    writing.document["skins"][0] = {
        {"inverseBindMatrices", accessor}, {"joints", joints}, {"skeleton", 1}};
}

// ---- Animations

// Channels of one animation that share their times.
struct ChannelWriter {
    GltfWriting& writing;
    Json& animation;
    size_t input;

    void Add(int node, const char* path, size_t output) {
        const size_t sampler =
            Append(animation["samplers"],
                   {{"input", input}, {"interpolation", "LINEAR"}, {"output", output}});
        Append(animation["channels"],
               {{"sampler", sampler}, {"target", {{"node", node}, {"path", path}}}});
    }
};

// Programs that mix the four numbers then take the short way.
Quat SameTurnNear(const Quat& q, const Quat& before) {
    return QuatDot(q, before) < 0 ? Quat{-q.w, -q.x, -q.y, -q.z} : q;
}

void AddBoneChannels(ChannelWriter& channels, const ClipTrack& track) {
    GltfWriting& writing = channels.writing;
    for (const int bone : writing.joints) {
        std::vector<Vec3> translations, scales;
        std::vector<Vec4> rotations;
        Quat rotation;
        for (const ClipFrame& frame : track.frames) {
            const BonePose pose = PoseInFrame(*writing.model.skeleton, frame, bone);
            const Mat4 turn =
                BonePoseMatrix({.euler = pose.euler, .orientation = pose.orientation}, {});
            rotation = SameTurnNear(DecomposeMatrix(turn).rotation, rotation);
            translations.push_back(ToFile(OffsetFromParent(writing, bone) + pose.translation));
            rotations.push_back(ToFile(rotation));
            scales.push_back(pose.scale);
        }
        const int node = writing.jointOfBone[bone] + 1;
        channels.Add(node, "translation", AddAccessor(writing, translations, "VEC3"));
        channels.Add(node, "rotation", AddAccessor(writing, rotations, "VEC4"));
        channels.Add(node, "scale", AddAccessor(writing, scales, "VEC3"));
    }
}

void AddPlaceChannels(ChannelWriter& channels, const ClipTrack& track) {
    std::vector<Vec3> translations;
    std::vector<Vec4> rotations;
    Quat rotation;
    for (const ClipFrame& frame : track.frames) {
        const MatrixParts place = DecomposeMatrix(frame.placement);
        rotation = SameTurnNear(place.rotation, rotation);
        translations.push_back(ToFile(place.translation));
        rotations.push_back(ToFile(rotation));
    }
    channels.Add(0, "translation", AddAccessor(channels.writing, translations, "VEC3"));
    channels.Add(0, "rotation", AddAccessor(channels.writing, rotations, "VEC4"));
}

void AddMorphChannels(ChannelWriter& channels, const ClipTrack& track) {
    std::vector<float> weights;
    for (const ClipFrame& frame : track.frames) {
        for (const int key : channels.writing.targets) {
            weights.push_back(ShareOfVertexKey(frame, key));
        }
    }
    const size_t output = AddAccessor(channels.writing, weights, "SCALAR");
    for (const int node : channels.writing.meshNodes) {
        channels.Add(node, "weights", output);
    }
}

void WriteAnimation(GltfWriting& writing, const std::string& name, const ClipTrack& track) {
    std::vector<float> times;
    for (const ClipFrame& frame : track.frames) {
        times.push_back(frame.seconds);
    }
    const size_t input = AddAccessor(writing, times, "SCALAR");
    writing.document["accessors"][input]["min"][0] = times.front();
    writing.document["accessors"][input]["max"][0] = times.back();

    Json animation = {{"name", name}};
    ChannelWriter channels = {writing, animation, input};
    if (track.posed && !writing.joints.empty()) {
        AddBoneChannels(channels, track);
    }
    if (track.placed) {
        AddPlaceChannels(channels, track);
    }
    if (track.morphed) {
        AddMorphChannels(channels, track);
    }
    if (animation.contains("channels")) {
        Append(writing.document["animations"], std::move(animation));
    }
}

} // namespace

std::vector<ModelFile> ExportGltf(const GltfExport& model) {
    if (model.object.faces.empty()) {
        return {};
    }
    GltfWriting writing = {model};
    writing.files.push_back({"scene.gltf", {}});
    Json& document = writing.document;
    document["asset"] = {
        {"extras", {{"title", model.title}}}, {"generator", "Brackfen"}, {"version", "2.0"}};
    document["scene"] = 0;
    document["scenes"][0] = {{"name", "Scene"}, {"nodes", Json::array({0})}};
    const MatrixParts place = DecomposeMatrix(StandingPlacement(model.object));
    const auto [x, y, z, w] = ToFile(place.rotation);
    document["nodes"][0] = {{"translation", JsonOf(ToFile(place.translation))},
                            {"rotation", {x, y, z, w}}};

    if (model.skeleton != nullptr) {
        CollectSkeletonJoints(writing, *model.skeleton);
    }
    if (!writing.joints.empty()) {
        WriteSkin(writing);
    }
    document["nodes"][0]["name"] = MakeUniqueModelName("root", writing.takenNames);
    const auto morphs = [](const ModelClip& clip) {
        return clip.tracks.contains(0) && clip.tracks.at(0).morphed;
    };
    for (int key = 1; key < KeyCount(model.object) && std::ranges::any_of(model.clips, morphs);
         key++) {
        writing.targets.push_back(key);
    }
    WriteMeshes(writing);
    for (const ModelClip& clip : model.clips) {
        if (const auto track = clip.tracks.find(0); track != clip.tracks.end()) {
            WriteAnimation(writing, clip.name, track->second);
        }
    }

    document["buffers"][0] = {{"byteLength", writing.buffer.size()}, {"uri", "scene.bin"}};
    const std::string text = document.dump(1, '\t', false, Json::error_handler_t::replace) + "\n";
    writing.files.push_back({"scene.bin", std::move(writing.buffer)});
    writing.files[0].bytes.assign(text.begin(), text.end());
    for (ModelFile& file : writing.files) {
        file.name = model.title + "/" + file.name;
    }
    return std::move(writing.files);
}
