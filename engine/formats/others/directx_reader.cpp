#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/others/directx_files.h"
#include "engine/formats/others/directx_rig.h"
#include "engine/mesh/mesh_merger.h"

namespace {

constexpr size_t headerSize = 16;

struct XModel {
    std::unordered_map<std::string_view, const XBlock*> named;
    std::unordered_map<const XBlock*, int> materialIds; // of those with a picture or a colour
    std::vector<XFrame> frames;
    XFrameNumbers frameNumbers;
    std::vector<XPlacedMesh> meshes;
    ModelBudget budget;
    ModelResult result;
};

const XBlock& Resolved(const XModel& model, const XBlock& block) {
    const auto found = block.kind.empty() ? model.named.find(block.name) : model.named.end();
    return found == model.named.end() ? block : *found->second;
}

void AddMaterial(XModel& model, const XBlock& material) {
    const XBlock* picture = FindBlock(material, "TEXTUREFILENAME");
    XNumbers numbers = {material.numbers};
    const Vec3 colour = {numbers.Float(), numbers.Float(), numbers.Float()};
    const int id = static_cast<int>(model.materialIds.size());
    if (id == maximumModelMaterials) {
        AddRemark(model.result, tooManyMaterials);
    } else if (picture != nullptr && !picture->text.empty()) {
        ModelSceneAddTexture(model.result.scene, model.materialIds[&material] = id, picture->text);
    } else if (colour != Vec3{1, 1, 1}) {
        ModelSceneAddColour(model.result.scene, model.materialIds[&material] = id, colour);
    }
}

void Survey(XModel& model, const XBlock& parent) {
    for (const XBlock& block : parent.blocks) {
        if (block.kind == "MATERIAL" || block.kind == "MESH") {
            model.named.try_emplace(block.name, &block);
        }
        if (block.kind == "MATERIAL") {
            AddMaterial(model, block);
        } else if (block.kind == "MESHVERTEXCOLORS") {
            AddRemark(model.result, vertexColoursLeftOut);
        }
        Survey(model, block);
    }
}

void ReadMaterialList(const XModel& model, const XBlock& list, PolygonMesh& mesh) {
    std::vector<int> ids;
    for (const XBlock& material : list.blocks) {
        const auto id = model.materialIds.find(&Resolved(model, material));
        ids.push_back(id == model.materialIds.end() ? -1 : id->second);
    }
    XNumbers numbers = {list.numbers};
    numbers.Next(); // the two counts
    numbers.Next();
    // The last number holds for all faces that are left.
    int number = 0;
    for (MeshPolygon& polygon : mesh.polygons) {
        number = numbers.rest.empty() ? number : numbers.Int();
        const int id = static_cast<size_t>(number) < ids.size() ? ids[number] : -1;
        polygon.material =
            model.materialIds.empty() ? std::clamp(number, -1, maximumModelMaterials) : id;
    }
}

// The faces name their normals apart, corner by corner.
void ReadNormals(const XBlock& block, PolygonMesh& mesh) {
    XNumbers numbers = {block.numbers};
    for (int count = numbers.Count(3); count > 0; count--) {
        Vec3 normal = {numbers.Float(), numbers.Float(), numbers.Float()};
        Vec3Normalize(normal);
        mesh.normals.push_back(normal);
    }
    numbers.Next(); // the number of faces
    auto corner = mesh.corners.begin();
    for (const MeshPolygon& polygon : mesh.polygons) {
        const std::span<const double> named = numbers.Take(numbers.Count(1));
        for (int i = 0; i < polygon.cornerCount; i++, ++corner) {
            const double normal = i < std::ssize(named) ? named[i] : -1;
            const bool exists = normal >= 0 && normal < static_cast<double>(mesh.normals.size());
            corner->normal = exists ? static_cast<int>(normal) : -1;
        }
    }
}

std::optional<PolygonObject> ReadMesh(const XModel& model, const XBlock& block, bool isMirrored) {
    PolygonMesh mesh;
    if (const XBlock* maps = FindBlock(block, "MESHTEXTURECOORDS")) {
        XNumbers numbers = {maps->numbers};
        for (int count = numbers.Count(2); count > 0; count--) {
            mesh.maps.push_back({numbers.Float(), numbers.Float()});
        }
    }
    XNumbers numbers = {block.numbers};
    for (int count = numbers.Count(3); count > 0; count--) {
        mesh.positions.push_back({numbers.Float(), numbers.Float(), numbers.Float()});
    }
    for (int count = numbers.Count(1); count > 0; count--) {
        mesh.polygons.push_back({numbers.Count(1), -1});
        for (int i = 0; i < mesh.polygons.back().cornerCount; i++) {
            const int corner = numbers.Int();
            mesh.corners.push_back({corner, corner < std::ssize(mesh.maps) ? corner : -1});
        }
    }
    if (const XBlock* normals = FindBlock(block, "MESHNORMALS"); normals && !numbers.failed) {
        ReadNormals(*normals, mesh);
        if (isMirrored) {
            TurnMirroredPolygons(mesh);
        }
    }
    if (const XBlock* list = FindBlock(block, "MESHMATERIALLIST")) {
        ReadMaterialList(model, *list, mesh);
    }
    return numbers.failed ? std::nullopt : BuildPolygonObject(mesh);
}

Mat4 FrameMatrix(const XBlock& frame) {
    Mat4 matrix;
    if (const XBlock* block = FindBlock(frame, "FRAMETRANSFORMMATRIX")) {
        for (int i = 0; i < std::min<int>(16, static_cast<int>(block->numbers.size())); i++) {
            matrix[i] = static_cast<float>(block->numbers[i]);
        }
    }
    return matrix;
}

// With the meshes that they show.
void AddFrames(XModel& model, const XBlock& parent, int parentNumber) {
    for (const XBlock& block : parent.blocks) {
        if (block.kind == "FRAME") {
            const auto number = static_cast<int>(model.frames.size());
            const Mat4 local = FrameMatrix(block);
            model.frames.push_back(
                {block.name, parentNumber, local, local * model.frames[parentNumber].world});
            model.frameNumbers.try_emplace(block.name, number);
            AddFrames(model, block, number);
        }
        const XBlock& mesh = Resolved(model, block);
        if (mesh.kind == "MESH" && parentNumber > 0) {
            model.meshes.push_back({&mesh, parentNumber});
        }
    }
}

// A mesh outside all frames is shown by those that refer to it, if there are any.
void AddMeshesWithoutFrame(XModel& model, const XBlock& file) {
    std::unordered_set<const XBlock*> shown;
    for (const XPlacedMesh& mesh : model.meshes) {
        shown.insert(mesh.block);
    }
    for (const XBlock& block : file.blocks) {
        if (block.kind == "MESH" && !shown.contains(&block)) {
            model.meshes.push_back({&block});
        }
    }
}

std::string NameOfNext(const XModel& model, const XBlock& mesh) {
    const std::string base(mesh.written.empty() ? "OBJ" : mesh.written);
    return base + "_" + std::to_string(model.result.scene.nodes.size());
}

// All meshes that bones move become one object behind the others.
void AddMeshes(XModel& model, const XAnimations& animations) {
    const XRig rig = BuildXRig(model.frames, model.meshes, animations);
    const XBlock* firstOfFigure = nullptr;
    MeshMerger figure;
    for (const XPlacedMesh& mesh : model.meshes) {
        const Mat4 place = PlaceOfXMesh(rig, mesh);
        // The way to the system's axes mirrors, too.
        const bool isMirrored = Mirrors(place) != Mirrors(model.frames[0].world);
        std::optional<PolygonObject> built = ReadMesh(model, *mesh.block, isMirrored);
        if (!built) {
            model.result.reason = "A mesh has fewer vertices or faces than it names.";
            return;
        }
        if (!model.budget.Spend(built->object)) {
            model.result.reason = modelTooLarge;
            return;
        }
        if (built->object.vertices.empty()) {
            continue;
        }
        if (IsMovedBy(rig, mesh)) {
            BindXMesh(rig, mesh, *built);
            MeshMergerAddObject(figure, built->object);
            firstOfFigure = firstOfFigure == nullptr ? mesh.block : firstOfFigure;
        } else {
            ModelSceneAddObject(model.result.scene, NameOfNext(model, *mesh.block),
                                std::move(built->object), place);
        }
    }
    if (firstOfFigure == nullptr) {
        return;
    }
    std::optional<Skeleton> skeleton =
        BuildXSkeleton(rig, model.frames, animations, model.budget, model.result);
    if (!skeleton) {
        return;
    }
    Object3D object = std::move(*MeshMergerToObject(figure));
    ModelNode& node = ModelSceneAddObject(model.result.scene, NameOfNext(model, *firstOfFigure),
                                          std::move(object));
    GiveModelSkeleton(node, std::move(*skeleton));
    node.boundByFile = true;
}

} // namespace

ModelResult ImportDirectXText(const ModelSource& source) {
    std::string storage;
    std::string_view text = ModelText(source.bytes, storage);
    if (!text.starts_with("xof") || text.size() < headerSize) {
        return RefuseModel("This is no DirectX file.");
    }
    if (text.substr(0, headerSize).find("txt") == std::string_view::npos) {
        return RefuseModel("Binary format of .X files not supported. Save it as text, or as glTF.");
    }
    const std::optional<XBlock> file = ReadXBlocks(text.substr(headerSize));
    if (!file) {
        return RefuseModel("The file is cut short, or its braces don't match.");
    }

    XModel model;
    Survey(model, *file);
    const Mat4 toSystem = FileToSystem(FileAxes::YUpLeftHanded);
    model.frames.push_back({{}, -1, toSystem, toSystem});
    AddFrames(model, *file, 0);
    AddMeshesWithoutFrame(model, *file);
    for (XPlacedMesh& mesh : model.meshes) {
        mesh.skin = ReadXSkin(*mesh.block, model.frameNumbers, model.result);
    }
    AddMeshes(model, ReadXAnimations(*file, model.frameNumbers, model.result));
    return model.result.Refused() ? RefuseModel(model.result.reason) : std::move(model.result);
}
