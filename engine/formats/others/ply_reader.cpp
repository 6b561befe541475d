#include <algorithm>

#include "engine/formats/model/byte_reader.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/model/polygon_mesh.h"
#include "engine/formats/others/ply_files.h"
#include "engine/formats/others/point_clouds.h"
#include "platform/basics/convert.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"
#include "platform/files/path_names.h"

namespace {

enum class PlyType { Int8, UInt8, Int16, UInt16, Int32, UInt32, Float, Double, None };

// In the order of PlyType.
constexpr std::string_view typeNames[][2] = {
    {"char", "int8"}, {"uchar", "uint8"}, {"short", "int16"},   {"ushort", "uint16"},
    {"int", "int32"}, {"uint", "uint32"}, {"float", "float32"}, {"double", "float64"}};

// What a property means. The numbers of a record are collected in an array, in this order.
enum Role { x, y, z, nx, ny, nz, red, green, blue, u, v, picture, indices, cornerMaps, ignored };

constexpr std::pair<std::string_view, Role> roleNames[] = {{"x", x},
                                                           {"y", y},
                                                           {"z", z},
                                                           {"nx", nx},
                                                           {"ny", ny},
                                                           {"nz", nz},
                                                           {"red", red},
                                                           {"green", green},
                                                           {"blue", blue},
                                                           {"diffuse_red", red},
                                                           {"diffuse_green", green},
                                                           {"diffuse_blue", blue},
                                                           {"u", u},
                                                           {"v", v},
                                                           {"s", u},
                                                           {"t", v},
                                                           {"texture_u", u},
                                                           {"texture_v", v},
                                                           {"texnumber", picture},
                                                           {"vertex_indices", indices},
                                                           {"vertex_index", indices},
                                                           {"texture_vertex_indices", indices},
                                                           {"texcoord", cornerMaps}};

struct PlyProperty {
    Role role = ignored;
    PlyType type = PlyType::None;
    PlyType countType = PlyType::None; // of a list
};

struct PlyElement {
    std::string_view name;
    int count = 0;
    std::vector<PlyProperty> properties;

    const PlyProperty* Find(Role role) const {
        const auto found = std::find_if(properties.begin(), properties.end(),
                                        [role](const PlyProperty& p) { return p.role == role; });
        return found == properties.end() ? nullptr : &*found;
    }
};

struct PlyHeader {
    std::string_view format;
    std::vector<PlyElement> elements;
    std::vector<std::string> pictures;
};

PlyType TypeOfName(std::string_view name) {
    const auto found =
        std::find_if(std::begin(typeNames), std::end(typeNames),
                     [name](auto& names) { return names[0] == name || names[1] == name; });
    return static_cast<PlyType>(found - typeNames);
}

std::optional<PlyProperty> ParseProperty(std::string_view line) {
    PlyProperty property;
    std::string_view type = TakeWord(line);
    const bool isList = type == "list";
    if (isList) {
        property.countType = TypeOfName(TakeWord(line));
        type = TakeWord(line);
    }
    property.type = TypeOfName(type);
    if (property.type == PlyType::None || (isList && property.countType == PlyType::None)) {
        return std::nullopt;
    }
    const std::string_view name = TakeWord(line);
    for (const auto& [roleName, role] : roleNames) {
        if (name == roleName && isList == (role >= indices)) {
            property.role = role;
        }
    }
    return property;
}

// Leaves the text at the first byte of the data.
std::optional<PlyHeader> TakeHeader(std::string_view& text) {
    PlyHeader header;
    if (UpperCaseText(TrimBlanks(TakeLine(text))) != "PLY") {
        return std::nullopt;
    }
    while (!text.empty()) {
        std::string_view line = TakeLine(text);
        const std::string_view keyword = TakeWord(line);
        if (keyword == "end_header") {
            return header;
        }
        if (keyword == "format") {
            header.format = TakeWord(line);
        } else if (keyword == "comment" && TakeWord(line) == "TextureFile") {
            header.pictures.push_back(CleanModelTextLine(line));
        } else if (keyword == "element") {
            header.elements.push_back({TakeWord(line), TakeInt(line).value_or(-1)});
        } else if (keyword == "property") {
            const std::optional<PlyProperty> property = ParseProperty(line);
            if (!property || header.elements.empty()) {
                return std::nullopt;
            }
            header.elements.back().properties.push_back(*property);
        }
    }
    return std::nullopt;
}

// ---- Records

struct PlyData {
    ByteReader reader;
    bool isText = false;

    template <std::string_view take(std::string_view&)>
    std::string_view Take() {
        std::string_view text = TextOfBytes(reader.bytes.subspan(reader.position));
        const std::string_view taken = take(text);
        reader.position = reader.bytes.size() - text.size();
        return taken;
    }

    // Each record of a text has a line of its own. Some hold more than the header names.
    void EndRecord() {
        if (isText) {
            Take<TakeLine>();
        }
    }

    double Read(PlyType type) {
        if (isText) {
            std::string_view word = Take<TakeWord>();
            reader.failed = reader.failed || word.empty();
            return TakeDouble(word).value_or(NAN); // scanners write "nan" for unknown normals
        }
        switch (type) {
            case PlyType::Int8:
                return reader.Read<int8_t>();
            case PlyType::UInt8:
                return reader.Read<uint8_t>();
            case PlyType::Int16:
                return reader.Read<int16_t>();
            case PlyType::UInt16:
                return reader.Read<uint16_t>();
            case PlyType::Int32:
                return reader.Read<int32_t>();
            case PlyType::UInt32:
                return reader.Read<uint32_t>();
            case PlyType::Float:
                return reader.Read<float>();
            default:
                return reader.Read<double>();
        }
    }
};

struct PlyRecord {
    std::array<double, ignored + 1> numbers = {};
    std::vector<int> corners;
    std::vector<float> cornerMaps;

    Vec3 Vector(Role first) const {
        return {static_cast<float>(numbers[first]), static_cast<float>(numbers[first + 1]),
                static_cast<float>(numbers[first + 2])};
    }
    Vec2 Map() const { return {static_cast<float>(numbers[u]), static_cast<float>(numbers[v])}; }
};

void ReadRecord(PlyData& data, const PlyElement& element, PlyRecord& record) {
    record.corners.clear();
    record.cornerMaps.clear();
    for (const PlyProperty& property : element.properties) {
        if (property.countType == PlyType::None) {
            record.numbers[property.role] = data.Read(property.type);
            continue;
        }
        const int count = TruncateToInt(data.Read(property.countType));
        data.reader.failed = data.reader.failed || !data.reader.Holds(count, 1);
        for (int i = 0; i < count && !data.reader.failed; i++) {
            const double value = data.Read(property.type);
            if (property.role == indices) {
                record.corners.push_back(TruncateToInt(value));
            } else if (property.role == cornerMaps) {
                record.cornerMaps.push_back(static_cast<float>(value));
            }
        }
    }
    data.EndRecord();
}

template <typename Use>
void ReadElement(PlyData& data, const PlyElement& element, Use use) {
    PlyRecord record;
    for (int i = 0; i < element.count && !element.properties.empty() && !data.reader.failed; i++) {
        ReadRecord(data, element, record);
        use(record);
    }
}

// ---- The model

struct PlyModel {
    ScanOrigin origin;
    PolygonMesh mesh;
    std::vector<Vec3> normals, colours; // of each position, or none
    std::vector<Vec2> vertexMaps;       // the same
    std::vector<Vec2> textureVertices;
    std::vector<int> textureCorners;
};

void ReadVertices(PlyData& data, const PlyElement& element, PlyModel& model) {
    const Mat4 toSystem = FileToSystem(FileAxes::YUp);
    const PlyProperty* colour = element.Find(red);
    const bool hasNormals = element.Find(nx), hasMaps = element.Find(u);
    const PlyType colourType = colour ? colour->type : PlyType::None;
    const float colourScale = colourType >= PlyType::Float    ? 1
                              : colourType == PlyType::UInt16 ? 1 / 65535.0f
                                                              : 1 / 255.0f;
    ReadElement(data, element, [&](const PlyRecord& record) {
        const Vec3 position = RelativeToOrigin(
            model.origin, {record.numbers[x], record.numbers[y], record.numbers[z]});
        model.mesh.positions.push_back(Transformed(position, toSystem));
        if (hasNormals) {
            const Vec3 normal = Transformed(record.Vector(nx), toSystem);
            model.normals.push_back(std::isfinite(Vec3LengthSquared(normal)) ? normal : Vec3());
        }
        if (colour) {
            model.colours.push_back(record.Vector(red) * colourScale);
        }
        if (hasMaps) {
            model.vertexMaps.push_back(FlipMap(record.Map()));
        }
    });
}

void ReadFaces(PlyData& data, const PlyElement& element, PolygonMesh& mesh) {
    ReadElement(data, element, [&](const PlyRecord& record) {
        const bool mapped = record.cornerMaps.size() == 2 * record.corners.size();
        for (size_t i = 0; i < record.corners.size(); i++) {
            mesh.corners.push_back(
                {record.corners[i], mapped ? static_cast<int>(mesh.maps.size()) : -1});
            if (mapped) {
                mesh.maps.push_back(
                    FlipMap({record.cornerMaps[2 * i], record.cornerMaps[2 * i + 1]}));
            }
        }
        mesh.polygons.push_back(
            {static_cast<int>(record.corners.size()),
             TruncateToRange(record.numbers[picture], -1, maximumModelMaterials)});
    });
}

// A negative number ends a strip.
void ReadStrips(PlyData& data, const PlyElement& element, PolygonMesh& mesh) {
    ReadElement(data, element, [&](const PlyRecord& record) {
        const std::vector<int>& strip = record.corners;
        for (size_t i = 0, length = 0; i < strip.size(); i++) {
            length = strip[i] < 0 ? 0 : length + 1;
            if (length >= 3) {
                const size_t odd = length % 2;
                mesh.corners.insert(mesh.corners.end(),
                                    {{strip[i - 1 - odd]}, {strip[i - 2 + odd]}, {strip[i]}});
                mesh.polygons.push_back({3});
            }
        }
    });
}

void ReadElements(PlyData& data, const PlyHeader& header, PlyModel& model, ModelResult& result) {
    for (const PlyElement& element : header.elements) {
        data.reader.failed = data.reader.failed || element.count < 0;
        if (element.name == "vertex" && model.mesh.positions.empty()) {
            ReadVertices(data, element, model);
        } else if (element.name == "face") {
            ReadFaces(data, element, model.mesh);
        } else if (element.name == "tristrips") {
            ReadStrips(data, element, model.mesh);
        } else if (element.name.ends_with("texture_vertex")) {
            // In these, v runs down.
            ReadElement(data, element, [&](const PlyRecord& record) {
                model.textureVertices.push_back(record.Map());
            });
        } else if (element.name.ends_with("texture_face")) {
            ReadElement(data, element, [&](const PlyRecord& record) {
                model.textureCorners.insert(model.textureCorners.end(), record.corners.begin(),
                                            record.corners.end());
            });
        } else {
            ReadElement(data, element, [](const PlyRecord&) {});
            if (element.count > 0) {
                AddRemark(result, "The elements \"" + ModelName(element.name) + "\" are not read.");
            }
        }
    }
}

// Of the three ways to give map coordinates, one is left in the mesh.
void ChooseMaps(PlyModel& model) {
    PolygonMesh& mesh = model.mesh;
    if (model.textureCorners.size() == mesh.corners.size()) {
        mesh.maps = std::move(model.textureVertices);
        for (size_t i = 0; i < mesh.corners.size(); i++) {
            mesh.corners[i].map = model.textureCorners[i];
        }
    } else if (mesh.maps.empty() && !model.vertexMaps.empty()) {
        mesh.maps = std::move(model.vertexMaps);
        for (PolygonCorner& corner : mesh.corners) {
            corner.map = corner.position;
        }
    }
}

Vec4 ColourOf(const PlyModel& model, size_t position) {
    const Vec3 colour = model.colours.empty() ? Vec3{1, 1, 1} : model.colours[position];
    return {colour.x, colour.y, colour.z, 1};
}

void AddCloud(const PlyModel& model, const ModelSource& source, ModelScene& scene) {
    Object3D cloud;
    cloud.vertices.reserve(model.mesh.positions.size());
    for (size_t i = 0; i < model.mesh.positions.size(); i++) {
        AddCloudPoint(cloud, model.mesh.positions[i], ColourOf(model, i)).normal =
            model.normals.empty() ? Vec3() : model.normals[i];
    }
    ModelSceneAddObject(scene, "Object PLY Point Cloud", std::move(cloud)).position =
        PlaceOfScan(model.origin, FileAxes::YUp);
    const std::string associated = WithExtension(source.fileName, "obj");
    if (ReadSideFile(source, associated)) {
        ModelSceneAddObject(scene, associatedObjName, Object3D()).linkedFile = associated;
    }
}

} // namespace

ModelResult ReadPlyFile(const ModelSource& source) {
    std::string_view text = TextOfBytes(source.bytes);
    std::optional<PlyHeader> header = TakeHeader(text);
    if (!header) {
        return RefuseModel("The file has no sound PLY header.");
    }
    PlyData data = {{BytesOfText(text), header->format == "binary_big_endian"},
                    header->format == "ascii"};
    if (!data.isText && !data.reader.bigEndian && header->format != "binary_little_endian") {
        return RefuseModel("The PLY format \"" + ModelName(header->format) + "\" is not known.");
    }
    ModelResult result;
    PlyModel model;
    ReadElements(data, *header, model, result);
    if (data.reader.failed) {
        return RefuseModel(fileCutShort);
    }
    if (model.mesh.corners.empty()) {
        AddCloud(model, source, result.scene);
        return result;
    }

    const bool guessesPicture = header->pictures.empty() && !model.textureCorners.empty();
    if (guessesPicture) {
        header->pictures = {source.fileName.substr(0, source.fileName.rfind('.')) + "_0.jpg"};
    }
    for (size_t i = 0; i < header->pictures.size(); i++) {
        ModelSceneAddTexture(result.scene, static_cast<int>(i), header->pictures[i]).isGuessed =
            guessesPicture;
    }
    ChooseMaps(model);
    std::optional<PolygonObject> built = BuildPolygonObject(model.mesh);
    if (!built) {
        return RefuseModel(faceWithoutVertex);
    }
    RemarkOnColours(model.colours, result);
    for (size_t i = 0; !model.colours.empty() && i < built->sources.size(); i++) {
        SetVertexColour(built->object.vertices[i], ColourOf(model, built->sources[i]));
    }
    ModelSceneAddObject(result.scene, "Object PLY", std::move(built->object)).position =
        PlaceOfScan(model.origin, FileAxes::YUp);
    return result;
}
