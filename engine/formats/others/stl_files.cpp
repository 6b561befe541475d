#include "engine/formats/others/stl_files.h"

#include "engine/formats/model/byte_reader.h"
#include "engine/formats/model/far_places.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/model/polygon_mesh.h"
#include "engine/formats/others/point_clouds.h"
#include "engine/mesh/vertex_places.h"
#include "platform/basics/text_scan.h"

namespace {

constexpr size_t titleSize = 80, facetSize = 50;

// Ends the facet of the positions that came since the last one.
void CloseFacet(PolygonMesh& mesh) {
    const int first = static_cast<int>(mesh.corners.size());
    const int end = static_cast<int>(mesh.positions.size());
    for (int i = first; i < end; i++) {
        mesh.corners.push_back({i});
    }
    mesh.polygons.push_back({end - first});
}

void AddSolid(ModelScene& scene, std::string_view name, const PolygonMesh& mesh,
              const ScanOrigin& origin = {}) {
    if (!mesh.corners.empty()) {
        ModelSceneAddObject(scene, name, std::move(BuildPolygonObject(mesh)->object),
                            FileToSystem(FileAxes::ZUp))
            .position = PlaceOfScan(origin, FileAxes::ZUp);
    }
}

ModelResult ReadBinary(ByteReader reader, uint32_t count, std::string_view title) {
    if (reader.failed || !reader.Holds(count, facetSize)) {
        return RefuseModel(fileCutShort);
    }
    PolygonMesh mesh;
    for (uint32_t i = 0; i < count; i++) {
        reader.ReadVec3(); // the normal
        mesh.positions.insert(mesh.positions.end(),
                              {reader.ReadVec3(), reader.ReadVec3(), reader.ReadVec3()});
        reader.Read<uint16_t>();
        CloseFacet(mesh);
    }
    ModelResult result;
    AddSolid(result.scene, title, mesh);
    return result;
}

ModelResult ReadText(std::string_view text, const std::string& title) {
    ModelResult result;
    PolygonMesh mesh;
    ScanOrigin origin = {.far = farForMeshes}; // of all: solids may be the parts of one thing
    std::string name;
    while (!text.empty()) {
        const std::string keyword = UpperCaseText(TakeWord(text));
        if (keyword == "SOLID") {
            name = CleanModelTextLine(TakeLine(text));
            name = name.empty() ? title : name;
        } else if (keyword == "VERTEX") {
            const std::optional<Vec3> position = TakeRelativePoint(origin, text);
            if (!position) {
                return RefuseModel("A vertex lacks its three numbers.");
            }
            mesh.positions.push_back(*position);
        } else if (keyword == "ENDFACET") {
            CloseFacet(mesh);
        } else if (keyword == "ENDSOLID") {
            TakeLine(text);
            AddSolid(result.scene, name, std::exchange(mesh, {}), origin);
        }
    }
    if (mesh.corners.size() != mesh.positions.size()) {
        return RefuseModel(fileCutShort);
    }
    if (!mesh.corners.empty()) {
        AddSolid(result.scene, name, mesh, origin);
        AddRemark(result, "The last solid has no end: the file may be cut short.");
    }
    return result;
}

} // namespace

ModelResult ReadStlFile(const ModelSource& source) {
    ByteReader reader = {source.bytes};
    reader.Take(titleSize);
    const uint32_t count = reader.Read<uint32_t>();
    std::string storage;
    const std::string_view text = ModelText(source.bytes, storage);
    // The title of many binary files begins with "solid", too.
    const bool isText = UpperCaseText(TrimBlanks(text).substr(0, 5)) == "SOLID" &&
                        (reader.failed || !reader.Holds(count, facetSize));
    const std::string title = source.fileName.substr(0, source.fileName.rfind('.'));
    return isText ? ReadText(text, title) : ReadBinary(reader, count, title);
}

std::vector<uint8_t> WriteStlFile(const Object3D& object) {
    const FileMesh mesh = MeshForFile(object, FileAxes::ZUp);
    const std::string name = CleanModelTextLine(object.name);
    // Nothing but equal numbers tells a printer which triangles hang together.
    const std::vector<int> places = FindVertexPlaces(object);
    TextWriter text;
    text << "solid " << name << '\n';
    for (const ObjectFace& face : mesh.object.faces) {
        if (places[face.n0] == places[face.n1] || places[face.n1] == places[face.n2] ||
            places[face.n2] == places[face.n0]) {
            continue;
        }
        const auto [a, b, c] = FaceCorners(mesh.object, face);
        Vec3 normal = Cross(c - a, b - a);
        Vec3Normalize(normal);
        text << "\tfacet normal " << normal << "\n\t\touter loop\n";
        for (const int corner : FileCorners(face)) {
            text << "\t\t\tvertex " << mesh.PointOf(mesh.object.vertices[places[corner]]) << '\n';
        }
        text << "\t\tendloop\n\tendfacet\n";
    }
    text << "endsolid " << name << '\n';
    return std::move(text.bytes);
}
