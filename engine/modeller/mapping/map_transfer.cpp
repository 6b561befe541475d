#include "engine/modeller/mapping/map_transfer.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "engine/geometry/perpendicular_feet.h"
#include "engine/math/segments.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/vertex_places.h"

namespace {

constexpr int faceGrain = 256;

struct SurfacePoint {
    int face = -1; // -1: none
    Vec3 place;
};

struct Transfer {
    std::unique_ptr<Object3D> source; // calculated positions are the stored ones; tags are charts
    float reach = 0;                  // how far the two surfaces may lie apart
    std::vector<float> chartSizes;    // their areas, by the tags
    float smallChart = 0;             // larger ones can't vanish between the other mesh's faces
};

// The nearest point of the source along the normal, once for each face that meets there.
using SurfacePoints = std::array<SurfacePoint, 6>;

SurfacePoints PointsUnder(const Transfer& transfer, const Vec3& position, const Vec3& normal) {
    constexpr float sameOfReach = 0.002f;
    const Vec3 way = normal * transfer.reach;
    std::vector<FaceMeeting> hits =
        FindFacesOnSegment(*transfer.source, position - way, position + way);
    float least = std::numeric_limits<float>::max();
    for (FaceMeeting& hit : hits) {
        hit.distance -= transfer.reach;
        least = std::min(least, std::abs(hit.distance));
    }
    SurfacePoints points;
    size_t count = 0;
    for (const FaceMeeting& hit : hits) {
        if (count < points.size() &&
            std::abs(hit.distance) <= least + sameOfReach * transfer.reach) {
            points[count++] = {hit.face, position + normal * hit.distance};
        }
    }
    return points;
}

float AreaOf(const std::array<Vec3, 3>& corners) {
    return Vec3Length(Cross(corners[1] - corners[0], corners[2] - corners[0])) / 2;
}

constexpr int anyChart = -1;

SurfacePoint NearestPoint(const Transfer& transfer, const Vec3& point, int chart = anyChart) {
    SurfacePoint nearest;
    // A larger box only when the smaller one has none: those of dense meshes hold many faces.
    for (float reach = transfer.reach / 128; reach <= transfer.reach && nearest.face < 0;
         reach *= 2) {
        const Vec3 side = {reach, reach, reach};
        float least = reach;
        for (const int i :
             FindFacesInBox(*transfer.source, point - side, point + side, FacePositions::Stored)) {
            const ObjectFace& face = transfer.source->faces[i];
            if (chart != anyChart && face.tag != chart) {
                continue;
            }
            const Vec3 place = NearestOnTriangle(point, FaceCorners(*transfer.source, face));
            if (const float distance = Vec3Length(point - place); distance < least) {
                least = distance;
                nearest = {i, place};
            }
        }
    }
    return nearest;
}

void TakeLook(ObjectFace& face, const ObjectFace& source) {
    face.nt2 = source.nt2;
    face.ref = source.ref;
}

void TakeTextures(ObjectFace& face, const ObjectFace& source) {
    face.nt = source.nt;
    TakeLook(face, source);
}

Vec3 NormalAcross(const std::array<Vec3, 3>& corners) {
    Vec3 normal = Cross(corners[2] - corners[0], corners[1] - corners[0]);
    Vec3Normalize(normal);
    return normal;
}

SurfacePoints PointsUnderMiddle(const Transfer& transfer, const std::array<Vec3, 3>& corners) {
    return PointsUnder(transfer, (corners[0] + corners[1] + corners[2]) * (1.0f / 3),
                       NormalAcross(corners));
}

// What a face shows whose middle and corners lie over these points. Nothing: the corners are on no
// common chart, or the chart's map begins anew between them.
std::optional<std::array<Vec2, 3>> MapsOnChart(const Transfer& transfer, const SurfacePoint& middle,
                                               const std::array<SurfacePoints, 3>& corners) {
    const Object3D& source = *transfer.source;
    const Vec2 mapOfMiddle = FaceMapAtPoint(source, middle.face, middle.place);
    std::array<Vec2, 3> maps;
    for (int corner = 0; corner < 3; corner++) {
        float least =
            std::numeric_limits<float>::max(); // along a seam there are points on both sides
        for (const SurfacePoint& point : corners[corner]) {
            if (point.face < 0 || source.faces[point.face].tag != source.faces[middle.face].tag) {
                continue;
            }
            const Vec2 map = FaceMapAtPoint(source, point.face, point.place);
            if (const float distance = Vec2Length(map - mapOfMiddle); distance < least) {
                least = distance;
                maps[corner] = map;
            }
        }
        if (least == std::numeric_limits<float>::max()) {
            return std::nullopt;
        }
    }
    return IsMapTorn(maps, mapOfMiddle) ? std::nullopt : std::optional(maps);
}

// Returns for each face whether it could take the map of a chart.
std::vector<uint8_t> ProjectFaces(const Transfer& transfer, Object3D& mesh, JobControl* control) {
    std::vector<SurfacePoints> points(mesh.vertices.size());
    ParallelFor(VertexCount(mesh), faceGrain, [&](int begin, int end) {
        for (int i = begin; i < end && !IsCancelled(control); i++) {
            const ObjectVertex& vertex = mesh.vertices[i];
            points[i] = PointsUnder(transfer, Position(vertex), vertex.normal);
        }
    });
    std::vector<uint8_t> isDone(mesh.faces.size());
    ParallelFor(FaceCount(mesh), faceGrain, [&](int begin, int end) {
        for (int i = begin; i < end && !IsCancelled(control); i++) {
            ObjectFace& face = mesh.faces[i];
            const std::array corners = {points[face.n0], points[face.n1], points[face.n2]};
            for (const SurfacePoint& middle :
                 PointsUnderMiddle(transfer, FaceCorners(mesh, face))) {
                const auto maps =
                    middle.face >= 0 ? MapsOnChart(transfer, middle, corners) : std::nullopt;
                if (maps) {
                    face.map = *maps;
                    TakeTextures(face, transfer.source->faces[middle.face]);
                    isDone[i] = 1;
                    break;
                }
            }
        }
    });
    return isDone;
}

// The face of the source whose map goes on over a face that lies on no chart. Of two charts that
// meet there, one takes all faces that reach it: else the border would have a saw's teeth. It is
// the first one, or a small one, such as an eye, which must not vanish. Walls are small, too, but
// what they show doesn't belong on top.
int FaceToContinue(const Transfer& transfer, const std::array<Vec3, 3>& corners) {
    constexpr float sameSide = 0.5f; // cosine: 60 degrees
    const Object3D& source = *transfer.source;
    const auto comesBefore = [&](int a, int b) {
        const auto rank = [&](int face) {
            const int chart = source.faces[face].tag;
            return std::pair(std::min(transfer.chartSizes[chart], transfer.smallChart), chart);
        };
        const bool isEdge = Vec3Dot(NormalAcross(FaceCorners(source, source.faces[a])),
                                    NormalAcross(FaceCorners(source, source.faces[b]))) < sameSide;
        return isEdge ? source.faces[a].tag < source.faces[b].tag : rank(a) < rank(b);
    };
    int chosen = NearestPoint(transfer, (corners[0] + corners[1] + corners[2]) * (1.0f / 3)).face;
    for (const Vec3& corner : corners) {
        const int nearest = chosen >= 0 ? NearestPoint(transfer, corner).face : -1;
        if (nearest >= 0 && comesBefore(nearest, chosen)) {
            chosen = nearest;
        }
    }
    return chosen;
}

// The chart's map at the places that are nearest to the corners: what a picture has beside a chart
// belongs to others, or to nobody. Where the map begins anew, that of the face goes on.
std::array<Vec2, 3> MapsAtBorder(const Transfer& transfer, int face,
                                 const std::array<Vec3, 3>& corners) {
    const Object3D& source = *transfer.source;
    std::array<Vec2, 3> beyond, maps;
    for (int corner = 0; corner < 3; corner++) {
        beyond[corner] = FaceMapAtPoint(source, face, corners[corner]);
        const SurfacePoint nearest =
            NearestPoint(transfer, corners[corner], source.faces[face].tag);
        maps[corner] =
            nearest.face < 0 ? beyond[corner] : FaceMapAtPoint(source, nearest.face, nearest.place);
    }
    const auto& [a, b, c] = beyond;
    const float longest = std::max({Vec2Length(b - a), Vec2Length(c - b), Vec2Length(a - c)});
    for (int corner = 0; corner < 3; corner++) {
        if (Vec2Length(maps[corner] - beyond[corner]) > longest + TINY_EPSILON) {
            return beyond;
        }
    }
    return maps;
}

// Faces over a border take the map that it has there.
void ContinueMaps(const Transfer& transfer, Object3D& mesh, const std::vector<uint8_t>& isDone,
                  JobControl* control) {
    assert(isDone.size() == mesh.faces.size());
    ParallelFor(FaceCount(mesh), faceGrain, [&](int begin, int end) {
        for (int i = begin; i < end && !IsCancelled(control); i++) {
            if (isDone[i] != 0) {
                continue;
            }
            ObjectFace& face = mesh.faces[i];
            const std::array<Vec3, 3> corners = FaceCorners(mesh, face);
            const int nearest = FaceToContinue(transfer, corners);
            if (nearest < 0) {
                continue;
            }
            face.map = MapsAtBorder(transfer, nearest, corners);
            TakeTextures(face, transfer.source->faces[nearest]);
        }
    });
}

// Of the faces that shall be divided.
void LeaveFacesOfLargeCharts(const Transfer& transfer, const Object3D& mesh,
                             std::vector<uint8_t>& staysWhole, JobControl* control) {
    ParallelFor(FaceCount(mesh), faceGrain, [&](int begin, int end) {
        for (int i = begin; i < end && !IsCancelled(control); i++) {
            if (staysWhole[i] != 0) {
                continue;
            }
            const std::array<Vec3, 3> corners = FaceCorners(mesh, mesh.faces[i]);
            const int face = FaceToContinue(transfer, corners);
            const bool isSmall =
                face >= 0 &&
                transfer.chartSizes[transfer.source->faces[face].tag] < transfer.smallChart;
            staysWhole[i] = isSmall ? 0 : 1;
        }
    });
}

std::unique_ptr<Object3D> DivideFaces(Object3D& mesh, const std::vector<uint8_t>& staysWhole) {
    // Both sides of a hard edge are cut alike.
    const std::vector<int> places = FindVertexPlaces(mesh);
    std::vector<uint8_t> isCut(mesh.vertices.size());
    for (size_t i = 0; i < mesh.faces.size(); i++) {
        const ObjectFace& face = mesh.faces[i];
        for (const int vertex : {face.n0, face.n1, face.n2}) {
            isCut[places[vertex]] |= staysWhole[i] == 0 ? 1 : 0;
        }
    }
    for (int i = 0; i < VertexCount(mesh); i++) {
        mesh.vertices[i].tag = isCut[places[i]];
    }
    std::unique_ptr<Object3D> divided = TesselateTaggedVertices(mesh);
    for (ObjectVertex& vertex : divided->vertices) {
        Vec3Normalize(vertex.normal); // those of new ones are means
    }
    CopyVertexMapsToFaces(*divided);
    return divided;
}

Transfer MakeTransfer(const Object3D& source, const Object3D& mesh) {
    constexpr float facesOfSmallChart = 8;
    constexpr float reachOfRadius = 0.2f;
    Transfer transfer = {DuplicateObject3D(source), reachOfRadius * ObjectRadius(source)};
    for (ObjectVertex& vertex : transfer.source->vertices) {
        vertex.calcPosition = Position(vertex);
    }
    for (ObjectFace& face : transfer.source->faces) {
        face.mark = 0; // else only marked ones get a tag
    }
    transfer.chartSizes.resize(TagConnectedParts(*transfer.source));
    for (const ObjectFace& face : transfer.source->faces) {
        transfer.chartSizes[face.tag] += AreaOf(FaceCorners(*transfer.source, face));
    }
    for (const ObjectFace& face : mesh.faces) {
        transfer.smallChart += AreaOf(FaceCorners(mesh, face)) * facesOfSmallChart /
                               static_cast<float>(mesh.faces.size());
    }
    return transfer;
}

// Whether it is no flat side: the normals of its corners bend away from its own.
bool LooksRound(const Object3D& object, const ObjectFace& face, const Vec3& own) {
    constexpr float alongNormal = 0.9999f; // cosine
    return std::ranges::any_of(std::array{face.n0, face.n1, face.n2}, [&](int vertex) {
        return std::abs(Vec3Dot(object.vertices[vertex].normal, own)) < alongNormal;
    });
}

} // namespace

std::unique_ptr<Object3D> TransferMaps(const Object3D& source, const Object3D& mesh,
                                       JobControl* control) {
    const Transfer transfer = MakeTransfer(source, mesh);
    std::unique_ptr<Object3D> mapped = DuplicateObject3D(mesh);
    CopyVertexMapsToFaces(*mapped);
    if (!(transfer.reach > 0) || source.faces.empty()) {
        return mapped;
    }
    // Smaller faces follow the seams more closely, and small charts need them twice as small.
    std::vector<uint8_t> isDone = ProjectFaces(transfer, *mapped, control);
    for (const bool onlySmallCharts : {false, true}) {
        std::vector<uint8_t> staysWhole = isDone;
        if (onlySmallCharts) {
            LeaveFacesOfLargeCharts(transfer, *mapped, staysWhole, control);
        }
        if (IsCancelled(control)) { // faces that nobody has looked at would be divided, too
            return mapped;
        }
        if (std::ranges::find(staysWhole, 0) != staysWhole.end()) {
            mapped = DivideFaces(*mapped, staysWhole);
            isDone = ProjectFaces(transfer, *mapped, control);
        }
    }
    ContinueMaps(transfer, *mapped, isDone, control);
    if (IsCancelled(control)) {
        return mapped;
    }
    ShareVerticesByFaceMaps(*mapped);
    mapped->changed = true;
    return mapped;
}

void TransferLooks(const Object3D& source, Object3D& mesh, JobControl* control) {
    if (source.faces.empty()) { // clouds of points may be large
        return;
    }
    const Transfer transfer = MakeTransfer(source, mesh);
    if (!(transfer.reach > 0)) {
        return;
    }
    ParallelFor(FaceCount(mesh), faceGrain, [&](int begin, int end) {
        for (int i = begin; i < end && !IsCancelled(control); i++) {
            const std::array<Vec3, 3> corners = FaceCorners(mesh, mesh.faces[i]);
            const int under = PointsUnderMiddle(transfer, corners)[0].face;
            const int nearest =
                under >= 0
                    ? under
                    : NearestPoint(transfer, (corners[0] + corners[1] + corners[2]) * (1.0f / 3))
                          .face;
            if (nearest >= 0) {
                TakeLook(mesh.faces[i], source.faces[nearest]);
            }
        }
    });
}

std::unique_ptr<Object3D> ProjectMaps(const Object3D& source, const Object3D& mesh,
                                      ProjectedLook look, JobControl* control) {
    const Transfer transfer = MakeTransfer(source, mesh);
    std::unique_ptr<Object3D> mapped = DuplicateObject3D(mesh);
    CopyVertexMapsToFaces(*mapped);
    if (transfer.reach > 0 && !source.faces.empty()) {
        ContinueMaps(transfer, *mapped, ProjectFaces(transfer, *mapped, control), control);
        for (size_t i = 0; i < mesh.faces.size() && look == ProjectedLook::MapOnly; i++) {
            TakeTextures(mapped->faces[i], mesh.faces[i]);
        }
    }
    ShareVerticesByFaceMaps(*mapped);
    mapped->changed = true;
    return mapped;
}

void TransferNormals(const Object3D& source, Object3D& mesh, JobControl* control) {
    constexpr float reachOfRadius = 0.05f, nearNormal = 0.87f; // cosine: 30 degrees
    std::vector<std::array<Vec3, 3>> triangles;
    for (const ObjectFace& face : source.faces) {
        triangles.push_back(FaceCorners(source, face));
    }
    const PerpendicularTree tree(triangles);
    const float reach = reachOfRadius * ObjectRadius(source);
    ParallelFor(VertexCount(mesh), faceGrain, [&](int begin, int end) {
        for (int i = begin; i < end && !IsCancelled(control); i++) {
            ObjectVertex& vertex = mesh.vertices[i];
            const PerpendicularFoot foot =
                tree.FindNearest(Position(vertex), reach, std::array{vertex.normal});
            if (foot.triangle < 0) {
                continue;
            }
            const ObjectFace& face = source.faces[foot.triangle];
            const Vec3 own = NormalAcross(triangles[foot.triangle]);
            if (!LooksRound(source, face, own)) {
                continue;
            }
            Vec3 normal;
            for (int corner = 0; corner < 3; corner++) {
                normal += source.vertices[Corner(face, corner)].normal * foot.parts[corner];
            }
            if (!(Vec3Normalize(normal) > 0)) { // scripts make objects without normals
                continue;
            }
            // On a hard edge the vertex belongs to neither side. Imported normals may lean far
            // over.
            const float along = Vec3Dot(normal, vertex.normal);
            const float side = std::abs(along) > nearNormal ? along : Vec3Dot(own, vertex.normal);
            if (std::abs(side) > nearNormal) {
                vertex.normal = side > 0 ? normal : -normal; // sheets may have got a back
            }
        }
    });
}
