#include "engine/formats/rigs/xml3d_meshes.h"

#include <algorithm>
#include <tuple>

#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/polygon_mesh.h"
#include "engine/formats/rigs/vertex_bones.h"
#include "engine/formats/rigs/xml3d_skeletons.h"
#include "engine/formats/rigs/xml3d_text.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/mesh/transforms.h"
#include "platform/basics/text_numbers.h"

namespace {

// ---- Reading

int XmlIndex(pugi::xml_node element, const char* attribute) {
    return ParseInt(element.attribute(attribute).value(), -1);
}

// The n-th map coordinates belong to the n-th position, in whichever buffer they stand.
void ReadVertices(pugi::xml_node submesh, Object3D& object) {
    const std::vector<pugi::xml_node> vertices = FindXmlElements(submesh, "vertex");
    for (const pugi::xml_node vertex : vertices) {
        if (const pugi::xml_node position = vertex.child("position")) {
            ObjectVertex& read = object.vertices.emplace_back();
            SetPosition(read, XmlVector(position));
            read.normal = XmlVector(vertex.child("normal"));
            Vec3Normalize(read.normal);
        }
    }
    auto next = object.vertices.begin();
    for (const pugi::xml_node vertex : vertices) {
        if (const auto map = vertex.child("texcoord"); map && next != object.vertices.end()) {
            next->u = XmlFloat(map, "u");
            next++->v = XmlFloat(map, "v");
        }
    }
}

// False: it names a vertex that it lacks.
bool ReadSubmesh(pugi::xml_node submesh, Object3D& object) {
    const Vec3 position = XmlVector(submesh.child("frame").child("position"));
    const Vec3 rotation = XmlVector(submesh.child("frame").child("rotation"));
    std::tie(object.x, object.y, object.z) = std::tuple(position.x, position.y, position.z);
    std::tie(object.rx, object.ry, object.rz) = std::tuple(rotation.x, rotation.y, rotation.z);
    ReadVertices(submesh, object);
    const auto exists = [&](int vertex) { return vertex >= 0 && vertex < VertexCount(object); };
    for (const pugi::xml_node element : FindXmlElements(submesh, "face")) {
        ObjectFace& face = object.faces.emplace_back();
        SetFaceIndices(face, XmlIndex(element, "v1"), XmlIndex(element, "v2"),
                       XmlIndex(element, "v3"));
        face.nt = -1;
        if (!exists(face.n0) || !exists(face.n1) || !exists(face.n2)) {
            return false;
        }
    }
    for (const pugi::xml_node element : FindXmlElements(submesh, "vertexboneassignment")) {
        const int vertex = XmlIndex(element, "vertexindex");
        if (!exists(vertex)) {
            return false;
        }
        AssignVertexBone(object.vertices[vertex], XmlIndex(element, "boneindex"),
                         XmlFloat(element, "weight"));
    }
    return true;
}

// Around the mean of their positions.
Object3D JoinSubmeshes(const std::vector<Object3D>& submeshes) {
    Vec3 centre;
    for (const Object3D& submesh : submeshes) {
        centre += Vec3{submesh.x, submesh.y, submesh.z} * (1.0f / std::ssize(submeshes));
    }
    MeshMerger merger;
    for (const Object3D& submesh : submeshes) {
        MeshMergerAddObjectTransformed(merger, submesh,
                                       StandingPlacement(submesh) * ComposeMatrix(-centre));
    }
    Object3D object = std::move(*MeshMergerToObject(merger));
    std::tie(object.x, object.y, object.z) = std::tuple(centre.x, centre.y, centre.z);
    return object;
}

std::unique_ptr<Skeleton> ReadLinkedSkeleton(const ModelSource& source, pugi::xml_node link,
                                             ModelResult& result) {
    if (!link) {
        return nullptr;
    }
    const std::string name = ModelName(link.attribute("name").value()) + ".xml";
    const std::optional<std::vector<uint8_t>> bytes = ReadSideFile(source, name);
    Skeleton skeleton;
    const std::string reason = bytes ? ReadXml3dMeshSkeleton(*bytes, skeleton) : missingFileReason;
    return SkeletonOrRemark(std::move(skeleton), name, reason, result);
}

// False: it is damaged.
bool ReadMesh(const ModelSource& source, pugi::xml_node mesh, int number, ModelResult& result) {
    std::vector<Object3D> submeshes;
    for (const pugi::xml_node submesh : FindXmlElements(mesh, "submesh")) {
        if (!ReadSubmesh(submesh, submeshes.emplace_back())) {
            return false;
        }
    }
    if (submeshes.empty()) {
        return true;
    }
    ModelNode& node =
        ModelSceneAddObject(result.scene, number, "OBJECT " + std::to_string(number), {});
    node.skeleton = ReadLinkedSkeleton(source, mesh.child("skeletonlink"), result);
    // A skeleton lies in its object's space, so that object stays turned.
    const bool isKept = node.skeleton != nullptr && submeshes.size() == 1;
    *node.object = isKept ? std::move(submeshes[0]) : JoinSubmeshes(submeshes);
    node.object->name = node.name;
    ComputeMissingNormals(*node.object);
    FinishVertexBones(node);
    return true;
}

// ---- Writing

void WriteFrame(TextWriter& text, const ModelNode& node) {
    const Mat4 placement = ModelNodePlacement(node);
    Vec3 rotation = {node.object->rx, node.object->ry, node.object->rz};
    if (node.resultTransform != Mat4()) {
        Mat4ToEulerDegrees(placement, rotation.x, rotation.y, rotation.z);
    }
    text << "\t<frame>\n\t\t<position ";
    WriteXmlVector(text, TranslationOf(placement));
    text << " />\n\t\t<rotation ";
    WriteXmlVector(text, rotation);
    text << " />\n\t</frame>\n\n";
}

void WriteGeometry(TextWriter& text, const Object3D& object) {
    text << "\t<faces count=\"" << FaceCount(object) << "\">\n";
    for (const ObjectFace& face : object.faces) {
        text << "\t\t<face v1=\"" << face.n0 << "\" v2=\"" << face.n1 << "\" v3=\"" << face.n2
             << "\" />\n";
    }
    text << "\t</faces>\n\t<geometry vertexcount=\"" << VertexCount(object)
         << "\">\n\t\t<vertexbuffer>\n";
    for (const ObjectVertex& vertex : object.vertices) {
        text << "\t\t\t<vertex>\n\t\t\t\t<position ";
        WriteXmlVector(text, Position(vertex));
        text << " />\n\t\t\t\t<normal ";
        WriteXmlVector(text, vertex.normal);
        text << " />\n\t\t\t\t<texcoord u=\"" << vertex.u << "\" v=\"" << vertex.v << "\" />\n"
             << "\t\t\t\t<colour_diffuse value= \"1 1 1 1\" />\n\t\t\t</vertex>\n";
    }
    text << "\t\t</vertexbuffer>\n\t</geometry>\n";
}

// Bones outside the tree become its root.
void WriteBoneAssignments(TextWriter& text, const Object3D& object, const Skeleton& skeleton) {
    const std::vector<ListedBone> bones = ListBones(skeleton);
    const auto root = std::ranges::find(bones, skeleton.root, &ListedBone::id);
    text << "\t<boneassignments>\n";
    for (int i = 0; i < VertexCount(object); i++) {
        const ObjectVertex& vertex = object.vertices[i];
        for (size_t slot = 0; slot < vertex.bones.size(); slot++) {
            auto bone = std::ranges::lower_bound(bones, vertex.bones[slot], {}, &ListedBone::id);
            bone = bone != bones.end() && bone->id == vertex.bones[slot] ? bone : root;
            text << "\t\t<vertexboneassignment vertexindex=\"" << i << "\" boneindex=\""
                 << static_cast<int>(bone - bones.begin()) << "\" weight=\"" << vertex.weights[slot]
                 << "\" />\n";
        }
    }
    text << "\t</boneassignments>\n";
}

} // namespace

ModelResult ImportXml3dMesh(const ModelSource& source) {
    pugi::xml_document document;
    if (!ParseXml3d(source.bytes, document) || !document.child("XML3D")) {
        return RefuseModel("The file is no XML3D file, or it is cut short.");
    }
    ModelResult result;
    ModelBudget budget;
    int number = 0;
    for (const pugi::xml_node mesh : FindXmlElements(document.child("XML3D"), "mesh")) {
        if (!ReadMesh(source, mesh, number++, result)) {
            return RefuseModel("A submesh of the XML3D file names a vertex that it lacks.");
        }
        if (!result.scene.nodes.empty() &&
            !budget.Spend(CountStoredPoses(result.scene.nodes.back()))) {
            return RefuseModel(modelTooLarge);
        }
    }
    return result.scene.nodes.empty() ? RefuseModel("The XML3D file holds no meshes.")
                                      : std::move(result);
}

std::vector<ModelFile> ExportXml3dMesh(const ModelScene& scene, std::string_view fileName) {
    std::vector<ModelFile> files = {{std::string(fileName), {}}};
    TextWriter text;
    text << "<XML3D>\n";
    int number = 0;
    for (const ModelNode* listed : NodesWithObjects(scene)) {
        const ModelNode& node = *listed;
        const std::string name = "object" + std::to_string(number++);
        const bool hasBones = node.skeleton != nullptr && node.skeleton->root >= 0;
        text << "<mesh>\n<submeshes>\n<submesh name=\"" << name << "\">\n";
        WriteFrame(text, node);
        WriteGeometry(text, ShownMesh(scene, node));
        if (hasBones) {
            WriteBoneAssignments(text, *node.object, *node.skeleton);
        }
        text << "</submesh>\n</submeshes>\n";
        if (hasBones) {
            text << "<skeletonlink name=\"" << name << ".skeleton\" />\n";
            files.push_back({name + ".skeleton.xml", ExportXml3dMeshSkeleton(*node.skeleton)});
        }
        text << "<submeshnames>\n<submeshname name=\"" << name
             << "\" index=\"1\" />\n</submeshnames>\n</mesh>\n\n";
    }
    text << "</XML3D>\n";
    files[0].bytes = std::move(text.bytes);
    return files;
}
