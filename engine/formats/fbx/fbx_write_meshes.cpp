#include "engine/formats/fbx/fbx_write_meshes.h"

#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_text.h"

namespace {

constexpr std::string_view uvSetName = "UVChannel_1";
constexpr int inheritsWholeScaling = 1;
constexpr double fullPercent = 100;

FbxWriteNode& AddLayerElement(FbxWriteNode& geometry, std::string_view type, std::string_view name,
                              std::string_view mapping) {
    FbxWriteNode& element = AddFbxNode(geometry, type, 0);
    AddFbxNode(element, "Version", 101);
    AddFbxNode(element, "Name", name);
    AddFbxNode(element, "MappingInformationType", mapping);
    AddFbxNode(element, "ReferenceInformationType", "IndexToDirect");
    return element;
}

void AddLayer(FbxWriteNode& geometry) {
    FbxWriteNode& layer = AddFbxNode(geometry, "Layer", 0);
    AddFbxNode(layer, "Version", 100);
    for (const char* type : {"LayerElementMaterial", "LayerElementUV"}) {
        FbxWriteNode& element = AddFbxNode(layer, "LayerElement");
        AddFbxNode(element, "Type", type);
        AddFbxNode(element, "TypedIndex", 0);
    }
}

std::string TextureTag(size_t number, const FbxExportPicture& picture,
                       std::string_view objectClass) {
    const char* name = picture.property == "NormalMap" ? "relief" : "tex";
    return FbxObjectName(name + std::to_string(number), objectClass);
}

} // namespace

FbxWriteNode& AddFbxModel(FbxWriteNode& objects, int64_t id, std::string_view name,
                          std::string_view type) {
    FbxWriteNode& model = AddFbxNode(objects, "Model", id, FbxObjectName(name, "Model"), type);
    AddFbxNode(model, "Version", 232);
    FbxWriteNode& rows = AddFbxNode(model, "Properties70");
    AddFbxRow(rows, "InheritType", fbxEnumRow, inheritsWholeScaling);
    AddFbxRow(rows, "ScalingMax", fbxVector3DRow, Vec3());
    AddFbxRow(rows, "DefaultAttributeIndex", fbxIntRow, 0);
    AddFbxNode(model, "Shading", FbxLetter{'Y'});
    AddFbxNode(model, "Culling", "CullingOff");
    return rows;
}

void WriteFbxGeometry(FbxWriteNode& objects, FbxExportTables& tables, FbxExportMesh& mesh) {
    const Object3D& object = *mesh.shown;
    Mat4 turn;
    Mat4RotationPart(mesh.toFile, turn);
    std::vector<double> positions, maps;
    for (const ObjectVertex& vertex : object.vertices) {
        const Vec3 position = Transformed(Position(vertex), turn);
        const Vec2 map = FlipMap({vertex.u, vertex.v});
        positions.insert(positions.end(), {position.x, position.y, position.z});
        maps.insert(maps.end(), {map.x, map.y});
    }
    // The last corner of a polygon has its bits inverted.
    std::vector<int32_t> corners, mapIndices, materials;
    for (const ObjectFace& face : object.faces) {
        const auto [a, b, c] = FileCorners(face);
        corners.insert(corners.end(), {a, b, ~c});
        mapIndices.insert(mapIndices.end(), {a, b, c});
        materials.push_back(tables.textureExportIndex.at(face.nt));
    }

    mesh.geometry = DrawFbxId(tables);
    FbxWriteNode& geometry =
        AddFbxNode(objects, "Geometry", mesh.geometry, FbxObjectName("", "Geometry"), "Mesh");
    AddFbxNode(geometry, "Vertices", positions);
    AddFbxNode(geometry, "PolygonVertexIndex", corners);
    AddFbxNode(geometry, "GeometryVersion", 124);
    FbxWriteNode& uvs = AddLayerElement(geometry, "LayerElementUV", uvSetName, "ByPolygonVertex");
    AddFbxNode(uvs, "UV", maps);
    AddFbxNode(uvs, "UVIndex", mapIndices);
    AddFbxNode(AddLayerElement(geometry, "LayerElementMaterial", "", "ByPolygon"), "Materials",
               materials);
    AddLayer(geometry);
}

void WriteFbxMeshModel(FbxWriteNode& objects, FbxExportTables& tables, FbxExportMesh& mesh) {
    mesh.model = DrawFbxId(tables);
    FbxWriteNode& rows = AddFbxModel(objects, mesh.model, mesh.name, "Mesh");
    AddFbxOwnRow(rows, "Lcl Translation", "A", TranslationOf(mesh.toFile));
    AddFbxOwnRow(rows, "Lcl Rotation", "A", Vec3());
    AddFbxOwnRow(rows, "Lcl Scaling", "A", Vec3{1, 1, 1});
}

void WriteFbxShapes(FbxWriteNode& objects, FbxExportTables& tables, FbxExportMesh& mesh) {
    const Object3D& object = *mesh.shown;
    Mat4 turn;
    Mat4RotationPart(mesh.toFile, turn);
    mesh.blendShape = DrawFbxId(tables);
    AddFbxNode(AddFbxNode(objects, "Deformer", mesh.blendShape, FbxObjectName("", "Deformer"),
                          "BlendShape"),
               "Version", 100);
    std::map<std::string, int> names;
    for (FbxExportShape& shape : mesh.shapes) {
        std::vector<int32_t> moved;
        std::vector<double> offsets;
        for (int i = 0; i < VertexCount(object); i++) {
            const Vec3 offset =
                object.keys[shape.key].vertices[i].position - Position(object.vertices[i]);
            // Some readers refuse a shape that moves nothing.
            if (offset != Vec3() || (moved.empty() && i + 1 == VertexCount(object))) {
                const auto [x, y, z] = Transformed(offset, turn);
                moved.push_back(i);
                offsets.insert(offsets.end(), {x, y, z});
            }
        }
        const std::string& given = object.keys[shape.key].name;
        const std::string name =
            MakeUniqueModelName(given.empty() ? "key" + std::to_string(shape.key) : given, names);
        shape.geometry = DrawFbxId(tables);
        FbxWriteNode& geometry = AddFbxNode(objects, "Geometry", shape.geometry,
                                            FbxObjectName(name, "Geometry"), "Shape");
        AddFbxNode(geometry, "Version", 100);
        AddFbxNode(geometry, "Indexes", moved);
        AddFbxNode(geometry, "Vertices", offsets);
        // Some readers refuse a shape without them.
        AddFbxNode(geometry, "Normals", std::vector<double>(offsets.size()));
        shape.channel = DrawFbxId(tables);
        FbxWriteNode& channel = AddFbxNode(objects, "Deformer", shape.channel,
                                           FbxObjectName(name, "SubDeformer"), "BlendShapeChannel");
        AddFbxNode(channel, "Version", 100);
        AddFbxNode(channel, "DeformPercent", 0.0);
        AddFbxNode(channel, "FullWeights", std::vector{fullPercent});
    }
}

void WriteFbxMaterial(FbxWriteNode& objects, FbxExportTables& tables, size_t number) {
    const int64_t id = tables.materials[number].material = DrawFbxId(tables);
    FbxWriteNode& material = AddFbxNode(
        objects, "Material", id, FbxObjectName("mat" + std::to_string(number), "Material"), "");
    AddFbxNode(material, "Version", 102);
    AddFbxNode(material, "ShadingModel", "phong");
    AddFbxNode(material, "MultiLayer", 0);
    FbxWriteNode& rows = AddFbxNode(material, "Properties70");
    constexpr std::pair<const char*, double> greys[] = {
        {"Emissive", 0}, {"Ambient", 0.2}, {"Diffuse", 0.8}, {"Specular", 0.2}};
    for (const auto& [name, grey] : greys) {
        AddFbxRow(rows, name, fbxVector3DRow, grey, grey, grey);
    }
    AddFbxRow(rows, "Shininess", fbxDoubleRow, 20.0);
    AddFbxRow(rows, "Opacity", fbxDoubleRow, 1.0);
    AddFbxRow(rows, "Reflectivity", fbxDoubleRow, 0.0);
}

void WriteFbxTexture(FbxWriteNode& objects, FbxExportTables& tables, size_t number,
                     FbxExportPicture& picture) {
    picture.texture = DrawFbxId(tables);
    FbxWriteNode& texture =
        AddFbxNode(objects, "Texture", picture.texture, TextureTag(number, picture, "Texture"), "");
    AddFbxNode(texture, "Type", "TextureVideoClip");
    AddFbxNode(texture, "Version", 202);
    AddFbxNode(texture, "TextureName", TextureTag(number, picture, "Texture"));
    AddFbxNode(texture, "Media", TextureTag(number, picture, "Video"));
    AddFbxNode(texture, "FileName", picture.fileName);
    AddFbxNode(texture, "RelativeFilename", picture.fileName);
    AddFbxNode(texture, "ModelUVTranslation", 0.0, 0.0);
    AddFbxNode(texture, "ModelUVScaling", 1.0, 1.0);
    FbxWriteNode& rows = AddFbxNode(texture, "Properties70");
    AddFbxRow(rows, "UVSet", fbxStringRow, uvSetName);
    AddFbxRows(rows, {"UseMaterial", "UseMipMap"}, fbxBoolRow, 1);
}

void WriteFbxVideo(FbxWriteNode& objects, FbxExportTables& tables, size_t number,
                   FbxExportPicture& picture) {
    picture.video = DrawFbxId(tables);
    FbxWriteNode& video =
        AddFbxNode(objects, "Video", picture.video, TextureTag(number, picture, "Video"), "Clip");
    AddFbxNode(video, "Type", "Clip");
    AddFbxRow(AddFbxNode(video, "Properties70"), "Path", fbxPathRow, picture.fileName);
    AddFbxNode(video, "Filename", picture.fileName);
    AddFbxNode(video, "RelativeFilename", picture.fileName);
    if (!picture.content.empty()) {
        AddFbxNode(video, "Content", picture.content);
    }
}
