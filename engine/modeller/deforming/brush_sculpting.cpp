#include "engine/modeller/deforming/brush_sculpting.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

#include "engine/math/unit_length.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/vertex_places.h"
#include "platform/basics/convert.h"

namespace {

constexpr float weakForceRadius = 2; // on smaller objects the same force moves less

float Perimeter(const Object3D& mesh, const ObjectFace& face) {
    const std::array<Vec3, 3> p = FaceCorners(mesh, face);
    return Vec3Length(p[1] - p[0]) + Vec3Length(p[2] - p[1]) + Vec3Length(p[0] - p[2]);
}

Vec3 Unit(Vec3 vector) {
    Vec3Normalize(vector);
    return vector;
}

// ---- The surface

void MakeGrid(SculptSurface& surface, const Object3D& mesh, float radius) {
    std::vector<Vec3> positions(mesh.vertices.size());
    std::ranges::transform(mesh.vertices, positions.begin(), Position);
    BuildPointGrid(surface.grid, positions, radius / 2);
    surface.drift = 0;
}

void JoinVertices(SculptSurface& surface, const Object3D& mesh, bool isJoined) {
    if (isJoined) {
        surface.nodeOf = FindVertexPlaces(mesh);
    } else {
        surface.nodeOf.resize(mesh.vertices.size());
        std::iota(surface.nodeOf.begin(), surface.nodeOf.end(), 0);
    }
    surface.verticesOf = GroupNumbers(surface.nodeOf, VertexCount(mesh));
}

void LockVertices(SculptSurface& surface, const Object3D& mesh, SculptSelection selection) {
    surface.isLocked.assign(mesh.vertices.size(), false);
    if (selection == SculptSelection::Vertices) {
        for (int i = 0; i < VertexCount(mesh); i++) {
            if (mesh.vertices[i].keyFlag == 0) {
                surface.isLocked[surface.nodeOf[i]] = true;
            }
        }
    }
    const auto isSelected = [](const ObjectFace& face) { return face.mark != 0; };
    if (selection == SculptSelection::Faces || std::ranges::any_of(mesh.faces, isSelected)) {
        for (const ObjectFace& face : mesh.faces) {
            for (int corner = 0; corner < 3 && !isSelected(face); corner++) {
                surface.isLocked[surface.nodeOf[Corner(face, corner)]] = true;
            }
        }
    }
}

// ---- The footprint

// Those of the cells around the centre: all within reach, and others.
template <typename Found>
void FindPointsNear(const PointGrid& grid, const Vec3& centre, float reach, Found found) {
    const auto cellAt = [&](float offset, int count) {
        return TruncateToRange(offset / grid.cellSize, 0, count - 1);
    };
    const Vec3 corner = Vec3{reach, reach, reach};
    const Vec3 low = centre - corner - grid.min, high = centre + corner - grid.min;
    for (int k = cellAt(low.z, grid.nz); k <= cellAt(high.z, grid.nz); k++) {
        for (int j = cellAt(low.y, grid.ny); j <= cellAt(high.y, grid.ny); j++) {
            for (int i = cellAt(low.x, grid.nx); i <= cellAt(high.x, grid.nx); i++) {
                for (const int point : grid.cells[i + grid.nx * (j + grid.ny * k)]) {
                    found(point);
                }
            }
        }
    }
}

template <typename Found>
void FindNodesNear(const SculptSurface& surface, const Object3D& mesh, const Vec3& centre,
                   float radius, Found found) {
    FindPointsNear(surface.grid, centre, radius + surface.drift, [&](int vertex) {
        const Vec3 way = centre - Position(mesh.vertices[vertex]);
        if (surface.nodeOf[vertex] == vertex && !surface.isLocked[vertex] &&
            Vec3Length(way) <= radius) {
            found(vertex, way);
        }
    });
}

// 1 at the start of a stroke, 0 after so many frames.
float Fade(float strokeFrames, int fadeFrames) {
    if (strokeFrames <= 0) {
        return 1;
    }
    const auto all = static_cast<float>(fadeFrames);
    return all > 0 ? std::clamp((all - strokeFrames) / all, 0.0f, 1.0f) : 0;
}

float SizeFade(const SculptBrushState& brush, const BrushTouch& touch) {
    const float fade = Fade(touch.strokeFrames, brush.fadeFrames);
    return brush.fadeMode == 0   ? 1
           : brush.fadeMode == 2 ? fade * fade
           : brush.fadeMode == 3 ? std::sqrt(fade)
                                 : fade;
}

float SlideFade(const SculptBrushState& brush, const BrushTouch& touch) {
    constexpr float smallest = 0.1f;
    const float fade = Fade(touch.strokeFrames, brush.slideFadeFrames);
    return brush.slideFadeMode == 0   ? 1
           : brush.slideFadeMode == 2 ? fade * fade
           : brush.slideFadeMode == 3 ? 1 / std::max(fade, smallest)
                                      : fade;
}

// Across the plane through the object's place.
Vec3 Mirrored(const Vec3& v, int symmetry) {
    return {symmetry == 1 ? -v.x : v.x, symmetry == 2 ? -v.y : v.y, symmetry == 3 ? -v.z : v.z};
}

// Where the brushes on both sides overlap, a vertex lies between its places on them.
void AddMirrored(const SculptFootprint& mirrored, SculptFootprint& footprint) {
    std::vector<SculptedNode>& nodes = footprint.nodes;
    std::ranges::sort(nodes, {}, &SculptedNode::node);
    const auto end = static_cast<std::ptrdiff_t>(nodes.size());
    for (const SculptedNode& other : mirrored.nodes) {
        const auto first = std::ranges::lower_bound(nodes.begin(), nodes.begin() + end, other.node,
                                                    {}, &SculptedNode::node);
        if (first != nodes.begin() + end && first->node == other.node) {
            first->place = (first->place + other.place) * 0.5f;
            first->isMirrored = true;
        } else {
            nodes.push_back({other.node, other.place, false, true});
        }
    }
}

// ---- Faces under the brush

std::vector<int> TouchedFaces(const SculptSurface& surface, const SculptFootprint& footprint) {
    std::vector<int> faces;
    for (const SculptedNode& touched : footprint.nodes) {
        const std::span<const int> around = surface.facesOf[touched.node];
        faces.insert(faces.end(), around.begin(), around.end());
    }
    std::ranges::sort(faces);
    const auto [first, last] = std::ranges::unique(faces);
    faces.erase(first, last);
    return faces;
}

// Leaves out what no chain of faces, of which each one's sphere overlaps the next one's, leads to
// from the pointer's face.
void KeepForm(const SculptSurface& surface, const Object3D& mesh, int firstFace,
              SculptFootprint& footprint) {
    struct Sphere {
        Vec3 centre;
        float radius = 0;
    };
    std::vector<int> faces = TouchedFaces(surface, footprint);
    if (!std::ranges::binary_search(faces, firstFace)) {
        faces.insert(std::ranges::upper_bound(faces, firstFace), firstFace);
    }
    std::vector<Sphere> spheres;
    std::vector<Vec3> centres;
    float largest = 0;
    for (const int face : faces) {
        const std::array<Vec3, 3> p = FaceCorners(mesh, mesh.faces[face]);
        const Vec3 centre = (p[0] + p[1] + p[2]) * (1.0f / 3);
        spheres.push_back({centre, Vec3Length(p[0] - centre)});
        centres.push_back(centre);
        largest = std::max(largest, spheres.back().radius);
    }
    PointGrid grid;
    BuildPointGrid(grid, centres, largest);

    std::vector<bool> isReached(faces.size());
    const auto indexOf = [&](int face) {
        return static_cast<int>(std::ranges::lower_bound(faces, face) - faces.begin());
    };
    std::vector<int> open = {indexOf(firstFace)};
    isReached[open[0]] = true;
    while (!open.empty()) {
        const Sphere from = spheres[open.back()];
        open.pop_back();
        FindPointsNear(grid, from.centre, from.radius + largest, [&](int other) {
            const float way = Vec3Length(spheres[other].centre - from.centre);
            if (!isReached[other] && way <= from.radius + spheres[other].radius) {
                isReached[other] = true;
                open.push_back(other);
            }
        });
    }
    std::erase_if(footprint.nodes, [&](const SculptedNode& touched) {
        return std::ranges::none_of(surface.facesOf[touched.node],
                                    [&](int face) { return isReached[indexOf(face)]; });
    });
}

// Leaves out faces that others, outside the footprint, lie over.
void DropCoveredFaces(const SculptSurface& surface, const Object3D& mesh, const Vec3& normal,
                      SculptFootprint& footprint) {
    constexpr int mostCrossings = 2;
    const std::vector<int> faces = TouchedFaces(surface, footprint);
    std::vector<int> covered;
    for (const int face : faces) {
        const std::array<Vec3, 3> p = FaceCorners(mesh, mesh.faces[face]);
        const Vec3 centre = (p[0] + p[1] + p[2]) * (1.0f / 3);
        const std::vector<FaceMeeting> met =
            FindFacesOnSegment(mesh, centre + normal * (2 * surface.objectRadius), centre);
        const auto isOutside = [&](const FaceMeeting& meeting) {
            return !std::ranges::binary_search(faces, meeting.face);
        };
        if (std::ranges::count_if(met, isOutside) > mostCrossings) {
            for (int corner = 0; corner < 3; corner++) {
                covered.push_back(surface.nodeOf[Corner(mesh.faces[face], corner)]);
            }
        }
    }
    std::ranges::sort(covered);
    std::erase_if(footprint.nodes, [&](const SculptedNode& touched) {
        return std::ranges::binary_search(covered, touched.node);
    });
}

// An edge with one face. Its other end is in just one face around the node.
bool IsOnOpenEdge(const SculptSurface& surface, const Object3D& mesh, int node) {
    std::vector<int> ends;
    for (const int face : surface.facesOf[node]) {
        for (int corner = 0; corner < 3; corner++) {
            const int other = surface.nodeOf[Corner(mesh.faces[face], corner)];
            if (other != node) {
                ends.push_back(other);
            }
        }
    }
    return std::ranges::any_of(ends, [&](int end) { return std::ranges::count(ends, end) == 1; });
}

// Along a seam it is that of the faces around, by their angles there. The vertices' own won't do:
// on remeshed surfaces some have only one narrow face, which may look anywhere.
Vec3 NormalOfNode(const SculptSurface& surface, const Object3D& mesh, int node) {
    constexpr float narrowest = 0.05f; // sine of the angle
    if (surface.verticesOf[node].size() == 1) {
        return Unit(mesh.vertices[node].normal);
    }
    Vec3 sum, sumOfVertices;
    for (const int i : surface.facesOf[node]) {
        const ObjectFace& face = mesh.faces[i];
        const int corner = surface.nodeOf[face.n0] == node   ? 0
                           : surface.nodeOf[face.n1] == node ? 1
                                                             : 2;
        const std::array<Vec3, 3> p = FaceCorners(mesh, face);
        const Vec3 next = p[(corner + 1) % 3] - p[corner], last = p[(corner + 2) % 3] - p[corner];
        const Vec3 normal = Cross(last, next);
        const float area = Vec3Length(normal);
        if (area > narrowest * Vec3Length(next) * Vec3Length(last)) {
            sum += normal * (std::atan2(area, Vec3Dot(next, last)) / area);
        }
    }
    for (const int vertex : surface.verticesOf[node]) {
        sumOfVertices += mesh.vertices[vertex].normal;
    }
    return Vec3Normalize(sum) > 0 ? sum : Unit(sumOfVertices);
}

// Of the faces that lie under the brush itself as a whole; (0, 0, 0): there are none.
Vec3 NormalOfFootprint(const SculptSurface& surface, const Object3D& mesh,
                       const std::vector<int>& faces, const SculptFootprint& footprint) {
    std::vector<int> nodes;
    for (const SculptedNode& touched : footprint.nodes) {
        if (touched.isTouched) {
            nodes.push_back(touched.node);
        }
    }
    std::ranges::sort(nodes);
    Vec3 sum;
    for (const int face : faces) {
        const auto isInside = [&](int corner) {
            return std::ranges::binary_search(nodes,
                                              surface.nodeOf[Corner(mesh.faces[face], corner)]);
        };
        if (isInside(0) && isInside(1) && isInside(2)) {
            sum += mesh.faces[face].normal;
        }
    }
    return Unit(sum);
}

void RenewNormals(const SculptSurface& surface, Object3D& mesh, const std::vector<int>& faces) {
    constexpr float sameNormal = 0.999f; // cosine
    std::vector<int> nodes;
    for (const int face : faces) {
        ComputeFaceNormal(mesh.faces[face], mesh);
        for (int corner = 0; corner < 3; corner++) {
            nodes.push_back(surface.nodeOf[Corner(mesh.faces[face], corner)]);
        }
    }
    std::ranges::sort(nodes);
    const auto [first, last] = std::ranges::unique(nodes);
    nodes.erase(first, last);
    for (const int node : nodes) {
        // Seams of the map that didn't show are still smooth.
        const std::span<const int> vertices = surface.verticesOf[node];
        const Vec3 former = mesh.vertices[node].normal;
        const bool isSmooth = std::ranges::all_of(vertices, [&](int vertex) {
            return Vec3Dot(mesh.vertices[vertex].normal, former) > sameNormal;
        });
        for (const int vertex : vertices) {
            Vec3 sum;
            for (const int face : surface.facesOf[node]) {
                const ObjectFace& around = mesh.faces[face];
                if (isSmooth || around.n0 == vertex || around.n1 == vertex || around.n2 == vertex) {
                    sum += around.normal;
                }
            }
            mesh.vertices[vertex].normal = Unit(sum);
        }
    }
}

std::unique_ptr<Object3D> DivideLargeFaces(const SculptSurface& surface, Object3D& mesh,
                                           const std::vector<int>& faces, float meanPerimeter) {
    constexpr float mostStretch = 1.6f, smallestDivided = 0.01f;
    const float largest =
        std::max(mostStretch * meanPerimeter,
                 smallestDivided * std::min(surface.objectRadius / weakForceRadius, 1.0f));
    std::vector<int> nodes;
    for (const int face : faces) {
        for (int corner = 0; corner < 3 && Perimeter(mesh, mesh.faces[face]) > largest; corner++) {
            nodes.push_back(surface.nodeOf[Corner(mesh.faces[face], corner)]);
        }
    }
    if (nodes.empty()) {
        return nullptr;
    }
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.tag = 0;
    }
    for (const int node : nodes) {
        for (const int vertex : surface.verticesOf[node]) {
            mesh.vertices[vertex].tag = 1;
        }
    }
    return TesselateTaggedVertices(mesh);
}

// How far the stamp reaches beyond each point, along the way.
class StampProbe {
public:
    StampProbe(const BrushTouch& touch, const Vec3& way) : stamp(touch.stamp), way(way * reach) {
        if (stamp != nullptr) {
            Mat4Inverse(toStamp, touch.stampPlacement);
        }
    }

    float HeightOver(const Vec3& point) const {
        if (stamp == nullptr) {
            return 0;
        }
        const Vec3 from = Transformed(point, toStamp), to = Transformed(point + way, toStamp);
        float farthest = 0;
        for (const FaceMeeting& meeting : FindFacesOnSegment(*stamp, from, to)) {
            farthest = std::max(farthest, meeting.distance);
        }
        return farthest > 0 ? farthest / Vec3Length(to - from) * reach : 0;
    }

private:
    static constexpr float reach = 100;
    const Object3D* stamp;
    Vec3 way;
    Mat4 toStamp;
};

} // namespace

float SampleBrushShape(const BrushShape& shape, float u, float v) {
    assert(shape.grey.empty() || (shape.width > 0 && shape.height > 0));
    const auto pixelAt = [](float part, int count) {
        return static_cast<int>(static_cast<float>(count - 1) * std::clamp(part, 0.0f, 1.0f));
    };
    const size_t pixel =
        static_cast<size_t>(pixelAt(v, shape.height)) * shape.width + pixelAt(u, shape.width);
    return pixel < shape.grey.size() ? static_cast<float>(shape.grey[pixel]) / 255 : 1;
}

SculptSurface MakeSculptSurface(const Object3D& mesh, const SculptBrushState& brush,
                                SculptSelection selection) {
    assert(IsSoundMesh(mesh));
    SculptSurface surface = {
        .stamp = mesh.changed.Stamp(), .isJoined = brush.joinedFaces, .selection = selection};
    JoinVertices(surface, mesh, brush.joinedFaces);
    std::vector<int> nodeOfCorner(3 * mesh.faces.size());
    double perimeters = 0;
    for (int i = 0; i < FaceCount(mesh); i++) {
        for (int corner = 0; corner < 3; corner++) {
            nodeOfCorner[3 * i + corner] = surface.nodeOf[Corner(mesh.faces[i], corner)];
        }
        perimeters += Perimeter(mesh, mesh.faces[i]);
    }
    surface.facesOf = GroupItems(nodeOfCorner, VertexCount(mesh), [](int i) { return i / 3; });
    LockVertices(surface, mesh, selection);
    surface.meanPerimeter =
        static_cast<float>(perimeters / static_cast<double>(std::max(FaceCount(mesh), 1)));
    surface.objectRadius = ObjectRadius(mesh);
    MakeGrid(surface, mesh, surface.objectRadius * brush.size);
    return surface;
}

bool IsSurfaceOf(const SculptSurface& surface, const Object3D& mesh, const SculptBrushState& brush,
                 SculptSelection selection) {
    return surface.stamp == mesh.changed.Stamp() && surface.isJoined == brush.joinedFaces &&
           surface.selection == selection;
}

namespace {

// The face at the point that belongs to the footprint; -1: there is none.
int FaceAt(const SculptSurface& surface, const Object3D& mesh, const Vec3& point,
           const SculptFootprint& footprint) {
    int nearest = -1;
    float least = std::numeric_limits<float>::max();
    for (const SculptedNode& touched : footprint.nodes) {
        const float distance = Vec3LengthSquared(Position(mesh.vertices[touched.node]) - point);
        if (distance < least && !surface.facesOf[touched.node].empty()) {
            least = distance;
            nearest = surface.facesOf[touched.node].front();
        }
    }
    return nearest;
}

// Takes the nodes under one brush into the footprint, which has its radius and directions.
void FillFootprint(const SculptSurface& surface, const Object3D& mesh,
                   const SculptBrushState& brush, const BrushTouch& touch,
                   SculptFootprint& footprint) {
    FindNodesNear(surface, mesh, touch.point, footprint.radius, [&](int node, const Vec3& way) {
        footprint.nodes.push_back({node,
                                   {Vec3Dot(footprint.up, way) / footprint.radius,
                                    Vec3Dot(footprint.side, way) / footprint.radius}});
    });
    if (brush.slideMode) {
        DropCoveredFaces(surface, mesh, touch.normal * touch.side, footprint);
    }
    const int face = touch.face >= 0 ? touch.face : FaceAt(surface, mesh, touch.point, footprint);
    if (brush.forms && face >= 0) {
        KeepForm(surface, mesh, face, footprint);
    }
    if (brush.withoutEdges) {
        std::erase_if(footprint.nodes, [&](const SculptedNode& touched) {
            return IsOnOpenEdge(surface, mesh, touched.node);
        });
    }
}

} // namespace

SculptFootprint FindFootprint(const SculptSurface& surface, const Object3D& mesh,
                              const SculptBrushState& brush, const BrushTouch& touch) {
    assert(surface.nodeOf.size() == mesh.vertices.size() && HasUnitLength(touch.normal));
    SculptFootprint footprint = {.radius =
                                     surface.objectRadius * brush.size * SizeFade(brush, touch)};
    Vec3PerpendicularBasis(footprint.up, touch.normal, 0);
    Vec3PerpendicularBasis(footprint.side, touch.normal, 1);
    if (!(footprint.radius > 0)) {
        return footprint;
    }
    FillFootprint(surface, mesh, brush, touch, footprint);
    if (brush.symmetry != 0) {
        BrushTouch other = touch;
        other.face = -1; // it isn't known there
        other.point = Mirrored(touch.point, brush.symmetry);
        other.normal = Mirrored(touch.normal, brush.symmetry);
        SculptFootprint mirrored = {.radius = footprint.radius,
                                    .up = Mirrored(footprint.up, brush.symmetry),
                                    .side = Mirrored(footprint.side, brush.symmetry)};
        FillFootprint(surface, mesh, brush, other, mirrored);
        AddMirrored(mirrored, footprint);
    }
    return footprint;
}

std::unique_ptr<Object3D> SculptNodes(SculptSurface& surface, Object3D& mesh,
                                      const SculptFootprint& footprint,
                                      const SculptBrushState& brush, const BrushTouch& touch,
                                      float meanPerimeter) {
    assert(surface.nodeOf.size() == mesh.vertices.size());
    constexpr float collapseOfForce = 0.2f, thicknessOfForce = 1.25f, degreesOfTwist = 0.002f;
    if (footprint.nodes.empty()) {
        return nullptr;
    }
    const std::vector<int> faces = TouchedFaces(surface, footprint);
    const float growth = surface.objectRadius / weakForceRadius;
    const float amplitude = brush.careBounds ? growth : std::min(growth, 1.0f);
    const float force = brush.force * touch.frames;

    // All that vertices share is that of the brush itself; its mirror image does the same mirrored.
    Vec3 middle;
    for (const SculptedNode& touched : footprint.nodes) {
        const Vec3 position = Position(mesh.vertices[touched.node]);
        middle += (touched.isTouched ? position : Mirrored(position, brush.symmetry)) *
                  (1 / static_cast<float>(footprint.nodes.size()));
    }
    Vec3 sharedWay;
    if (brush.averageNormal) {
        sharedWay = touch.byFaceNormals || brush.thickness
                        ? NormalOfFootprint(surface, mesh, faces, footprint)
                        : Unit(touch.point) * touch.side; // outwards, however the faces look
    }
    const Vec3 stampWay = brush.useReplicate
                              ? NormalOfFootprint(surface, mesh, faces, footprint) * touch.side
                              : Vec3();
    const StampProbe stamp(brush.useReplicate ? touch : BrushTouch(), stampWay);
    Vec3 slideWay;
    if (brush.slideMode) {
        const float angle = brush.angle * std::numbers::pi_v<float> / 180;
        slideWay = (footprint.up * std::sin(angle) + footprint.side * std::cos(angle)) *
                   (brush.slide * touch.frames * amplitude * SlideFade(brush, touch));
    }
    Mat4 turn;
    Mat4RotateAxisDegrees(turn, touch.normal,
                          static_cast<float>(brush.twistScale) * degreesOfTwist * touch.frames);

    const auto moved = [&](const Vec3& position, const Vec3& normal, float depth) -> Vec3 {
        if (brush.useReplicate) {
            const float height = stamp.HeightOver(position) * (touch.byFaceNormals ? -1.0f : 1.0f);
            return position + stampWay * (height * depth * force);
        }
        const Vec3 push = normal * (touch.side * depth * force * amplitude);
        if (brush.twist) {
            return middle + Transformed(position + push - middle, turn);
        }
        if (brush.collapse) {
            return middle + (position - middle) * (1 - depth * force * amplitude * collapseOfForce);
        }
        if (brush.thickness) {
            const float height = Vec3Dot(normal, position - middle);
            return position - normal * (depth * force * thicknessOfForce * height);
        }
        if (touch.onlyAxis >= 0) {
            return position + Vec3{touch.onlyAxis == 0 ? push.x : 0,
                                   touch.onlyAxis == 1 ? push.y : 0,
                                   touch.onlyAxis == 2 ? push.z : 0};
        }
        return position + push + slideWay;
    };
    float farthest = 0;
    for (const SculptedNode& touched : footprint.nodes) {
        const bool sharesWay = brush.averageNormal && !brush.twist;
        const Vec3 ownNormal = sharesWay ? Vec3() : NormalOfNode(surface, mesh, touched.node);
        const float depth =
            1 - SampleBrushShape(touch.shape, (touched.place.x + 1) / 2, (touched.place.y + 1) / 2);
        const Vec3 before = Position(mesh.vertices[touched.node]);
        const auto movedOnSide = [&](int symmetry) {
            const Vec3 normal = sharesWay ? sharedWay : Mirrored(ownNormal, symmetry);
            return Mirrored(moved(Mirrored(before, symmetry), normal, depth), symmetry);
        };
        const Vec3 after = !touched.isMirrored ? movedOnSide(0)
                           : !touched.isTouched
                               ? movedOnSide(brush.symmetry)
                               : (movedOnSide(0) + movedOnSide(brush.symmetry)) * 0.5f;
        farthest = std::max(farthest, Vec3Length(after - before));
        for (const int vertex : surface.verticesOf[touched.node]) {
            for (VertexKey& key : mesh.keys) {
                key.vertices[vertex].position += after - Position(mesh.vertices[vertex]);
            }
            SetPosition(mesh.vertices[vertex], after);
        }
    }
    RenewNormals(surface, mesh, faces);
    mesh.changed = true;
    surface.stamp = mesh.changed.Stamp();
    surface.drift += farthest;
    if (surface.drift > surface.grid.cellSize) {
        MakeGrid(surface, mesh, surface.objectRadius * brush.size);
    }

    if (brush.noNewFaces || brush.collapse) {
        return nullptr;
    }
    std::unique_ptr<Object3D> divided = DivideLargeFaces(surface, mesh, faces, meanPerimeter);
    if (divided != nullptr) { // the faces stay flat, so that only the new vertices need normals
        for (int i = VertexCount(mesh); i < VertexCount(*divided); i++) {
            Vec3Normalize(divided->vertices[i].normal);
        }
    }
    return divided;
}
