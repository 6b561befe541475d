#include "engine/animation/sphere_probe.h"

#include <algorithm>
#include <cassert>
#include <limits>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/transforms.h"
#include "engine/shapes/spheres.h"

namespace {

constexpr int maximumPlacements = 32; // a probe may swing between places for ever

constexpr float infinity = std::numeric_limits<float>::infinity();
constexpr PositionBox emptyBox = {{infinity, infinity, infinity},
                                  {-infinity, -infinity, -infinity}};

PositionBox BoxOfCorners(const std::array<Vec3, 3>& corners) {
    return WidenBox(WidenBox({corners[0], corners[0]}, {corners[1], corners[1]}),
                    {corners[2], corners[2]});
}

float Volume(const PositionBox& box) {
    const Vec3 size = box.max - box.min;
    return size.x * size.y * size.z;
}

Vec3 FaceCentroid(const Object3D& object, int face) {
    const std::array<Vec3, 3> corners = FaceCorners(object, object.faces[face]);
    return (corners[0] + corners[1] + corners[2]) * (1.0f / 3);
}

// Adds the faces that can be reached from the start and aren't marked yet. enters(face, from) tells
// whether a neighbour joins.
template <typename Enters>
void Flood(ProbedMesh& mesh, int start, std::vector<int>& reached, Enters enters) {
    if (mesh.floodMark[start] != 0) {
        return;
    }
    mesh.floodMark[start] = 1;
    size_t next = reached.size();
    reached.push_back(start);
    while (next < reached.size()) {
        const int face = reached[next++];
        for (const int neighbour : mesh.neighbours[face]) {
            if (neighbour >= 0 && mesh.floodMark[neighbour] == 0 && enters(neighbour, face)) {
                mesh.floodMark[neighbour] = 1;
                reached.push_back(neighbour);
            }
        }
    }
}

void ClearFloodMarks(ProbedMesh& mesh, const std::vector<int>& reached) {
    for (const int face : reached) {
        mesh.floodMark[face] = 0;
    }
}

} // namespace

SphereProbe MakeSphereProbe(int segments) {
    assert(segments >= 3);
    SphereProbe probe;
    CreateSphereMeshClosed(probe.sphere, 1, segments);
    RotateVertexPositions(probe.sphere, 90, 0, 0);
    BuildFaceNeighbours(probe.sphere);
    probe.touching.resize(probe.sphere.faces.size());
    return probe;
}

ProbedMesh MakeProbedMesh(const Object3D& object) {
    assert(object.hasNeighbours && IsSoundMesh(object));
    ProbedMesh mesh;
    mesh.object = &object;
    const size_t count = object.faces.size();
    mesh.neighbours.resize(count);
    mesh.rings.resize(count);
    mesh.boxes.resize(count, emptyBox); // the tree leaves these out
    for (size_t i = 0; i < count; i++) {
        mesh.neighbours[i] = object.faces[i].neighbour;
        mesh.rings[i] = object.faces[i].tag;
        if (mesh.rings[i] != 0) {
            mesh.boxes[i] = BoxOfCorners(FaceCorners(object, object.faces[i]));
        }
    }
    mesh.tree = BuildBoxTree(mesh.boxes);
    mesh.hits.resize(count, -1);
    mesh.floodMark.resize(count);
    return mesh;
}

// ---- Placing

Vec3 ProbeMeshWithSphere(const Vec3& centre, float radius, SphereProbe& probe, ProbedMesh& mesh) {
    assert(mesh.hits.size() == mesh.object->faces.size());
    for (const int face : mesh.hitFaces) {
        mesh.hits[face] = -1;
    }
    mesh.hitFaces.clear();

    const auto place = [&](const Vec3& p) {
        return centre + Vec3{1.1f * radius * p.x, radius * p.y, 1.1f * radius * p.z};
    };
    Vec3 sum;
    int count = 0;
    std::vector<int> overlapping;
    for (int i = 0; i < FaceCount(probe.sphere); i++) {
        const std::array<Vec3, 3> corners = FaceCorners(probe.sphere, probe.sphere.faces[i]);
        const PositionBox box =
            BoxOfCorners({place(corners[0]), place(corners[1]), place(corners[2])});
        probe.touching[i] = 0;
        overlapping.clear();
        PositionBox around = emptyBox;
        ForEachFaceInBounds(mesh.tree, box, [&](int face) {
            overlapping.push_back(face);
            around = WidenBox(around, mesh.boxes[face]);
        });
        if (overlapping.empty()) {
            continue;
        }
        sum += (around.min + around.max) * 0.5f;
        count++;
        if (Volume(box) < 4 * Volume(around)) {
            probe.touching[i] = 1;
            for (const int face : overlapping) {
                if (mesh.hits[face] == -1) {
                    mesh.hitFaces.push_back(face);
                }
                mesh.hits[face] = i;
            }
        }
    }
    std::ranges::sort(mesh.hitFaces);
    return count == 0 ? centre : sum * (1 / static_cast<float>(count));
}

Vec3 RecentreSphereProbe(const Vec3& centre, float radius, SphereProbe& probe, ProbedMesh& mesh) {
    Vec3 middle = ProbeMeshWithSphere(centre, radius, probe, mesh);
    float moved = Vec3Length(middle - centre);
    for (int i = 1; i < maximumPlacements && moved >= 0.1f * radius; i++) {
        const Vec3 previous = middle;
        const float movedBefore = moved;
        middle = ProbeMeshWithSphere(previous, radius, probe, mesh);
        moved = Vec3Length(middle - previous);
        if (moved > movedBefore) {
            break;
        }
    }
    return middle;
}

std::vector<ProbePatch> FindSphereProbePatches(const SphereProbe& probe, const ProbedMesh& mesh) {
    const Object3D& sphere = probe.sphere;
    std::vector<ProbePatch> patches;
    std::vector<int> patchOf(sphere.faces.size(), -1);
    std::vector<int> open;
    for (int first = 0; first < FaceCount(sphere); first++) {
        if (probe.touching[first] == 0 || patchOf[first] != -1) {
            continue;
        }
        const int patch = static_cast<int>(patches.size());
        PositionBox box = emptyBox;
        patchOf[first] = patch;
        open = {first};
        while (!open.empty()) {
            const ObjectFace& face = sphere.faces[open.back()];
            open.pop_back();
            box = WidenBox(box, BoxOfCorners(FaceCorners(sphere, face)));
            for (const int neighbour : face.neighbour) {
                if (neighbour >= 0 && probe.touching[neighbour] != 0 && patchOf[neighbour] == -1) {
                    patchOf[neighbour] = patch;
                    open.push_back(neighbour);
                }
            }
        }
        patches.push_back({.size = Vec3Length(box.max - box.min)});
    }

    for (const int face : mesh.hitFaces) {
        ProbePatch& patch = patches[patchOf[mesh.hits[face]]];
        patch.faces.push_back(face);
        patch.centre += FaceCentroid(*mesh.object, face);
    }
    for (ProbePatch& patch : patches) {
        if (!patch.faces.empty()) {
            patch.centre *= 1 / static_cast<float>(patch.faces.size());
        }
    }
    // Large faces touch several patches, and the last one has them.
    std::erase_if(patches, [](const ProbePatch& patch) { return patch.faces.empty(); });
    return patches;
}

// ---- The surface behind a patch

std::vector<int> FloodSpikeFaces(ProbedMesh& mesh, const std::vector<int>& starts,
                                 const Vec4& plane, float radius) {
    std::vector<int> reached;
    for (const int start : starts) {
        Flood(mesh, start, reached, [&](int face, int) {
            if (mesh.rings[face] < mesh.rings[start]) {
                return false;
            }
            const std::array<Vec3, 3> corners = FaceCorners(*mesh.object, mesh.object->faces[face]);
            return std::ranges::any_of(corners, [&](const Vec3& corner) {
                return Vec3Dot({plane.x, plane.y, plane.z}, corner) + plane.w > 0.1f * radius;
            });
        });
    }
    ClearFloodMarks(mesh, reached);
    return reached;
}

std::vector<int> FloodOutwardFaces(ProbedMesh& mesh, const std::vector<int>& starts) {
    std::vector<int> reached;
    for (const int start : starts) {
        Flood(mesh, start, reached,
              [&](int face, int from) { return mesh.rings[face] > mesh.rings[from]; });
    }
    ClearFloodMarks(mesh, reached);
    return reached;
}
