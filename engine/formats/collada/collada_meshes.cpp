#include <algorithm>

#include "engine/formats/collada/collada_document.h"
#include "engine/formats/model/model_axes.h"

namespace {

constexpr unsigned largestOffset = 1024;

// Values that corners name by their numbers: map coordinates or normals.
struct CornerValues {
    size_t offset = 0;        // of the number within a corner's
    int first = 0, count = 0; // where the values stand in the mesh

    int IndexOf(int number) const { return number >= 0 && number < count ? first + number : -1; }
};

// How the lists of one element name their corners.
struct CornerLayout {
    size_t stride = 1, positionOffset = 0;
    CornerValues maps, normals;
};

struct MeshBuild {
    PolygonMesh mesh;
    // Where each source stands in the mesh.
    std::map<const ColladaSource*, int> firstMaps, firstNormals;
};

size_t OffsetOf(pugi::xml_node input) {
    return std::min(input.attribute("offset").as_uint(), largestOffset);
}

// Each source is taken into the mesh once.
template <class Value, class ReadValue>
CornerValues ReadValues(ColladaDocument& document, pugi::xml_node own, pugi::xml_node ofVertices,
                        size_t positionOffset, std::map<const ColladaSource*, int>& firsts,
                        std::vector<Value>& values, ReadValue read) {
    const ColladaSource& source = SourceOfInput(document, own ? own : ofVertices);
    const auto [first, isNew] = firsts.try_emplace(&source, static_cast<int>(values.size()));
    for (int i = 0; isNew && i < source.Count(); i++) {
        values.push_back(read(source, i));
    }
    return {own ? OffsetOf(own) : positionOffset, first->second, source.Count()};
}

CornerLayout ReadLayout(ColladaDocument& document, pugi::xml_node element, pugi::xml_node vertices,
                        MeshBuild& build) {
    CornerLayout layout = {.positionOffset = OffsetOf(FindInput(element, "VERTEX"))};
    for (const pugi::xml_node input : element.children("input")) {
        layout.stride = std::max(layout.stride, OffsetOf(input) + 1);
    }
    if (FindInput(element, "COLOR") || FindInput(vertices, "COLOR")) {
        AddRemark(document.result, vertexColoursLeftOut);
    }
    layout.maps =
        ReadValues(document, FindInput(element, "TEXCOORD"), FindInput(vertices, "TEXCOORD"),
                   layout.positionOffset, build.firstMaps, build.mesh.maps,
                   [](const ColladaSource& source, int i) {
                       return FlipMap({source.At(i, 0), source.At(i, 1)});
                   });
    layout.normals =
        ReadValues(document, FindInput(element, "NORMAL"), FindInput(vertices, "NORMAL"),
                   layout.positionOffset, build.firstNormals, build.mesh.normals,
                   [](const ColladaSource& source, int i) {
                       Vec3 normal = {source.At(i, 0), source.At(i, 1), source.At(i, 2)};
                       Vec3Normalize(normal);
                       return normal;
                   });
    return layout;
}

std::vector<PolygonCorner> CornersOf(pugi::xml_node list, const CornerLayout& layout) {
    const std::vector<int> numbers = IntsOf(list);
    std::vector<PolygonCorner> corners;
    for (size_t i = 0; i + layout.stride <= numbers.size(); i += layout.stride) {
        corners.push_back({numbers[i + layout.positionOffset],
                           layout.maps.IndexOf(numbers[i + layout.maps.offset]),
                           layout.normals.IndexOf(numbers[i + layout.normals.offset])});
    }
    return corners;
}

// False: the list has fewer corners than its polygons.
bool AddPolygons(pugi::xml_node element, std::span<const PolygonCorner> corners, int material,
                 PolygonMesh& mesh) {
    const auto add = [&](std::span<const PolygonCorner> polygon) {
        mesh.corners.insert(mesh.corners.end(), polygon.begin(), polygon.end());
        mesh.polygons.push_back({static_cast<int>(polygon.size()), material});
    };
    const std::string_view kind = element.name();
    if (kind == "polygons") {
        add(corners);
    } else if (kind == "polylist") {
        for (const size_t count : IntsOf(element.child("vcount"))) {
            if (count > corners.size()) {
                return false;
            }
            add(corners.first(count));
            corners = corners.subspan(count);
        }
    } else {
        for (size_t i = 2; i < corners.size(); i += kind == "triangles" ? 3 : 1) {
            const size_t odd = kind == "tristrips" ? i % 2 : 0;
            add(std::array{corners[kind == "trifans" ? 0 : i - 2 + odd], corners[i - 1 - odd],
                           corners[i]});
        }
    }
    return true;
}

bool AddElement(ColladaDocument& document, pugi::xml_node element, int material, MeshBuild& build) {
    const CornerLayout layout =
        ReadLayout(document, element, element.parent().child("vertices"), build);
    for (pugi::xml_node list : element.children()) {
        if (list.name() == std::string_view("ph")) {
            AddRemark(document.result, "Holes in polygons are closed.");
            list = list.child("p");
        }
        if (list.name() == std::string_view("p") &&
            !AddPolygons(element, CornersOf(list, layout), material, build.mesh)) {
            return false;
        }
    }
    return true;
}

} // namespace

const ColladaMesh* ReadColladaMesh(ColladaDocument& document, pugi::xml_node geometry,
                                   bool isMirrored) {
    if (const auto known = document.meshes.find({geometry, isMirrored});
        known != document.meshes.end()) {
        return &known->second;
    }
    const pugi::xml_node meshElement = geometry.child("mesh");
    if (!meshElement) {
        AddRemark(document.result, geometry
                                       ? "Geometries that are no meshes are not read."
                                       : "The scene names a geometry that is not in the file.");
        return nullptr;
    }
    MeshBuild build;
    const ColladaSource& positions =
        SourceOfInput(document, FindInput(meshElement.child("vertices"), "POSITION"));
    Vec3 place;
    for (int i = 0; i < positions.Count(); i++) {
        const ExactPoint point = {positions.ExactAt(i, 0), positions.ExactAt(i, 1),
                                  positions.ExactAt(i, 2)};
        place = i == 0 ? FarPlaceOf(point) : place;
        build.mesh.positions.push_back(PointFrom(place, point));
    }

    std::vector<std::string_view> symbols;
    bool sound = true;
    for (const pugi::xml_node element : meshElement.children()) {
        const std::string_view kind = element.name(),
                               symbol = element.attribute("material").value();
        if (kind.starts_with("tri") || kind.starts_with("poly")) {
            const auto place = std::find(symbols.begin(), symbols.end(), symbol) - symbols.begin();
            if (place == std::ssize(symbols)) {
                symbols.push_back(symbol);
            }
            sound = sound && place < maximumModelMaterials &&
                    AddElement(document, element, static_cast<int>(place), build);
        } else if (kind.starts_with("line")) {
            AddRemark(document.result, linesLeftOut);
        }
    }
    if (isMirrored) {
        TurnMirroredPolygons(build.mesh);
    }
    std::optional<PolygonObject> built = sound ? BuildPolygonObject(build.mesh) : std::nullopt;
    if (!built) {
        document.result.reason = faceWithoutVertex;
        return nullptr;
    }
    return &(
        document.meshes[{geometry, isMirrored}] = {std::move(*built), std::move(symbols), place});
}
