#include <algorithm>

#include "engine/formats/collada/collada_document.h"
#include "engine/formats/collada/collada_files.h"
#include "engine/formats/model/far_places.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/model/polygon_mesh.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr size_t maximumPlacedNodes = 1'000'000;

// A node at one of the places where the scene shows it.
struct PlacedNode {
    pugi::xml_node element;
    int parent = -1;
    FarMatrix world; // to the system's axes
};

struct SceneBuild {
    ColladaDocument document;
    std::vector<PlacedNode> nodes; // each behind its parent
    std::unordered_multimap<std::string_view, int> nodesByName;
    ModelBudget budget;

    // All skinned meshes as one.
    Object3D tree;
    std::optional<Vec3> treePlace; // of the first; all stand around it
    std::vector<int> jointNodes;
};

// Collects the ids, and takes the prefixes off the elements' names.
struct ElementIndexer : pugi::xml_tree_walker {
    explicit ElementIndexer(ColladaDocument& document) : document(document) {}

    bool for_each(pugi::xml_node& node) override {
        const std::string_view name = node.name();
        if (const size_t colon = name.find(':'); colon != std::string_view::npos) {
            node.set_name(std::string(name.substr(colon + 1)).c_str());
        }
        if (const pugi::xml_attribute id = node.attribute("id")) {
            document.elements.emplace(id.value(), node);
        }
        return true;
    }

    ColladaDocument& document;
};

std::string_view NameOf(pugi::xml_node element) {
    const std::string_view name = element.attribute("name").value();
    return name.empty() ? element.attribute("id").value() : name;
}

// ---- Nodes

Mat4 DocumentToSystem(pugi::xml_node asset) {
    const std::string_view up = TrimBlanks(asset.child_value("up_axis"));
    std::string metres = asset.child("unit").attribute("meter").value();
    std::replace(metres.begin(), metres.end(), ',', '.');
    const float unit = ParseFloat(metres);
    return FileToSystem(up == "Z_UP"   ? FileAxes::ZUp
                        : up == "X_UP" ? FileAxes::XUp
                                       : FileAxes::YUp,
                        unit > 0 ? unit : 1);
}

// What looks along its -z from the eye to the target.
Mat4 LookAt(const Vec3& eye, const Vec3& target, const Vec3& up) {
    Vec3 z = eye - target, x = Cross(up, z);
    Vec3Normalize(z);
    Vec3Normalize(x);
    const Vec3 y = Cross(z, x);
    return {{x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, eye.x, eye.y, eye.z, 1}};
}

FarMatrix LocalMatrix(pugi::xml_node node, ModelResult& result) {
    FarMatrix matrix;
    for (const pugi::xml_node step : node.children()) {
        const std::string_view kind = step.name();
        const std::vector<double> exact = NumbersOf(step);
        const std::vector<float> n(exact.begin(), exact.end());
        const auto vector = [&](size_t i) { return Vec3{n[i], n[i + 1], n[i + 2]}; };
        if (kind == "matrix" && n.size() >= 16) {
            matrix = MakeFarMatrix(MatrixOf(exact), {exact[3], exact[7], exact[11]}) * matrix;
        } else if (kind == "translate" && n.size() >= 3) {
            matrix = MakeFarMatrix({}, {exact[0], exact[1], exact[2]}) * matrix;
        } else if (kind == "scale" && n.size() >= 3) {
            matrix = FarMatrix{ComposeMatrix({}, {}, vector(0)), {}} * matrix;
        } else if (kind == "rotate" && n.size() >= 4) {
            const Quat turn = RotationAbout(vector(0), n[3] * degreesToRadians);
            matrix = FarMatrix{ComposeMatrix({}, turn), {}} * matrix;
        } else if (kind == "lookat" && n.size() >= 9) {
            matrix = FarMatrix{LookAt(vector(0), vector(3), vector(6)), {}} * matrix;
        } else if (kind == "skew") {
            AddRemark(result, "The skew of nodes is not read.");
        }
    }
    return matrix;
}

// False: nodes contain themselves, or each other too often.
[[nodiscard]] bool PlaceNodes(SceneBuild& build, pugi::xml_node scene, const Mat4& toSystem) {
    std::vector<PlacedNode> waiting = {{scene, -1, {toSystem, {}}}};
    while (!waiting.empty() && build.nodes.size() + waiting.size() < maximumPlacedNodes) {
        const int index = static_cast<int>(build.nodes.size());
        PlacedNode& node = build.nodes.emplace_back(waiting.back());
        waiting.pop_back();
        node.world = LocalMatrix(node.element, build.document.result) * node.world;
        for (pugi::xml_node child = node.element.last_child(); child;
             child = child.previous_sibling()) {
            const std::string_view kind = child.name();
            if (kind == "node") {
                waiting.push_back({child, index, node.world});
            } else if (kind == "instance_node") {
                waiting.push_back(
                    {FindElement(build.document, "node", child.attribute("url").value()), index,
                     node.world});
            }
        }
    }
    return waiting.empty();
}

// ---- Meshes

// A copy of the mesh with the instance's materials.
std::optional<Object3D> InstanceOf(SceneBuild& build, const ColladaMesh* mesh,
                                   pugi::xml_node instance, const Mat4& matrix) {
    ColladaDocument& document = build.document;
    if (mesh == nullptr || mesh->object.faces.empty()) {
        return std::nullopt;
    }
    if (!build.budget.Spend(mesh->object)) {
        document.result.reason = modelTooLarge;
        return std::nullopt;
    }
    const pugi::xml_node bindings = instance.child("bind_material").child("technique_common");
    std::vector<int16_t> ids;
    for (const std::string_view symbol : mesh->symbols) {
        const pugi::xml_node bound = bindings.find_child_by_attribute("instance_material", "symbol",
                                                                      std::string(symbol).c_str());
        const auto id = document.materialIds.find(
            FindElement(document, "material", bound ? bound.attribute("target").value() : symbol));
        ids.push_back(static_cast<int16_t>(id == document.materialIds.end() ? -1 : id->second));
    }
    Object3D object = TransformedModelObject(mesh->object, matrix);
    for (ObjectFace& face : object.faces) {
        face.nt = ids[face.nt];
    }
    return object;
}

void AddGeometry(SceneBuild& build, pugi::xml_node geometry, pugi::xml_node instance,
                 const FarMatrix& world) {
    const ColladaMesh* mesh = ReadColladaMesh(build.document, geometry, Mirrors(world.matrix));
    const auto [matrix, place] = mesh != nullptr ? FarMatrix{{}, mesh->place} * world : world;
    if (auto object = InstanceOf(build, mesh, instance, matrix)) {
        MoveModelObject(
            *ModelSceneAddObject(build.document.result.scene, NameOf(geometry), std::move(*object))
                 .object,
            place);
    }
}

// The geometry that the url names, itself or as the base of a morph.
pugi::xml_node GeometryOf(ColladaDocument& document, std::string_view url) {
    if (const pugi::xml_node morph = FindElement(document, "controller", url).child("morph")) {
        AddRemark(document.result, "Morph targets are not read.");
        url = morph.attribute("source").value();
    }
    return FindElement(document, "geometry", url);
}

// ---- Skins

struct SkinJoint {
    int bone = -1; // -1: the scene has no such node
    Mat4 matrix;   // from the mesh to its place in the scene
};

// Several skeletons may use the same names: one below the instance's own is preferred.
int FindJointNode(const SceneBuild& build, pugi::xml_node instance, std::string_view name) {
    const pugi::xml_node root =
        FindElement(build.document, "node", instance.child_value("skeleton"));
    int best = -1;
    for (auto [entry, last] = build.nodesByName.equal_range(name); entry != last; ++entry) {
        best = entry->second;
        for (int node = best; node >= 0; node = build.nodes[node].parent) {
            if (build.nodes[node].element == root) {
                return best;
            }
        }
    }
    return best;
}

int BoneOfNode(SceneBuild& build, int node) {
    std::vector<int>& nodes = build.jointNodes;
    const int bone = static_cast<int>(std::find(nodes.begin(), nodes.end(), node) - nodes.begin());
    if (node < 0 || bone >= maximumBones - 1) {
        AddRemark(build.document.result,
                  "A skin names joints that are not in the scene, or too many.");
        return -1;
    }
    if (bone == std::ssize(nodes)) {
        nodes.push_back(node);
    }
    return bone;
}

std::vector<SkinJoint> ReadJoints(SceneBuild& build, pugi::xml_node skin, pugi::xml_node instance,
                                  const Mat4& shape) {
    ColladaDocument& document = build.document;
    const pugi::xml_node inputs = skin.child("joints");
    const pugi::xml_node source =
        FindElement(document, "source", FindInput(inputs, "JOINT").attribute("source").value());
    std::string_view names =
        source.child_value(source.child("Name_array") ? "Name_array" : "IDREF_array");
    std::span<const double> inverses =
        SourceOfInput(document, FindInput(inputs, "INV_BIND_MATRIX")).values;
    std::vector<SkinJoint> joints;
    for (std::string_view name; !(name = TakeWord(names)).empty();) {
        const int node = FindJointNode(build, instance, name);
        joints.push_back({BoneOfNode(build, node),
                          shape * MatrixOf(inverses) *
                              MatrixFrom(build.nodes[std::max(node, 0)].world, *build.treePlace)});
        inverses = inverses.subspan(std::min<size_t>(16, inverses.size()));
    }
    return joints;
}

// For each position, its joints (not yet bones) and their weights.
std::vector<std::vector<BoneWeight>> ReadWeights(ColladaDocument& document, pugi::xml_node element,
                                                 const std::vector<SkinJoint>& joints) {
    const pugi::xml_node weightInput = FindInput(element, "WEIGHT");
    const std::vector<double>& weights = SourceOfInput(document, weightInput).values;
    const size_t weightOffset = weightInput.attribute("offset").as_uint(1) == 0 ? 0 : 1;
    const std::vector<int> pairs = IntsOf(element.child("v"));
    std::vector<std::vector<BoneWeight>> all;
    size_t next = 0;
    for (const int count : IntsOf(element.child("vcount"))) {
        all.emplace_back();
        for (int i = 0; i < count && next + 2 <= pairs.size(); i++, next += 2) {
            const size_t joint = pairs[next + 1 - weightOffset],
                         weight = pairs[next + weightOffset];
            if (joint < joints.size() && joints[joint].bone >= 0 && weight < weights.size()) {
                all.back().push_back(
                    {static_cast<int>(joint), static_cast<float>(weights[weight])});
            }
        }
    }
    return all;
}

void AddSkin(SceneBuild& build, pugi::xml_node skin, pugi::xml_node instance,
             const FarMatrix& farWorld) {
    ColladaDocument& document = build.document;
    build.treePlace = build.treePlace.value_or(farWorld.place);
    const Mat4 world = MatrixFrom(farWorld, *build.treePlace);
    Mat4 shape = MatrixOf(NumbersOf(skin.child("bind_shape_matrix")));
    const ColladaMesh* mesh = ReadColladaMesh(
        document, GeometryOf(document, skin.attribute("source").value()), Mirrors(shape * world));
    shape = ComposeMatrix(mesh != nullptr ? mesh->place : Vec3()) * shape;
    std::optional<Object3D> object = InstanceOf(build, mesh, instance, shape * world);
    if (!object) {
        return;
    }
    const std::vector<SkinJoint> joints = ReadJoints(build, skin, instance, shape);
    const auto allWeights = ReadWeights(document, skin.child("vertex_weights"), joints);
    for (int i = 0; i < VertexCount(*object); i++) {
        const size_t position = mesh->sources[i];
        auto weights =
            position < allWeights.size() ? allWeights[position] : std::vector<BoneWeight>();
        SkinBlend blend;
        for (BoneWeight& weight : weights) {
            const SkinJoint& joint = joints[weight.bone];
            AddJoint(blend, mesh->object.vertices[i], joint.matrix, weight.weight);
            weight.bone = joint.bone;
        }
        PlaceVertex(object->vertices[i], blend);
        BindVertex(object->vertices[i], weights, 0);
    }
    Object3D& tree = build.tree;
    const int first = VertexCount(tree);
    tree.vertices.insert(tree.vertices.end(), object->vertices.begin(), object->vertices.end());
    for (const ObjectFace& face : object->faces) {
        SetFaceIndices(tree.faces.emplace_back(face), first + face.n0, first + face.n1,
                       first + face.n2);
    }
}

// The joints around those that the skins name move no vertex themselves, but carry others.
void AddIdleJoints(SceneBuild& build) {
    constexpr size_t mostBones = 255;
    const auto isJoint = [&](int node) {
        return node >= 0 &&
               build.nodes[node].element.attribute("type").value() == std::string_view("JOINT");
    };
    std::vector<bool> inTree(build.nodes.size());
    for (int node : build.jointNodes) {
        for (; isJoint(node) && !inTree[node]; node = build.nodes[node].parent) {
            inTree[node] = true;
        }
    }
    for (int node = 0; node < std::ssize(build.nodes) && build.jointNodes.size() < mostBones;
         node++) {
        const int parent = build.nodes[node].parent;
        if (isJoint(node) && (inTree[node] || (parent >= 0 && inTree[parent]))) {
            inTree[node] = true;
            BoneOfNode(build, node);
        }
    }
}

void AddTree(SceneBuild& build) {
    AddIdleJoints(build);
    std::vector<int> bones(build.nodes.size(), -1);
    for (size_t bone = 0; bone < build.jointNodes.size(); bone++) {
        bones[build.jointNodes[bone]] = static_cast<int>(bone);
    }
    std::vector<ModelJoint> joints;
    for (const int index : build.jointNodes) {
        const PlacedNode& node = build.nodes[index];
        int above = node.parent;
        while (above >= 0 && bones[above] < 0) {
            above = build.nodes[above].parent;
        }
        joints.push_back({std::string(NameOf(node.element)), above < 0 ? -1 : bones[above],
                          TranslationOf(MatrixFrom(node.world, *build.treePlace))});
    }
    ComputeMissingNormals(build.tree);
    ModelNode& node =
        ModelSceneAddObject(build.document.result.scene, "TREE", std::move(build.tree));
    GiveModelSkeleton(node, BuildModelSkeleton(joints));
    MoveModelObject(*node.object, *build.treePlace);
    node.boundByFile = true;
}

void AddInstances(SceneBuild& build) {
    ColladaDocument& document = build.document;
    for (size_t i = 0; i < build.nodes.size(); i++) {
        for (const char* attribute : {"sid", "id", "name"}) {
            if (const pugi::xml_attribute name = build.nodes[i].element.attribute(attribute)) {
                build.nodesByName.emplace(name.value(), static_cast<int>(i));
            }
        }
    }
    for (const PlacedNode& node : build.nodes) {
        for (const pugi::xml_node instance : node.element.children()) {
            const std::string_view kind = instance.name(), url = instance.attribute("url").value();
            if (document.result.Refused() ||
                (kind != "instance_geometry" && kind != "instance_controller")) {
                continue;
            }
            if (const pugi::xml_node skin =
                    FindElement(document, "controller", url).child("skin")) {
                AddSkin(build, skin, instance, node.world);
            } else {
                AddGeometry(build, GeometryOf(document, url), instance, node.world);
            }
        }
    }
    if (!build.tree.faces.empty()) {
        AddTree(build);
    }
}

} // namespace

ModelResult ReadColladaFile(const ModelSource& source) {
    SceneBuild build;
    ColladaDocument& document = build.document;
    const pugi::xml_parse_result parsed =
        document.xml.load_buffer(source.bytes.data(), source.bytes.size());
    if (!parsed) {
        return RefuseModel("The XML is damaged at byte " + std::to_string(parsed.offset) + ": " +
                           parsed.description() + ".");
    }
    ElementIndexer indexer(document);
    document.xml.traverse(indexer);
    const pugi::xml_node root = document.xml.child("COLLADA");
    if (!root) {
        return RefuseModel("This is no COLLADA document.");
    }
    ReadColladaMaterials(document);
    if (root.child("library_animations").child("animation")) {
        AddRemark(document.result, animationLeftOut);
    }

    const Mat4 toSystem = DocumentToSystem(root.child("asset"));
    const pugi::xml_node chosen =
        FindElement(document, "visual_scene",
                    root.child("scene").child("instance_visual_scene").attribute("url").value());
    const pugi::xml_node scene =
        chosen ? chosen : root.child("library_visual_scenes").child("visual_scene");
    if (!PlaceNodes(build, scene, toSystem)) {
        return RefuseModel("The scene's nodes contain themselves, or are more than a million.");
    }
    AddInstances(build);
    if (document.result.scene.nodes.empty()) {
        for (const pugi::xml_node geometry :
             root.child("library_geometries").children("geometry")) {
            AddGeometry(build, geometry, {}, {toSystem, {}});
        }
    }
    return document.result.Refused() ? RefuseModel(document.result.reason)
                                     : std::move(document.result);
}
