#include "engine/formats/others/asc_files.h"

#include <algorithm>

#include "engine/formats/model/far_places.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/model/polygon_mesh.h"
#include "engine/formats/others/point_clouds.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

constexpr std::string_view namedObject = "Named object";
constexpr std::string_view gridMark = "NCOLS"; // begins the grids of surveys
constexpr size_t labelWidth = 4;

struct AscObject {
    std::string name;
    int vertexCount = 0, faceCount = 0; // as announced
    ScanOrigin origin = {.far = farForMeshes};
    PolygonMesh mesh;
};

// Empty: the line doesn't have the label.
std::string_view Behind(std::string_view line, std::string_view label) {
    const size_t at = line.find(label);
    return at == std::string_view::npos ? std::string_view() : line.substr(at + label.size());
}

bool ReadVertex(std::string_view line, AscObject& object) {
    std::string_view x = Behind(line, "X:"), y = Behind(line, "Y:"), z = Behind(line, "Z:");
    const std::optional<double> position[] = {TakeDouble(x), TakeDouble(y), TakeDouble(z)};
    if (!position[0] || !position[1] || !position[2]) {
        return false;
    }
    object.mesh.positions.push_back(
        RelativeToOrigin(object.origin, {*position[0], *position[1], *position[2]}));
    object.mesh.maps.push_back(
        FlipMap({ParseFloat(Behind(line, "U:")), ParseFloat(Behind(line, "V:"), 1)}));
    return true;
}

// The flags of the edges, "AB:" and so on, stand behind the corners.
void ReadFace(std::string_view line, PolygonMesh& mesh) {
    for (const std::string_view label : {"A:", "B:", "C:"}) {
        const int corner = ParseInt(Behind(line, label), -1);
        mesh.corners.push_back({corner, corner});
    }
    mesh.polygons.push_back({3});
}

ModelResult ReadMeshes(std::string_view text) {
    std::vector<AscObject> objects(1);
    while (!text.empty()) {
        const std::string_view line = TrimBlanks(TakeLine(text));
        AscObject& object = objects.back();
        if (line.starts_with(namedObject)) {
            const std::string_view name = Behind(line, "\"");
            objects.push_back({ModelName(name.substr(0, name.find('"')))});
        } else if (line.starts_with("Tri-mesh,")) {
            object.vertexCount = ParseInt(Behind(line, "Vertices:"));
            object.faceCount = ParseInt(Behind(line, "Faces:"));
        } else if (line.starts_with("Vertex") && !line.starts_with("Vertex list")) {
            if (!ReadVertex(line, object)) {
                return RefuseModel("A vertex lacks its three numbers.");
            }
        } else if (line.starts_with("Face") && !line.starts_with("Face list")) {
            ReadFace(line, object.mesh);
        }
    }
    ModelResult result;
    for (const AscObject& object : objects) {
        if (std::ssize(object.mesh.positions) < object.vertexCount ||
            std::ssize(object.mesh.polygons) < object.faceCount) {
            return RefuseModel(fileCutShort);
        }
        std::optional<PolygonObject> built = BuildPolygonObject(object.mesh);
        if (!built) {
            return RefuseModel(faceWithoutVertex);
        }
        if (!built->object.vertices.empty()) {
            ModelSceneAddObject(result.scene, object.name, std::move(built->object),
                                FileToSystem(FileAxes::ZUp))
                .position = PlaceOfScan(object.origin, FileAxes::ZUp);
        }
    }
    return result;
}

ModelResult ReadCloud(std::string_view text) {
    ModelResult result;
    Object3D cloud;
    ScanOrigin origin;
    std::string numbers;
    while (!text.empty()) {
        numbers = TrimBlanks(TakeLine(text));
        std::replace(numbers.begin(), numbers.end(), ',', ' ');
        std::string_view line = numbers;
        if (const std::optional<Vec3> position = TakeRelativePoint(origin, line)) {
            const Vec3 colour = TakeVec3(line).value_or(Vec3{255, 255, 255}) * (1 / 255.0f);
            AddCloudPoint(cloud, *position, {colour.x, colour.y, colour.z, 1});
        } else if (!numbers.empty()) {
            AddRemark(result, "Lines that begin with no three numbers were left out.");
        }
    }
    ModelSceneAddObject(result.scene, "ASC Point Cloud", std::move(cloud),
                        FileToSystem(FileAxes::ZUp))
        .position = PlaceOfScan(origin, FileAxes::ZUp);
    return result;
}

std::string Label(int number) {
    const std::string digits = std::to_string(number);
    return std::string(labelWidth - std::min(labelWidth, digits.size()), ' ') + digits;
}

} // namespace

ModelResult ReadAscFile(const ModelSource& source) {
    std::string storage;
    const std::string_view text = ModelText(source.bytes, storage);
    if (UpperCaseText(TrimBlanks(text).substr(0, gridMark.size())) == gridMark) {
        return RefuseModel(
            "This is a grid of heights. Save it as a list of points, with x, y and z on "
            "each line, or as a grey picture, of which \"LandScape\" makes land.");
    }
    return text.find(namedObject) == std::string_view::npos ? ReadCloud(text) : ReadMeshes(text);
}

std::vector<uint8_t> WriteAscFile(const ModelScene& scene) {
    TextWriter text;
    for (const ModelNode* node : NodesWithObjects(scene)) {
        const FileMesh mesh = MeshForFile(scene, *node, FileAxes::ZUp);
        const Object3D& object = mesh.object;
        std::string name = CleanModelTextLine(node->name);
        std::replace(name.begin(), name.end(), '"', '\'');
        text << namedObject << ": \"" << name << "\"\n"
             << "Tri-mesh, Vertices: " << VertexCount(object) << "     Faces: " << FaceCount(object)
             << "\nVertex list\n";
        for (int i = 0; i < VertexCount(object); i++) {
            const ObjectVertex& vertex = object.vertices[i];
            const auto [x, y, z] = mesh.PointOf(vertex);
            const Vec2 map = FlipMap({vertex.u, vertex.v});
            text << "Vertex " << Label(i) << ":\t X:" << x << "\t Y:" << y << "\t Z:" << z
                 << "\t U:" << map.x << "\t V:" << map.y << "\t\n";
        }
        text << "Face list\n";
        for (int i = 0; i < FaceCount(object); i++) {
            const auto [a, b, c] = FileCorners(object.faces[i]);
            text << "Face " << Label(i) << ":\t A:" << a << "\t B:" << b << "\t C:" << c
                 << "\t AB:1\t BC:1\t CA:1\n";
        }
        text << "\n\n";
    }
    return std::move(text.bytes);
}
