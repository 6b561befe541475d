#include "engine/formats/others/point_clouds.h"

#include <algorithm>
#include <cmath>

#include "engine/formats/model/byte_reader.h"
#include "engine/mesh/normals.h"
#include "platform/basics/random.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr float samePlace = 0.00001f;
constexpr float largestSpacing = 10000;
constexpr Vec3 triangleCorners[] = {{1, 0, 0}, {-0.5f, 0.8660254f, 0}, {-0.5f, -0.8660254f, 0}};

struct CloudPoint {
    Vec3 position;
    Vec2 map;
    int picture = 0;
};

// From the first point to its nearest neighbour.
float Spacing(const std::vector<CloudPoint>& points) {
    float spacing = largestSpacing;
    for (const CloudPoint& point : points) {
        const float distance = Vec3Length(point.position - points[0].position);
        if (distance > samePlace && distance < spacing) {
            spacing = distance;
        }
    }
    return spacing;
}

Object3D TrianglesOfPoints(const std::vector<CloudPoint>& points) {
    const int count = static_cast<int>(points.size());
    const float radius = 2 * Spacing(points);
    Object3D object;
    AllocateVerticesAndFaces(object, 3 * count, 2 * count);
    RandomGenerator random;
    const auto angle = [&] { return static_cast<float>(NextRandom(random) % 360); };
    for (int i = 0; i < count; i++) {
        Mat4 turn;
        Mat4RotateEulerDegreesVec(turn, {angle(), angle(), angle()});
        for (int corner = 0; corner < 3; corner++) {
            ObjectVertex& vertex = object.vertices[3 * i + corner];
            SetPosition(vertex,
                        points[i].position + Transformed(triangleCorners[corner] * radius, turn));
            vertex.u = points[i].map.x;
            vertex.v = points[i].map.y;
        }
        SetFaceIndices(object.faces[2 * i], 3 * i, 3 * i + 1, 3 * i + 2);
        SetFaceIndices(object.faces[2 * i + 1], 3 * i, 3 * i + 2, 3 * i + 1);
        object.faces[2 * i].nt = object.faces[2 * i + 1].nt =
            static_cast<int16_t>(points[i].picture);
    }
    ComputeVertexNormals(object);
    return object;
}

} // namespace

Vec3 RelativeToOrigin(ScanOrigin& origin, const ExactPoint& point) {
    if (!origin.place) {
        origin.place = FarPlaceOf(point, origin.far);
    }
    return PointFrom(*origin.place, point);
}

std::optional<ExactPoint> TakeExactPoint(std::string_view& line) {
    const std::optional<double> x = TakeDouble(line), y = TakeDouble(line), z = TakeDouble(line);
    return x && y && z ? std::optional(ExactPoint{*x, *y, *z}) : std::nullopt;
}

std::optional<Vec3> TakeRelativePoint(ScanOrigin& origin, std::string_view& line) {
    const std::optional<ExactPoint> point = TakeExactPoint(line);
    return point ? std::optional(RelativeToOrigin(origin, *point)) : std::nullopt;
}

ScanOrigin OriginOfObject(const ScanOrigin& ofFile, const ExactPoint& firstPoint) {
    ScanOrigin nearby = ofFile;
    const Vec3 way = RelativeToOrigin(nearby, firstPoint);
    const bool isFar = std::max({std::abs(way.x), std::abs(way.y), std::abs(way.z)}) > farForMeshes;
    return isFar ? ScanOrigin{FarPlaceOf(firstPoint)} : nearby;
}

Vec3 PlaceOfScan(const ScanOrigin& origin, FileAxes axes) {
    return Transformed(origin.place.value_or(Vec3()), FileToSystem(axes));
}

void RemarkOnColours(std::span<const Vec3> colours, ModelResult& result) {
    constexpr float white = 0.999f;
    if (std::ranges::any_of(colours, [](const Vec3& colour) {
            return std::min({colour.x, colour.y, colour.z}) < white;
        })) {
        AddRemark(result, vertexColoursLeftOut);
    }
}

ObjectVertex& AddCloudPoint(Object3D& cloud, const Vec3& position, const Vec4& colour) {
    ObjectVertex& vertex = cloud.vertices.emplace_back();
    SetPosition(vertex, position);
    SetVertexColour(vertex, colour);
    return vertex;
}

ModelResult ImportPointCloud(const ModelSource& source) {
    ByteReader reader = {source.bytes};
    int count = reader.Read<int32_t>();
    const bool isSequence = count < 0;
    const int pictureCount = isSequence ? reader.Read<int32_t>() : 1;
    count = isSequence ? reader.Read<int32_t>() : count;
    if (reader.failed || !reader.Holds(count, isSequence ? 24 : 20) || pictureCount < 0 ||
        pictureCount > maximumModelMaterials) {
        return RefuseModel(fileCutShort);
    }
    if (count > maximumModelElements / 3) {
        return RefuseModel(modelTooLarge);
    }

    std::vector<CloudPoint> points;
    for (int i = 0; i < count; i++) {
        const CloudPoint point = {reader.ReadVec3(), FlipMap(reader.ReadVec2()),
                                  isSequence ? reader.Read<int32_t>() : 0};
        if (Vec3Length(point.position) > samePlace) {
            points.push_back(point);
        }
    }
    ModelResult result;
    const std::string title = source.fileName.substr(0, source.fileName.rfind('.'));
    for (int i = 0; i < pictureCount; i++) {
        ModelSceneAddTexture(result.scene, i,
                             isSequence ? title + std::to_string(i) + ".tga" : title + ".png");
    }
    ModelSceneAddObject(result.scene, "PointCloud", TrianglesOfPoints(points));
    return result;
}
