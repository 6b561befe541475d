#include <algorithm>
#include <unordered_map>

#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/model/polygon_mesh.h"
#include "engine/formats/others/mtl_reader.h"
#include "engine/formats/others/obj_files.h"
#include "engine/formats/others/point_clouds.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/utf8.h"

namespace {

constexpr size_t longestObjectName = 64;
// Files that mix vertices and faces bring no more new vertices than this for a face.
constexpr int verticesOfOneFace = 4;

struct ObjObject {
    std::string name;
    std::vector<PolygonCorner> corners; // numbered over the whole file
    std::vector<MeshPolygon> polygons;  // materials are places in usedMaterials
    std::vector<uint32_t> smoothing;    // the group of each polygon, as a bit
};

struct ObjFile {
    ScanOrigin origin;
    std::vector<ExactPoint> positions;
    std::vector<Vec3> colours; // of the first positions
    std::vector<Vec2> maps;
    std::vector<Vec3> normals;
    std::vector<ObjObject> objects;
    std::vector<std::string> libraries;
    std::unordered_map<std::string, int> usedMaterials;
    ScanOrigin offsetOrigin = {.far = farForMeshes};
    Vec3 placementOffset; // relative to it
    bool hasLines = false, hasCurves = false;

    // What the next face gets, and what came since the last one.
    int material = -1;
    std::optional<uint32_t> smoothing; // no value: the file has named no group yet
    std::string name;
    int firstNewPosition = 0;
    bool newGroup = false;
};

// Numbers count from 1, negative ones back from the last so far. -1: it can't be one.
int IndexOf(int number, size_t count) {
    return number < 0 ? std::max(number + static_cast<int>(count), -1) : number - 1;
}

bool ReadVertex(ObjFile& file, std::string_view line) {
    const std::optional<ExactPoint> position = TakeExactPoint(line);
    if (!position) {
        return false;
    }
    RelativeToOrigin(file.origin, *position); // the first one decides
    if (const std::optional<Vec3> colour = line.empty() ? std::nullopt : TakeVec3(line)) {
        file.colours.resize(file.positions.size(), {1, 1, 1});
        const bool inBytes = std::max({colour->x, colour->y, colour->z}) > 1;
        file.colours.push_back(*colour * (inBytes ? 1 / 255.0f : 1));
    }
    file.positions.push_back(*position);
    return true;
}

// "v", "v/t", "v//n" or "v/t/n".
std::optional<PolygonCorner> ParseObjCorner(const ObjFile& file, std::string_view word) {
    const std::optional<int> position = TakeInt(word);
    if (!position) {
        return std::nullopt;
    }
    PolygonCorner corner = {IndexOf(*position, file.positions.size())};
    if (word.starts_with('/')) {
        word.remove_prefix(1);
        corner.map = IndexOf(TakeInt(word).value_or(0), file.maps.size());
    }
    if (word.starts_with('/')) {
        word.remove_prefix(1);
        corner.normal = IndexOf(TakeInt(word).value_or(0), file.normals.size());
    }
    return corner;
}

bool StartsObject(const ObjFile& file, const std::vector<PolygonCorner>& corners) {
    const int newPositions = static_cast<int>(file.positions.size()) - file.firstNewPosition;
    if (file.objects.empty() || (newPositions > 0 && file.newGroup)) {
        return true;
    }
    return newPositions > std::max(verticesOfOneFace, static_cast<int>(corners.size())) &&
           std::all_of(corners.begin(), corners.end(), [&](const PolygonCorner& corner) {
               return corner.position >= file.firstNewPosition;
           });
}

bool ReadFace(ObjFile& file, std::string_view line, std::vector<PolygonCorner>& corners) {
    corners.clear();
    for (std::string_view word; !(word = TakeWord(line)).empty() && word[0] != '#';) {
        const std::optional<PolygonCorner> corner = ParseObjCorner(file, word);
        if (!corner) {
            return false;
        }
        corners.push_back(*corner);
    }
    if (corners.size() < 3) {
        file.hasLines = true;
        return true;
    }
    if (StartsObject(file, corners)) {
        file.objects.push_back({.name = std::exchange(file.name, {})});
    }
    ObjObject& object = file.objects.back();
    object.corners.insert(object.corners.end(), corners.begin(), corners.end());
    object.polygons.push_back({static_cast<int>(corners.size()), file.material});
    object.smoothing.push_back(file.smoothing.value_or(0));
    file.firstNewPosition = static_cast<int>(file.positions.size());
    file.newGroup = false;
    return true;
}

void ReadComment(ObjFile& file, std::string_view line) {
    if (TakeWord(line) == "position") {
        std::string numbers(line);
        std::replace(numbers.begin(), numbers.end(), ',', ' ');
        line = numbers;
        if (const std::optional<ExactPoint> offset = TakeExactPoint(line)) {
            file.offsetOrigin.place.reset();
            file.placementOffset = RelativeToOrigin(file.offsetOrigin, *offset);
        }
    }
}

void ReadRareLine(ObjFile& file, std::string_view keyword, std::string_view line) {
    if (keyword == "o") {
        file.name = CleanModelTextLine(line);
        file.newGroup = true;
    } else if (keyword == "g") {
        file.newGroup = true;
    } else if (keyword == "usemtl") {
        const int next = static_cast<int>(file.usedMaterials.size());
        file.material =
            file.usedMaterials.try_emplace(CleanModelTextLine(line), next).first->second;
    } else if (keyword == "s") { // a number or "off"
        const int group = TakeInt(line).value_or(0);
        file.smoothing = group > 0 ? 1u << (group - 1) % 32 : 0;
    } else if (keyword == "mtllib") {
        file.libraries.push_back(CleanModelTextLine(line));
    } else if (keyword == "#") {
        ReadComment(file, line);
    } else if (keyword == "l" || keyword == "p") {
        file.hasLines = true;
    } else if (keyword == "curv" || keyword == "surf") {
        file.hasCurves = true;
    }
}

// A backslash at the end of a line carries it on.
std::string_view TakeWholeLine(std::string_view& text, std::string& joined) {
    const std::string_view line = TakeLine(text);
    if (!line.ends_with('\\') || line.starts_with('#')) {
        return line;
    }
    for (joined = line; joined.ends_with('\\'); joined += TakeLine(text)) {
        joined.back() = ' ';
    }
    return joined;
}

// Returns the number of the first line that can't be read, or 0.
int ReadLines(ObjFile& file, std::string_view text) {
    std::string joined;
    std::vector<PolygonCorner> corners;
    for (int number = 1; !text.empty(); number++) {
        std::string_view line = TakeWholeLine(text, joined);
        const std::string_view keyword = TakeWord(line);
        bool sound = true;
        if (keyword == "v") {
            sound = ReadVertex(file, line);
        } else if (keyword == "vt") {
            file.maps.push_back(
                FlipMap({TakeFloat(line).value_or(0), TakeFloat(line).value_or(0)}));
        } else if (keyword == "vn") {
            file.normals.push_back(TakeVec3(line).value_or(Vec3()));
        } else if (keyword == "f") {
            sound = ReadFace(file, line, corners);
        } else {
            ReadRareLine(file, keyword, line);
        }
        if (!sound) {
            return number;
        }
    }
    return 0;
}

// Adds the materials of the libraries to the scene. Returns the id for each used material, behind
// that for faces that name none.
std::vector<int> ReadMaterials(const ObjFile& file, const ModelSource& source,
                               ModelResult& result) {
    const std::vector<MtlMaterial> materials = ReadMtlFiles(source, file.libraries, result);
    std::vector<int> ids(file.usedMaterials.size() + 1, materials.empty() ? 0 : -1);
    ids[0] = 0;
    for (int id = 0; id < static_cast<int>(materials.size()); id++) {
        const MtlMaterial& material = materials[id];
        if (!material.texture.empty()) {
            ModelSceneAddTexture(result.scene, id, material.texture);
        } else if (material.diffuse) {
            ModelSceneAddColour(result.scene, id, *material.diffuse, material.scale);
        }
        if (const auto used = file.usedMaterials.find(material.name);
            used != file.usedMaterials.end()) {
            ids[used->second + 1] = id;
        }
    }
    for (const auto& [name, place] : file.usedMaterials) {
        if (ids[place + 1] < 0 && !name.empty()) {
            AddRemark(result, "The material \"" + name + "\" is in no library.");
        }
    }
    return ids;
}

std::string ObjectName(std::string_view given, size_t number) {
    given = CutUtf8(given.substr(0, given.find('.')), longestObjectName);
    std::string name;
    for (const char c : given.size() < 2 ? "OBJECT" : given) {
        const bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c & 0x80) != 0;
        if (isLetter || (c >= '0' && c <= '9') || c == '-' || c == '_') {
            name += c;
        }
    }
    return name + std::to_string(number);
}

// Numbers the positions that the corners use anew, in their order, and returns the old numbers. The
// scratch has -1 for each position of the file, before and after.
std::optional<std::vector<int>> RenumberPositions(std::vector<PolygonCorner>& corners,
                                                  std::vector<int>& scratch) {
    std::vector<int> used;
    for (const PolygonCorner& corner : corners) {
        if (static_cast<size_t>(corner.position) >= scratch.size()) {
            return std::nullopt;
        }
        if (std::exchange(scratch[corner.position], 0) < 0) {
            used.push_back(corner.position);
        }
    }
    std::sort(used.begin(), used.end());
    for (size_t i = 0; i < used.size(); i++) {
        scratch[used[i]] = static_cast<int>(i);
    }
    for (PolygonCorner& corner : corners) {
        corner.position = scratch[corner.position];
    }
    for (const int position : used) {
        scratch[position] = -1;
    }
    return used;
}

Vec4 ColourOf(const ObjFile& file, size_t position) {
    const Vec3 colour = position < file.colours.size() ? file.colours[position] : Vec3{1, 1, 1};
    return {colour.x, colour.y, colour.z, 1};
}

[[nodiscard]] bool AddObjects(ObjFile& file, const std::vector<int>& materialIds,
                              const Mat4& toSystem, const Vec3& place, ModelResult& result) {
    PolygonMesh mesh = {.maps = std::move(file.maps), .normals = std::move(file.normals)};
    for (Vec3& normal : mesh.normals) {
        normal = TransformedNormal(normal, toSystem);
    }
    const bool usesGroups = mesh.normals.empty() && file.smoothing;
    std::vector<int> scratch(file.positions.size(), -1);
    for (ObjObject& object : file.objects) {
        mesh.corners = std::move(object.corners);
        mesh.polygons = std::move(object.polygons);
        const std::optional<std::vector<int>> used = RenumberPositions(mesh.corners, scratch);
        if (!used) {
            return false;
        }
        mesh.positions.clear();
        ScanOrigin origin = OriginOfObject(file.origin, file.positions[used->front()]);
        for (const int position : *used) {
            mesh.positions.push_back(
                Transformed(RelativeToOrigin(origin, file.positions[position]), toSystem));
        }
        for (PolygonCorner& corner : mesh.corners) {
            if (corner.map >= static_cast<int>(mesh.maps.size())) {
                corner.map = -1;
                AddRemark(result, "Faces name map coordinates that the file doesn't have.");
            }
            if (corner.normal >= static_cast<int>(mesh.normals.size())) {
                corner.normal = -1;
            }
        }
        for (MeshPolygon& polygon : mesh.polygons) {
            polygon.material = materialIds[polygon.material + 1];
        }
        if (usesGroups && std::ssize(mesh.polygons) <= mostFlatFaces) {
            SmoothByGroups(mesh, object.smoothing);
        }
        PolygonObject built = *BuildPolygonObject(mesh);
        for (size_t i = 0; !file.colours.empty() && i < built.sources.size(); i++) {
            SetVertexColour(built.object.vertices[i], ColourOf(file, (*used)[built.sources[i]]));
        }
        ModelSceneAddObject(result.scene, ObjectName(object.name, result.scene.nodes.size()),
                            std::move(built.object))
            .position = PlaceOfScan(origin, FileAxes::YUp) + place;
    }
    return true;
}

} // namespace

ModelResult ReadObjFile(const ModelSource& source, bool usePositionComment) {
    std::string storage;
    ObjFile file;
    if (const int line = ReadLines(file, ModelText(source.bytes, storage))) {
        return RefuseModel("Error on .obj file. Line " + std::to_string(line) +
                           " lacks the numbers that it needs.");
    }
    ModelResult result;
    const Mat4 toSystem = ComposeMatrix(usePositionComment ? file.placementOffset : Vec3()) *
                          FileToSystem(FileAxes::YUp);
    const Vec3 place = usePositionComment ? PlaceOfScan(file.offsetOrigin, FileAxes::YUp) : Vec3();
    if (!AddObjects(file, ReadMaterials(file, source, result), toSystem, place, result)) {
        return RefuseModel("Error on .obj file. A face names a vertex that is not among its " +
                           std::to_string(file.positions.size()) + ".");
    }
    if (!file.objects.empty()) {
        RemarkOnColours(file.colours, result);
    } else if (!file.positions.empty()) {
        Object3D cloud;
        for (size_t i = 0; i < file.positions.size(); i++) {
            AddCloudPoint(cloud, RelativeToOrigin(file.origin, file.positions[i]),
                          ColourOf(file, i));
        }
        ModelSceneAddObject(result.scene, ObjectName(file.name, 0), std::move(cloud), toSystem)
            .position = PlaceOfScan(file.origin, FileAxes::YUp) + place;
    }
    if (file.hasLines) {
        AddRemark(result, linesLeftOut);
    }
    if (file.hasCurves) {
        AddRemark(result, "Free-form curves and surfaces are not read.");
    }
    return result;
}
