#include "engine/formats/fbx/fbx_geometry.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "engine/formats/fbx/fbx_transforms.h"
#include "engine/formats/model/model_axes.h"
#include "platform/jobs/jobs.h"

namespace {

// ---- Reading

// What the values of a layer belong to.
enum class Mapping { None, Corner, Point, Polygon, All };

Mapping MappingOf(const FbxNode& layer, Mapping usual) {
    const std::string_view name = FbxChildText(layer, "MappingInformationType");
    if (name == "ByPolygonVertex") {
        return Mapping::Corner;
    }
    if (name.starts_with("ByVert") || name == "ByControlPoint") {
        return Mapping::Point;
    }
    if (name == "ByPolygon") {
        return Mapping::Polygon;
    }
    return name == "AllSame" ? Mapping::All : name.empty() ? usual : Mapping::None;
}

// The one that the mesh's pictures ask for, else the first.
const FbxNode& FindUvLayer(const FbxMeshEntry& entry) {
    for (const FbxNode& child : entry.node->children) {
        if (child.name == "LayerElementUV" && !entry.uvSet.empty() &&
            FbxChildText(child, "Name") == entry.uvSet) {
            return child;
        }
    }
    return FbxChild(*entry.node, "LayerElementUV");
}

// Unpacking or parsing these is most of the time that a large file takes.
struct MeshArrays {
    std::optional<std::vector<double>> vertices;
    std::optional<std::vector<float>> uvs;
    std::optional<std::vector<int32_t>> corners, uvIndices, materials, textureIds;
    // Without these, normals are computed.
    std::vector<float> normals;
    std::vector<int32_t> normalIndices;
};

std::optional<MeshArrays> ReadMeshArrays(const FbxNode& node, const FbxNode& uvLayer) {
    const FbxNode& materialLayer = FbxChild(node, "LayerElementMaterial");
    const FbxNode& textureLayer = FbxChild(node, "LayerElementTexture");
    const FbxNode& normalLayer = FbxChild(node, "LayerElementNormal");
    MeshArrays arrays;
    const std::function<void()> readers[] = {
        [&] { arrays.vertices = ReadFbxArray<double>(FbxChild(node, "Vertices")); },
        [&] { arrays.corners = ReadFbxArray<int32_t>(FbxChild(node, "PolygonVertexIndex")); },
        [&] { arrays.uvs = ReadFbxArray<float>(FbxChild(uvLayer, "UV")); },
        [&] { arrays.uvIndices = ReadFbxArray<int32_t>(FbxChild(uvLayer, "UVIndex")); },
        [&] {
            arrays.normals = ReadFbxArray<float>(FbxChild(normalLayer, "Normals"))
                                 .value_or(std::vector<float>());
        },
        [&] {
            arrays.normalIndices = ReadFbxArray<int32_t>(FbxChild(normalLayer, "NormalsIndex"))
                                       .value_or(std::vector<int32_t>());
        },
        [&] { arrays.materials = ReadFbxArray<int32_t>(FbxChild(materialLayer, "Materials")); },
        [&] { arrays.textureIds = ReadFbxArray<int32_t>(FbxChild(textureLayer, "TextureId")); }};
    ParallelFor(std::size(readers), 1, [&](int reader, int) { readers[reader](); });
    if (!arrays.vertices || !arrays.corners || !arrays.uvs || !arrays.uvIndices ||
        !arrays.materials || !arrays.textureIds) {
        return std::nullopt;
    }
    return arrays;
}

std::vector<Vec3> VectorsOf(const std::vector<float>& numbers) {
    std::vector<Vec3> vectors(numbers.size() / 3);
    for (size_t i = 0; i < vectors.size(); i++) {
        vectors[i] = {numbers[3 * i], numbers[3 * i + 1], numbers[3 * i + 2]};
    }
    return vectors;
}

// The last corner of a polygon has its bits inverted.
void ReadFbxPolygonVertexIndex(const std::vector<int32_t>& indices, PolygonMesh& mesh) {
    mesh.corners.reserve(indices.size());
    mesh.polygons.reserve(indices.size() / 3);
    int cornerCount = 0;
    for (const int32_t& index : indices) {
        mesh.corners.push_back({index < 0 ? ~index : index, -1});
        cornerCount++;
        if (index < 0 || &index == &indices.back()) {
            mesh.polygons.push_back({cornerCount, 0});
            cornerCount = 0;
        }
    }
}

// Gives each corner the number of its value in a layer that has so many; -1: it has none.
void NumberCorners(const FbxNode& layer, const std::vector<int32_t>& indices, size_t valueCount,
                   int PolygonCorner::*number, PolygonMesh& mesh) {
    const Mapping mapping = MappingOf(layer, Mapping::Corner);
    if (mapping == Mapping::None || valueCount == 0) {
        return;
    }
    const bool isDirect =
        indices.empty() || FbxChildText(layer, "ReferenceInformationType") == "Direct";
    size_t corner = 0;
    for (size_t polygon = 0; polygon < mesh.polygons.size(); polygon++) {
        for (int i = 0; i < mesh.polygons[polygon].cornerCount; i++, corner++) {
            size_t value = mapping == Mapping::Corner    ? corner
                           : mapping == Mapping::Point   ? mesh.corners[corner].position
                           : mapping == Mapping::Polygon ? polygon
                                                         : 0;
            if (!isDirect) {
                value = value < indices.size() ? indices[value] : valueCount;
            }
            mesh.corners[corner].*number = value < valueCount ? static_cast<int>(value) : -1;
        }
    }
}

void ReadFbxUV(const FbxNode& layer, const MeshArrays& arrays, PolygonMesh& mesh) {
    const std::vector<float>& numbers = *arrays.uvs;
    mesh.maps.resize(numbers.size() / 2);
    for (size_t i = 0; i < mesh.maps.size(); i++) {
        mesh.maps[i] = FlipMap({numbers[2 * i], numbers[2 * i + 1]});
    }
    NumberCorners(layer, *arrays.uvIndices, mesh.maps.size(), &PolygonCorner::map, mesh);
}

// The last number of a list that is too short serves the polygons behind it.
int NumberOfPolygon(const std::vector<int32_t>& numbers, Mapping mapping, size_t polygon) {
    return numbers[mapping == Mapping::All ? 0 : std::min(polygon, numbers.size() - 1)];
}

void ReadFbxMaterialIndices(const FbxNode& node, const MeshArrays& arrays, FbxGeometry& geometry) {
    const Mapping materials = MappingOf(FbxChild(node, "LayerElementMaterial"), Mapping::Polygon);
    const Mapping textures = MappingOf(FbxChild(node, "LayerElementTexture"), Mapping::Polygon);
    for (size_t i = 0; i < geometry.mesh.polygons.size(); i++) {
        if (!arrays.materials->empty()) {
            geometry.mesh.polygons[i].material = NumberOfPolygon(*arrays.materials, materials, i);
        }
        if (!arrays.textureIds->empty() && textures != Mapping::None) {
            geometry.textureIds.push_back(NumberOfPolygon(*arrays.textureIds, textures, i));
        }
    }
}

// Polygons that are marked as holes are no faces.
void RemoveHoles(const FbxNode& node, FbxGeometry& geometry) {
    const FbxNode& layer = FbxChild(node, "LayerElementHole");
    const auto marks = ReadFbxArray<int32_t>(FbxChild(layer, "Hole"));
    if (!marks || MappingOf(layer, Mapping::Polygon) != Mapping::Polygon) {
        return;
    }
    const auto isHole = [&](size_t polygon) {
        return polygon < marks->size() && (*marks)[polygon] != 0;
    };
    PolygonMesh& mesh = geometry.mesh;
    auto corner = mesh.corners.begin(), keptCorner = corner;
    size_t kept = 0;
    for (size_t i = 0; i < mesh.polygons.size(); i++) {
        const auto end = corner + mesh.polygons[i].cornerCount;
        if (!isHole(i)) {
            keptCorner = std::copy(corner, end, keptCorner);
            mesh.polygons[kept] = mesh.polygons[i];
            if (!geometry.textureIds.empty()) {
                geometry.textureIds[kept] = geometry.textureIds[i];
            }
            kept++;
        }
        corner = end;
    }
    mesh.corners.erase(keptCorner, mesh.corners.end());
    mesh.polygons.resize(kept);
    geometry.textureIds.resize(std::min(kept, geometry.textureIds.size()));
}

bool ReadFbxClusterWeights(const FbxImportState& state, int cluster, FbxGeometry& geometry) {
    const FbxNode& node = *state.clusters[cluster].node;
    const auto points = ReadFbxArray<int32_t>(FbxChild(node, "Indexes"));
    const auto weights = ReadFbxArray<float>(FbxChild(node, "Weights"));
    if (!points || !weights) {
        return false;
    }
    for (size_t i = 0; i < std::min(points->size(), weights->size()); i++) {
        const int point = (*points)[i];
        const float weight = (*weights)[i];
        if (point >= 0 && point < std::ssize(geometry.mesh.positions) && weight > 0 &&
            std::isfinite(weight)) {
            geometry.influences.push_back({point, cluster, weight});
        }
    }
    return std::ssize(geometry.influences) <= maximumModelElements;
}

// ---- Building

// Each normal turns with its corner's point, so those that several points share become several.
void TurnNormals(const std::vector<Mat4>& matrixOfPoint, PolygonMesh& mesh) {
    std::vector<Vec3> turned;
    for (PolygonCorner& corner : mesh.corners) {
        if (corner.normal >= 0 && static_cast<size_t>(corner.position) < matrixOfPoint.size()) {
            turned.push_back(
                TransformedNormal(mesh.normals[corner.normal], matrixOfPoint[corner.position]));
            corner.normal = static_cast<int>(turned.size()) - 1;
        }
    }
    mesh.normals = std::move(turned);
}

// Moves the control points and the normals, and returns whether that mirrors them. Points that no
// cluster moves stand where the model does.
bool PlacePoints(const FbxImportState& state, int slot, const FbxGeometry& geometry,
                 const FbxMeshPose& pose, PolygonMesh& mesh) {
    const Mat4 geometric = FbxGeometricMatrix(state.slots[slot].transform);
    const Mat4 rigid = geometric * pose.world[slot] * pose.toObject;
    if (geometry.influences.empty()) {
        for (Vec3& point : mesh.positions) {
            point = Transformed(point, rigid);
        }
        for (Vec3& normal : mesh.normals) {
            normal = TransformedNormal(normal, rigid);
        }
        return Mirrors(rigid);
    }
    std::map<int, Mat4> clusterMatrices;
    const auto matrixOf = [&](int index) -> const Mat4& {
        const auto [found, isNew] = clusterMatrices.try_emplace(index);
        if (isNew) {
            const FbxCluster& cluster = state.clusters[index];
            found->second =
                geometric * cluster.transform * pose.world[cluster.model] * pose.toObject;
        }
        return found->second;
    };
    std::vector<Mat4> blended(mesh.positions.size(), rigid);
    auto influence = geometry.influences.begin();
    for (int i = 0; i < std::ssize(mesh.positions); i++) {
        Mat4 sum = {{0}};
        float weight = 0;
        for (; influence != geometry.influences.end() && influence->point == i; ++influence) {
            const Mat4& matrix = matrixOf(influence->cluster);
            for (int j = 0; j < 16; j++) {
                sum[j] += matrix[j] * influence->weight;
            }
            weight += influence->weight;
        }
        for (int j = 0; weight > 0 && j < 16; j++) {
            blended[i][j] = sum[j] / weight;
        }
        mesh.positions[i] = Transformed(mesh.positions[i], blended[i]);
    }
    TurnNormals(blended, mesh);
    return Mirrors(clusterMatrices.begin()->second);
}

// Each polygon keeps its first corner, and so its triangles.
void TurnPolygonsRound(PolygonMesh& mesh) {
    auto first = mesh.corners.begin();
    for (const MeshPolygon& polygon : mesh.polygons) {
        std::reverse(first + 1, first + polygon.cornerCount);
        first += polygon.cornerCount;
    }
}

// A texture may repeat or shift its picture, which only the map coordinates can tell here.
void MoveMaps(PolygonMesh& mesh, std::span<PolygonCorner> corners, const FbxTextureEntry& texture) {
    if (texture.translation == Vec3() && texture.scaling.x == 1 && texture.scaling.y == 1) {
        return;
    }
    for (PolygonCorner& corner : corners) {
        if (corner.map >= 0) {
            const Vec2 map = FlipMap(mesh.maps[corner.map]);
            corner.map = static_cast<int>(mesh.maps.size());
            mesh.maps.push_back(FlipMap({map.x * texture.scaling.x + texture.translation.x,
                                         map.y * texture.scaling.y + texture.translation.y}));
        }
    }
}

void AssignMaterials(const FbxImportState& state, const FbxModelSlot& slot,
                     const FbxGeometry& geometry, const FbxMaterialIds& ids, PolygonMesh& mesh) {
    std::span<PolygonCorner> corners = mesh.corners;
    for (size_t i = 0; i < mesh.polygons.size(); i++) {
        MeshPolygon& polygon = mesh.polygons[i];
        const FbxLook look =
            LookOfPolygon(state, slot, polygon.material,
                          geometry.textureIds.empty() ? -1 : geometry.textureIds[i]);
        polygon.material = MaterialIdOfLook(ids, look);
        if (look.texture >= 0) {
            MoveMaps(mesh, corners.first(polygon.cornerCount), state.textures[look.texture]);
        }
        corners = corners.subspan(polygon.cornerCount);
    }
}

} // namespace

std::optional<FbxGeometry> ReadFbxGeometry(const FbxImportState& state, const FbxMeshEntry& entry) {
    const FbxNode& node = *entry.node;
    const FbxNode& uvLayer = FindUvLayer(entry);
    const std::optional<MeshArrays> arrays = ReadMeshArrays(node, uvLayer);
    if (!arrays) {
        return std::nullopt;
    }
    FbxGeometry geometry;
    const std::vector<double>& vertices = *arrays->vertices;
    for (size_t i = 0; i + 2 < vertices.size(); i += 3) {
        const ExactPoint point = {vertices[i], vertices[i + 1], vertices[i + 2]};
        geometry.place = i == 0 && entry.skins.empty() ? FarPlaceOf(point) : geometry.place;
        geometry.mesh.positions.push_back(PointFrom(geometry.place, point));
    }
    ReadFbxPolygonVertexIndex(*arrays->corners, geometry.mesh);
    ReadFbxUV(uvLayer, *arrays, geometry.mesh);
    geometry.mesh.normals = VectorsOf(arrays->normals);
    NumberCorners(FbxChild(node, "LayerElementNormal"), arrays->normalIndices,
                  geometry.mesh.normals.size(), &PolygonCorner::normal, geometry.mesh);
    ReadFbxMaterialIndices(node, *arrays, geometry);
    RemoveHoles(node, geometry);
    for (const int skin : entry.skins) {
        for (const int cluster : state.skins[skin]) {
            if (state.clusters[cluster].model >= 0 &&
                !ReadFbxClusterWeights(state, cluster, geometry)) {
                return std::nullopt;
            }
        }
    }
    std::ranges::stable_sort(geometry.influences, {}, &FbxInfluence::point);
    return geometry;
}

std::optional<PolygonObject> BuildFbxGeometryObject(const FbxImportState& state, int slot,
                                                    const FbxGeometry& geometry,
                                                    const FbxMaterialIds& materials,
                                                    const FbxMeshPose& pose) {
    PolygonMesh mesh = geometry.mesh;
    AssignMaterials(state, state.slots[slot], geometry, materials, mesh);
    if (PlacePoints(state, slot, geometry, pose, mesh)) {
        TurnPolygonsRound(mesh);
    }
    const auto isFinite = [](const Vec3& p) { return std::isfinite(p.x + p.y + p.z); };
    if (!std::ranges::all_of(mesh.positions, isFinite)) {
        return std::nullopt;
    }
    return BuildPolygonObject(mesh);
}
