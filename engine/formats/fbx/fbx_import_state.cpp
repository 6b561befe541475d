#include "engine/formats/fbx/fbx_import_state.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_text.h"
#include "platform/basics/convert.h"

namespace {

using namespace std::string_view_literals;

enum class Kind {
    None,
    Model,
    Mesh,
    Skin,
    Cluster,
    Material,
    Texture,
    Video,
    Stack,
    Layer,
    CurveNode,
    Curve,
    LevelGroup
};

constexpr std::string_view levelGroupType = "LodGroup"; // of a model or of what is joined to it

// An object of the file: the list that it went into, and its place there.
struct FbxObject {
    Kind kind = Kind::None;
    int index = -1;
};

// Joins up to three curves to a vector of a model.
struct FbxCurveNode {
    int model = -1, layer = -1;
    int firstChannel = 0;
    std::array<FbxChannel, 3> axes;
};

struct Reading {
    FbxImportState state;
    FbxTransform modelTemplate;
    // Connections name objects by their ids, before version 7 by their names.
    std::unordered_map<int64_t, FbxObject> byId;
    std::unordered_map<std::string_view, FbxObject> byName;
    std::vector<int> takeOfLayer;
    std::vector<FbxCurveNode> curveNodes;
    std::vector<int> children; // models that have a parent, in the order of the connections
    bool damaged = false;
};

FbxObject FindFbxObject(const Reading& reading, const FbxValue& reference) {
    const auto find = [](const auto& objects, const auto& key) {
        const auto found = objects.find(key);
        return found == objects.end() ? FbxObject() : found->second;
    };
    return reference.kind == FbxValueKind::Number ? find(reading.byId, reference.integer)
                                                  : find(reading.byName, reference.text);
}

template <typename Entry>
FbxObject Append(Kind kind, std::vector<Entry>& list, Entry entry) {
    list.push_back(std::move(entry));
    return {kind, static_cast<int>(list.size()) - 1};
}

// ---- Texts

std::string PlainText(std::string_view stored) {
    constexpr std::string_view quote = "&quot;";
    std::string text;
    while (!stored.empty()) {
        const bool isQuote = stored.starts_with(quote);
        text += isQuote ? '"' : stored[0];
        stored.remove_prefix(isQuote ? quote.size() : 1);
    }
    return ModelName(text);
}

// Text files put the class in front of a name; binary ones put it behind a zero.
std::string NameOfObject(std::string_view stored, std::string_view prefix) {
    return PlainText(stored.substr(stored.starts_with(prefix) ? prefix.size() : 0));
}

// The name relative to the model serves on other machines, too.
std::string PictureName(const FbxNode& node) {
    for (const std::string_view child : {"RelativeFilename", "FileName", "Filename"}) {
        if (const std::string_view name = FbxChildText(node, child); !name.empty()) {
            return PlainText(name);
        }
    }
    return {};
}

// ---- Properties

struct PropertyRow {
    std::string_view name;
    Vec3 vector; // a single number is its x
    ExactPoint exactVector = {};
    int64_t integer = 0;
    std::string_view text; // the last one before any number
};

// A row is a name, two or three texts that describe its type, and its value.
std::vector<PropertyRow> ReadProperties(const FbxNode& object) {
    const bool isOld = !HasFbxChild(object, "Properties70");
    std::vector<PropertyRow> rows;
    for (const FbxNode& row : FbxChild(object, isOld ? "Properties60" : "Properties70").children) {
        std::string_view values = row.values;
        const auto take = [&] { return TakeFbxValue(values, row.encoding); };
        const std::string_view name = take().text;
        FbxValue first = take();
        std::string_view text;
        while (first.kind == FbxValueKind::Text) {
            text = std::exchange(first, take()).text;
        }
        const ExactPoint numbers = {first.number, take().number, take().number};
        const Vec3 vector = {static_cast<float>(numbers[0]), static_cast<float>(numbers[1]),
                             static_cast<float>(numbers[2])};
        rows.push_back({name, vector, numbers, first.integer, text});
    }
    return rows;
}

void ReadTransform(const FbxNode& model, FbxTransform& transform) {
    constexpr std::pair<std::string_view, Vec3 FbxTransform::*> vectors[] = {
        {"Lcl Translation", &FbxTransform::lclTranslation},
        {"Lcl Rotation", &FbxTransform::lclRotation},
        {"Lcl Scaling", &FbxTransform::lclScaling},
        {"PreRotation", &FbxTransform::preRotation},
        {"PostRotation", &FbxTransform::postRotation},
        {"RotationOffset", &FbxTransform::rotationOffset},
        {"RotationPivot", &FbxTransform::rotationPivot},
        {"ScalingOffset", &FbxTransform::scalingOffset},
        {"ScalingPivot", &FbxTransform::scalingPivot},
        {"GeometricTranslation", &FbxTransform::geometricTranslation},
        {"GeometricRotation", &FbxTransform::geometricRotation},
        {"GeometricScaling", &FbxTransform::geometricScaling}};
    for (const PropertyRow& row : ReadProperties(model)) {
        for (const auto& [name, field] : vectors) {
            if (row.name == name) {
                transform.*field = row.vector;
            }
        }
        if (row.name == "Lcl Translation") {
            transform.exactTranslation = row.exactVector;
        } else if (row.name == "RotationOrder") {
            transform.rotationOrder = TruncateToInt(row.vector.x);
        } else if (row.name == "RotationActive") {
            transform.rotationActive = row.integer != 0;
        } else if (row.name == "RotationSpaceForLimitOnly") {
            transform.rotationSpaceForLimitOnly = row.integer != 0;
        } else if (row.name == "InheritType") {
            transform.inheritance = FbxInheritance{TruncateToRange(row.vector.x, 0, 2)};
        }
    }
}

// ---- Settings

// Files whose three axes aren't different ones keep the usual axes.
Mat4 ReadAxes(const std::vector<PropertyRow>& rows) {
    constexpr std::array names = {"CoordAxis"sv, "UpAxis"sv, "FrontAxis"sv};
    std::array<int, 3> axis = {0, 1, 2};
    std::array<float, 3> sign = {1, 1, 1};
    for (const PropertyRow& row : rows) {
        for (size_t i = 0; i < names.size(); i++) {
            if (row.name == names[i]) {
                axis[i] = TruncateToRange(row.vector.x, 0, 2);
            } else if (row.name.starts_with(names[i]) && row.name.ends_with("Sign")) {
                sign[i] = row.integer < 0 ? -1.0f : 1.0f;
            }
        }
    }
    Mat4 axes;
    if (axis[0] != axis[1] && axis[1] != axis[2] && axis[0] != axis[2]) {
        axes[0] = axes[5] = axes[10] = 0;
        for (int i = 0; i < 3; i++) {
            axes[axis[i] * 4 + i] = sign[i];
        }
    }
    return axes;
}

void ReadSettings(const FbxNode& document, FbxImportState& state) {
    // By "TimeMode"; the one that is 0 here is the file's own rate.
    constexpr std::array<double, 19> frameRates = {30, 120,   100,   60,    50,    48,   30,
                                                   30, 29.97, 29.97, 25,    24,    1000, 23.976,
                                                   0,  96,    72,    59.94, 119.88};
    const FbxNode& holder =
        HasFbxChild(document, "GlobalSettings") ? document : FbxChild(document, "Objects");
    const std::vector<PropertyRow> rows = ReadProperties(FbxChild(holder, "GlobalSettings"));
    state.axes = ReadAxes(rows);
    double rate = state.framesPerSecond, ownRate = state.framesPerSecond;
    for (const PropertyRow& row : rows) {
        if (row.name == "UnitScaleFactor" && row.vector.x > 0) {
            state.unitScale = row.exactVector[0];
        } else if (row.name == "TimeMode") {
            rate = frameRates[TruncateToRange(row.vector.x, 0, frameRates.size() - 1)];
        } else if (row.name == "CustomFrameRate" && row.vector.x > 0) {
            ownRate = row.vector.x;
        }
    }
    state.framesPerSecond = rate > 0 ? rate : ownRate;
}

// What a model has unless it says otherwise.
FbxTransform ReadModelTemplate(const FbxNode& document) {
    FbxTransform transform;
    for (const FbxNode& type : FbxChild(document, "Definitions").children) {
        if (FbxValueAt(type, 0).text == "Model") {
            ReadTransform(FbxChild(type, "PropertyTemplate"), transform);
        }
    }
    return transform;
}

// ---- Objects

FbxObject AddMesh(FbxImportState& state, const FbxNode& node) {
    if (std::ranges::count(node.children, "LayerElementUV", &FbxNode::name) > 1) {
        state.leftOut.insert("further sets of map coordinates");
    }
    // Many programs write white for all vertices.
    const auto colours =
        ReadFbxArray<float>(FbxChild(FbxChild(node, "LayerElementColor"), "Colors"));
    if (colours && std::ranges::count(*colours, 1.0f) < std::ssize(*colours)) {
        state.leftOut.insert("colours of vertices");
    }
    return Append(Kind::Mesh, state.meshes, {&node, {}});
}

FbxObject ReadModel(Reading& reading, const FbxNode& node, std::string_view name,
                    std::string_view type) {
    FbxModelSlot slot;
    slot.name = NameOfObject(name, "Model::");
    slot.isLimb = type == "LimbNode" || type == "Limb" || type == "Root";
    slot.isLevelGroup = type == levelGroupType;
    slot.transform = reading.modelTemplate;
    ReadTransform(node, slot.transform);
    if (HasFbxChild(node, "Vertices")) { // before version 7 a model holds its mesh
        slot.meshIndex = AddMesh(reading.state, node).index;
    }
    if (HasFbxChild(node, "Shape")) {
        reading.state.leftOut.insert("blend shapes");
    }
    if (type.starts_with("Nurb") || type == "TrimNurbsSurface" || type == "Patch" ||
        type == "Line") {
        reading.state.leftOut.insert("curves and curved surfaces");
    }
    return Append(Kind::Model, reading.state.slots, std::move(slot));
}

Mat4 ReadFbxMatrix(Reading& reading, const FbxNode& node) {
    Mat4 matrix;
    const auto numbers = ReadFbxArray<float>(node);
    if (numbers && numbers->size() >= std::size(matrix.m)) {
        std::copy_n(numbers->begin(), std::size(matrix.m), matrix.m);
    } else if (!node.name.empty()) {
        reading.damaged = true;
    }
    return matrix;
}

FbxObject ReadDeformer(Reading& reading, const FbxNode& node, std::string_view type) {
    if (type == "Skin") {
        const std::string_view blending = FbxChildText(node, "SkinningType");
        if (blending == "DualQuaternion" || blending == "Blend") {
            reading.state.leftOut.insert("dual quaternions, which keep the volume of bent skins,");
        }
        return Append(Kind::Skin, reading.state.skins, {});
    }
    if (type == "Cluster") {
        const Mat4 link = ReadFbxMatrix(reading, FbxChild(node, "TransformLink"));
        const Mat4 transform = HasFbxChild(node, "Transform")
                                   ? ReadFbxMatrix(reading, FbxChild(node, "Transform"))
                                   : InverseOrIdentity(link);
        FbxCluster cluster = {&node, -1, transform, link};
        if (const auto exact = ReadFbxArray<double>(FbxChild(node, "TransformLink"));
            exact && exact->size() >= std::size(link.m)) {
            std::copy_n(exact->begin() + 12, cluster.linkPlace.size(), cluster.linkPlace.begin());
        }
        return Append(Kind::Cluster, reading.state.clusters, std::move(cluster));
    }
    reading.state.leftOut.insert(type.starts_with("BlendShape") ? "blend shapes" : "vertex caches");
    return {};
}

FbxMaterialEntry ReadMaterial(const FbxNode& node) {
    FbxMaterialEntry material;
    for (const PropertyRow& row : ReadProperties(node)) {
        if (row.name == "DiffuseColor") {
            material.colour = row.vector;
        }
    }
    return material;
}

FbxTextureEntry ReadTexture(FbxImportState& state, const FbxNode& node) {
    FbxTextureEntry texture;
    texture.fileName = PictureName(node);
    for (const PropertyRow& row : ReadProperties(node)) {
        if (row.name == "Translation") {
            texture.translation = row.vector;
        } else if (row.name == "Scaling") {
            texture.scaling = row.vector;
        } else if (row.name == "UVSet") {
            texture.uvSet = row.text;
        } else if ((row.name == "Rotation" || row.name == "UVSwap") && row.vector != Vec3()) {
            state.leftOut.insert("turns of pictures");
        }
    }
    return texture;
}

FbxTake ReadStack(const FbxNode& node, std::string_view name) {
    FbxTake take = {.name = NameOfObject(name, "AnimStack::")};
    for (const PropertyRow& row : ReadProperties(node)) {
        if (row.name == "LocalStart") {
            take.start = FbxSeconds(row.integer);
        } else if (row.name == "LocalStop") {
            take.stop = FbxSeconds(row.integer);
        }
    }
    return take;
}

// Of "X" and "d|X" and the like; -1: it is none.
int AxisOfName(std::string_view name) {
    return name.empty() || name.back() < 'X' || name.back() > 'Z' ? -1 : name.back() - 'X';
}

FbxCurveNode ReadCurveNode(const FbxNode& node) {
    FbxCurveNode curveNode;
    for (const PropertyRow& row : ReadProperties(node)) {
        if (const int axis = AxisOfName(row.name); axis >= 0) {
            curveNode.axes[axis].defaultValue = row.vector.x;
        }
    }
    return curveNode;
}

FbxObject ReadCurve(Reading& reading, const FbxNode& node) {
    std::optional<FbxKeyList> keys = ReadFbxCurve(node);
    reading.damaged |= !keys;
    return Append(Kind::Curve, reading.state.curves, std::move(keys).value_or(FbxKeyList()));
}

FbxObject ReadObject(Reading& reading, const FbxNode& node, std::string_view name,
                     std::string_view type) {
    FbxImportState& state = reading.state;
    if (node.name == "Model") {
        return ReadModel(reading, node, name, type);
    }
    if (node.name == "Geometry" && type == "Mesh") {
        return AddMesh(state, node);
    }
    if (node.name == "Deformer") {
        return ReadDeformer(reading, node, type);
    }
    if (node.name == "Material") {
        return Append(Kind::Material, state.materials, ReadMaterial(node));
    }
    if (node.name == "Texture" || node.name == "LayeredTexture") {
        return Append(Kind::Texture, state.textures, ReadTexture(state, node));
    }
    if (node.name == "Video") {
        return Append(Kind::Video, state.videos, {PictureName(node), &FbxChild(node, "Content")});
    }
    if (node.name == "AnimationStack") {
        return Append(Kind::Stack, state.takes, ReadStack(node, name));
    }
    if (node.name == "AnimationLayer") {
        return Append(Kind::Layer, reading.takeOfLayer, -1);
    }
    if (node.name == "AnimationCurveNode") {
        return Append(Kind::CurveNode, reading.curveNodes, ReadCurveNode(node));
    }
    if (node.name == "NodeAttribute" && type == levelGroupType) {
        return {Kind::LevelGroup};
    }
    return node.name == "AnimationCurve" ? ReadCurve(reading, node) : FbxObject();
}

void ReadObjects(Reading& reading, const FbxNode& objects) {
    for (const FbxNode& node : objects.children) {
        const FbxValue first = FbxValueAt(node, 0);
        if (first.kind == FbxValueKind::Number) {
            const FbxObject object =
                ReadObject(reading, node, FbxValueAt(node, 1).text, FbxValueAt(node, 2).text);
            reading.byId.emplace(first.integer, object);
        } else {
            const FbxObject object =
                ReadObject(reading, node, first.text, FbxValueAt(node, 1).text);
            reading.byName.emplace(first.text, object);
        }
    }
    reading.byId.erase(0); // the scene's own id
}

// ---- Connections

// How well a texture on this property of a material serves as its colour; 0: not at all.
int TextureRank(std::string_view property) {
    if (property == "DiffuseColor") {
        return 4;
    }
    for (const std::string_view ending :
         {"baseColor", "baseColorMap", "base_color_map", "TEX_color_map"}) {
        if (property.ends_with(ending)) {
            return 3;
        }
    }
    if (property.empty() || property.find("diffuse") != std::string_view::npos ||
        property.find("Diffuse") != std::string_view::npos) {
        return 2;
    }
    return property == "TransparencyFactor" ? 1 : 0;
}

void ConnectToModel(Reading& reading, FbxObject child, int model, std::string_view property) {
    constexpr std::array vectors = {"Lcl Translation"sv, "Lcl Rotation"sv, "Lcl Scaling"sv};
    FbxImportState& state = reading.state;
    FbxModelSlot& slot = state.slots[model];
    if (child.kind == Kind::Model && property.empty()) {
        int& parent = state.slots[child.index].parent;
        if (parent >= 0 && parent != model) {
            state.leftOut.insert("further places of models with several parents");
        }
        if (parent < 0) {
            reading.children.push_back(child.index);
        }
        parent = model;
    } else if (child.kind == Kind::LevelGroup) {
        slot.isLevelGroup = true;
    } else if (child.kind == Kind::Mesh) {
        slot.meshIndex = child.index;
    } else if (child.kind == Kind::Material) {
        slot.materialList.push_back(child.index);
    } else if (child.kind == Kind::Texture) {
        slot.textureList.push_back(child.index);
    } else if (child.kind == Kind::Skin && slot.meshIndex >= 0) {
        state.meshes[slot.meshIndex].skins.push_back(child.index);
    } else if (child.kind == Kind::CurveNode) {
        if (const auto vector = std::ranges::find(vectors, property); vector != vectors.end()) {
            reading.curveNodes[child.index].model = model;
            reading.curveNodes[child.index].firstChannel =
                3 * static_cast<int>(vector - vectors.begin());
        }
    }
}

void Connect(Reading& reading, FbxObject child, FbxObject parent, std::string_view property) {
    FbxImportState& state = reading.state;
    const auto joins = [&](Kind childKind, Kind parentKind) {
        return child.kind == childKind && parent.kind == parentKind;
    };
    if (parent.kind == Kind::Model) {
        ConnectToModel(reading, child, parent.index, property);
    } else if (joins(Kind::Skin, Kind::Mesh)) {
        state.meshes[parent.index].skins.push_back(child.index);
    } else if (joins(Kind::Cluster, Kind::Skin)) {
        state.skins[parent.index].push_back(child.index);
    } else if (joins(Kind::Model, Kind::Cluster)) {
        state.clusters[parent.index].model = child.index;
    } else if (joins(Kind::Texture, Kind::Material)) {
        FbxMaterialEntry& material = state.materials[parent.index];
        if (TextureRank(property) > material.textureRank) {
            material.texture = child.index;
            material.textureRank = TextureRank(property);
        }
    } else if (joins(Kind::Texture, Kind::Texture) && state.textures[parent.index].firstLayer < 0) {
        state.textures[parent.index].firstLayer = child.index;
    } else if (joins(Kind::Texture, Kind::Texture)) {
        state.leftOut.insert("further layers of layered textures");
    } else if (joins(Kind::Video, Kind::Texture)) {
        state.textures[parent.index].video = child.index;
    } else if (joins(Kind::Layer, Kind::Stack)) {
        reading.takeOfLayer[child.index] = parent.index;
    } else if (joins(Kind::CurveNode, Kind::Layer)) {
        reading.curveNodes[child.index].layer = parent.index;
    } else if (joins(Kind::Curve, Kind::CurveNode) && AxisOfName(property) >= 0) {
        reading.curveNodes[parent.index].axes[AxisOfName(property)].curve = child.index;
    }
}

// A row is "OO" or "OP", the child, the parent, and with "OP" the parent's property.
void ReadConnections(Reading& reading, const FbxNode& connections) {
    for (const FbxNode& row : connections.children) {
        if (FbxValueAt(row, 0).text.starts_with('O')) {
            Connect(reading, FindFbxObject(reading, FbxValueAt(row, 1)),
                    FindFbxObject(reading, FbxValueAt(row, 2)), FbxValueAt(row, 3).text);
        }
    }
}

// A mesh keeps one set of map coordinates: that of its first picture.
void ChooseUvSets(FbxImportState& state) {
    for (const FbxModelSlot& slot : state.slots) {
        for (const int material : slot.materialList) {
            const int texture = state.materials[material].texture;
            if (slot.meshIndex >= 0 && texture >= 0 && state.meshes[slot.meshIndex].uvSet.empty()) {
                state.meshes[slot.meshIndex].uvSet = state.textures[texture].uvSet;
            }
        }
    }
}

// Bones put a mesh in one place only, so further models that show it get it without its skin.
// Before version 7 these have their own copy already, and only the name of the original's.
void UnskinInstances(FbxImportState& state) {
    std::map<int, int> plainCopies; // of the skinned meshes that a model shows; -1: not made yet
    std::set<std::string_view> skinnedNames, plainNames;
    bool found = false;
    for (FbxModelSlot& slot : state.slots) {
        if (slot.meshIndex < 0) {
            continue;
        }
        FbxMeshEntry mesh = state.meshes[slot.meshIndex];
        if (const auto name = FbxChildText(*mesh.node, "NodeAttributeName"); !name.empty()) {
            (mesh.skins.empty() ? plainNames : skinnedNames).insert(name);
            found = found || (plainNames.contains(name) && skinnedNames.contains(name));
        }
        if (!mesh.skins.empty() && !plainCopies.try_emplace(slot.meshIndex, -1).second) {
            int& copy = plainCopies[slot.meshIndex];
            mesh.skins.clear();
            slot.meshIndex = copy = copy >= 0 ? copy : Append(Kind::Mesh, state.meshes, mesh).index;
            found = true;
        }
    }
    if (found) {
        state.leftOut.insert("skins of further instances of a mesh");
    }
}

// Models that are their own ancestors lose a parent.
void OrderSlots(FbxImportState& state) {
    std::vector<int> parents;
    for (const FbxModelSlot& slot : state.slots) {
        parents.push_back(slot.parent);
    }
    state.parentsFirst = OrderParentsFirst(parents);
    for (size_t i = 0; i < parents.size(); i++) {
        state.slots[i].parent = parents[i];
    }
}

// It shows nothing and leaves its children where they are.
bool IsMereGroup(const FbxImportState& state, int slot) {
    const FbxModelSlot& model = state.slots[slot];
    const FbxTransform& t = model.transform;
    const Vec3 turnsAndMoves[] = {t.lclTranslation, t.lclRotation,    t.preRotation,
                                  t.postRotation,   t.rotationOffset, t.scalingOffset};
    return model.meshIndex < 0 && !model.isLimb && t.lclScaling == Vec3{1, 1, 1} &&
           std::ranges::count(turnsAndMoves, Vec3()) == std::ssize(turnsAndMoves) &&
           std::ranges::none_of(state.takes,
                                [&](const FbxTake& take) { return take.tracks.contains(slot); });
}

// Of each slot, the one whose place moves it through the world: the highest that is no mere group.
// -1: there is none.
std::vector<int> FindRoots(const FbxImportState& state) {
    std::vector<int> roots(state.slots.size(), -1);
    for (const int slot : state.parentsFirst) {
        const int parent = state.slots[slot].parent;
        if (parent >= 0 && roots[parent] >= 0) {
            roots[slot] = roots[parent];
        } else if (!IsMereGroup(state, slot)) {
            roots[slot] = slot;
        }
    }
    return roots;
}

// Nothing changes unless all that is shown stands together, far away.
void TakePlace(FbxImportState& state) {
    constexpr double largest = 500'000;
    const double scale = state.unitScale * centimetresToUnits;
    const std::vector<int> roots = FindRoots(state);
    std::set<int> shown; // the roots of meshes and bones
    for (size_t slot = 0; slot < roots.size(); slot++) {
        if (state.slots[slot].meshIndex >= 0 || state.slots[slot].isLimb) {
            shown.insert(roots[slot]);
        }
    }
    const auto placeOf = [&](int root) {
        ExactPoint point = state.slots[root].transform.exactTranslation;
        std::ranges::for_each(point, [&](double& number) { number *= scale; });
        return point;
    };
    const Vec3 place = shown.empty() ? Vec3() : FarPlaceOf(placeOf(*shown.begin()));
    const ExactPoint inFile = {place.x / scale, place.y / scale, place.z / scale};
    if (place == Vec3() || !std::ranges::all_of(shown, [&](int root) {
            const auto [x, y, z] = placeOf(root);
            return std::max({std::abs(x - place.x), std::abs(y - place.y), std::abs(z - place.z)}) <
                   largest;
        })) {
        return;
    }
    state.place = place;
    for (int slot = 0; slot < std::ssize(roots); slot++) {
        FbxTransform& transform = state.slots[slot].transform;
        const auto [x, y, z] = transform.exactTranslation;
        if (roots[slot] == slot) {
            transform.lclTranslation = {static_cast<float>(x - inFile[0]),
                                        static_cast<float>(y - inFile[1]),
                                        static_cast<float>(z - inFile[2])};
        }
    }
    std::set<int> moved; // curves
    for (FbxTake& take : state.takes) {
        for (auto& [slot, track] : take.tracks) {
            for (size_t axis = 0; axis < inFile.size() && roots[slot] == slot; axis++) {
                const auto takeFrom = [&](float& value) {
                    value = static_cast<float>(value - inFile[axis]);
                };
                FbxChannel& channel = track[axis];
                if (channel.defaultValue) {
                    takeFrom(*channel.defaultValue);
                }
                if (channel.curve >= 0 && moved.insert(channel.curve).second) {
                    for (FbxKey& key : state.curves[channel.curve]) {
                        takeFrom(key.value);
                    }
                }
            }
        }
    }
    for (FbxCluster& cluster : state.clusters) {
        for (size_t axis = 0; axis < inFile.size(); axis++) {
            cluster.transformLink[12 + axis] =
                static_cast<float>(cluster.linkPlace[axis] - inFile[axis]);
        }
    }
}

// The finest level of a group is its first child that shows a mesh, itself or below it.
void FindLowerLevels(FbxImportState& state, std::span<const int> children) {
    std::vector<FbxModelSlot>& slots = state.slots;
    std::vector<char> showsMesh(slots.size());
    for (auto slot = state.parentsFirst.rbegin(); slot != state.parentsFirst.rend(); ++slot) {
        showsMesh[*slot] |= slots[*slot].meshIndex >= 0;
        if (slots[*slot].parent >= 0) {
            showsMesh[slots[*slot].parent] |= showsMesh[*slot];
        }
    }
    std::set<int> withFinest;
    for (const int slot : children) {
        const int parent = slots[slot].parent;
        if (parent >= 0 && slots[parent].isLevelGroup && showsMesh[slot]) {
            slots[slot].isLowerLevel = !withFinest.insert(parent).second;
        }
    }
    for (const int slot : state.parentsFirst) {
        const int parent = slots[slot].parent;
        slots[slot].isLowerLevel |= parent >= 0 && slots[parent].isLowerLevel;
    }
}

// A file without models shows each of its meshes once.
void AddDefaultModels(FbxImportState& state) {
    for (int mesh = 0; mesh < std::ssize(state.meshes); mesh++) {
        FbxModelSlot& slot = state.slots.emplace_back();
        slot.name = "Object " + std::to_string(mesh);
        slot.meshIndex = mesh;
    }
}

// ---- Takes

// A curve node that belongs to no stack goes into the first take that lacks its channels.
void FillTakesFromCurveNodes(Reading& reading) {
    FbxImportState& state = reading.state;
    std::map<std::pair<int, int>, int> strayCounts;
    std::ranges::stable_sort(reading.curveNodes, {}, &FbxCurveNode::layer);
    for (const FbxCurveNode& node : reading.curveNodes) {
        if (node.model < 0) {
            continue;
        }
        int take = node.layer < 0 ? -1 : reading.takeOfLayer[node.layer];
        if (take < 0) {
            take = strayCounts[{node.model, node.firstChannel}]++;
            state.takes.resize(std::max<size_t>(state.takes.size(), take + 1));
        }
        FbxTrack& track = state.takes[take].tracks[node.model];
        for (int axis = 0; axis < 3; axis++) {
            FbxChannel& channel = track[node.firstChannel + axis];
            if (channel.curve < 0 && !channel.defaultValue) {
                channel = node.axes[axis];
            } else if (node.axes[axis].curve >= 0) {
                state.leftOut.insert("animation layers above the first");
            }
        }
    }
}

// The channel "Transform" holds "T", "R" and "S", and each of these "X", "Y" and "Z".
void ReadTransformChannels(FbxImportState& state, const FbxNode& transform, FbxTrack& track) {
    for (const FbxNode& group : transform.children) {
        const std::string_view name = FbxValueAt(group, 0).text;
        const size_t vector = name.size() == 1 ? "TRS"sv.find(name) : std::string_view::npos;
        for (const FbxNode& node : group.children) {
            const int axis = AxisOfName(FbxValueAt(node, 0).text);
            if (vector == std::string_view::npos || axis < 0) {
                continue;
            }
            FbxChannel& channel = track[3 * vector + axis];
            if (HasFbxChild(node, "Default")) {
                channel.defaultValue = FbxValueAt(FbxChild(node, "Default"), 0).number;
            }
            channel.curve =
                Append(Kind::Curve, state.curves, ReadFbxTakeKey(FbxChild(node, "Key"))).index;
        }
    }
}

// Before version 7 the takes hold the keys themselves.
void ReadOldTakes(Reading& reading, const FbxNode& takes) {
    for (const FbxNode& node : takes.children) {
        if (node.name != "Take") {
            continue;
        }
        FbxTake& take = reading.state.takes.emplace_back();
        take.name = FbxValueAt(node, 0).text;
        take.start = FbxSeconds(FbxValueAt(FbxChild(node, "LocalTime"), 0).integer);
        take.stop = FbxSeconds(FbxValueAt(FbxChild(node, "LocalTime"), 1).integer);
        for (const FbxNode& animated : node.children) {
            const FbxObject model = FindFbxObject(reading, FbxValueAt(animated, 0));
            for (const FbxNode& channel : animated.children) {
                if (model.kind == Kind::Model && FbxValueAt(channel, 0).text == "Transform") {
                    ReadTransformChannels(reading.state, channel, take.tracks[model.index]);
                }
            }
        }
    }
}

} // namespace

std::optional<FbxImportState> ReadFbxImportState(const FbxNode& document, bool isText) {
    Reading reading;
    reading.state.isText = isText;
    const std::string_view creator = FbxChildText(document, "Creator");
    reading.state.isOurs = creator == fbxCreator;
    reading.state.colourScale = ScaleOfColours(creator);
    ReadSettings(document, reading.state);
    reading.modelTemplate = ReadModelTemplate(document);
    ReadObjects(reading, FbxChild(document, "Objects"));
    ReadConnections(reading, FbxChild(document, "Connections"));
    FillTakesFromCurveNodes(reading);
    if (reading.state.takes.empty()) {
        ReadOldTakes(reading, FbxChild(document, "Takes"));
    }
    if (reading.state.slots.empty()) {
        AddDefaultModels(reading.state);
    }
    OrderSlots(reading.state);
    TakePlace(reading.state);
    FindLowerLevels(reading.state, reading.children);
    ChooseUvSets(reading.state);
    UnskinInstances(reading.state);
    if (reading.damaged) {
        return std::nullopt;
    }
    return std::move(reading.state);
}
