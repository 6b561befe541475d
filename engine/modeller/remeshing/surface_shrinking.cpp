#include "engine/modeller/remeshing/surface_shrinking.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <optional>
#include <queue>
#include <utility>

#include "engine/mesh/face_tree.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/remeshing/axis_voxels.h"

namespace {

constexpr float swelling = 1.15f; // how far the surface lies outside of thick parts

// Over creases and holes some vertices meet the mesh far away, or not at all. They go as far as
// their neighbours do.
void EvenOutWays(const Object3D& surface, std::vector<float>& ways) {
    constexpr int rounds = 12;
    constexpr float largestStep = 0.4f;
    std::vector<float> sums(ways.size());
    std::vector<int> counts(ways.size());
    for (int round = 0; round < rounds; round++) {
        std::ranges::fill(sums, 0.0f);
        std::ranges::fill(counts, 0);
        for (const ObjectFace& face : surface.faces) {
            for (int corner = 0; corner < 3; corner++) {
                const float way = ways[Corner(face, (corner + 1) % 3)];
                const int vertex = Corner(face, corner);
                if (!std::isnan(way)) {
                    sums[vertex] += way;
                    counts[vertex]++;
                }
            }
        }
        for (size_t i = 0; i < ways.size(); i++) {
            if (counts[i] > 0) {
                const float mean = sums[i] / static_cast<float>(counts[i]);
                ways[i] = std::isnan(ways[i])
                              ? mean
                              : std::clamp(ways[i], mean - largestStep, mean + largestStep);
            }
        }
    }
    std::ranges::replace_if(
        ways, [](float way) { return std::isnan(way); }, swelling);
}

// Neighbours go nearly the same way, so that creases don't pull them apart.
std::vector<Vec3> EvenNormals(const Object3D& surface) {
    constexpr int rounds = 3;
    std::vector<Vec3> normals, sums;
    for (const ObjectVertex& vertex : surface.vertices) {
        normals.push_back(vertex.normal);
    }
    for (int round = 0; round < rounds; round++) {
        sums = normals;
        for (const ObjectFace& face : surface.faces) {
            const Vec3 sum = normals[face.n0] + normals[face.n1] + normals[face.n2];
            for (int corner = 0; corner < 3; corner++) {
                sums[Corner(face, corner)] += sum;
            }
        }
        for (Vec3& normal : sums) {
            Vec3Normalize(normal);
        }
        std::swap(normals, sums);
    }
    return normals;
}

// ---- Creases

constexpr float creaseCosine = 0.85f; // two sides that turn less are one that bends

// A side of the mesh near a vertex.
struct Side {
    Vec3 normal;
    Vec3 shading; // the mean of its vertices' normals, which are smooth across soft creases
};

// What a vertex lies on: one side, two at a crease, three at a corner. None: it covers a hole.
struct Contact {
    int count = 0;
    std::array<Side, 3> sides;
    std::array<Vec3, 3> axes; // their normals, each made perpendicular to those before it
};

// Of a face with these corners on the grid, seen from the end of `outward`.
Side SideAt(const Object3D& mesh, const ObjectFace& face, const std::array<Vec3, 3>& corners,
            const Vec3& place, const Vec3& outward) {
    const auto& [a, b, c] = corners;
    Side side = {.normal = Cross(c - a, b - a)};
    for (int i = 0; i < 3; i++) {
        const Vec3 opposite = Cross(corners[(i + 2) % 3] - place, corners[(i + 1) % 3] - place);
        side.shading += mesh.vertices[Corner(face, i)].normal * Vec3Dot(opposite, side.normal);
    }
    Vec3Normalize(side.normal);
    Vec3Normalize(side.shading);
    return Vec3Dot(side.normal, outward) < 0 ? Side{-side.normal, -side.shading} : side;
}

// What is left of a way that stays on all sides.
Vec3 Perpendicular(const Contact& contact, Vec3 way) {
    for (int i = 0; i < contact.count; i++) {
        way -= contact.axes[i] * Vec3Dot(way, contact.axes[i]);
    }
    return way;
}

void AddSide(Contact& contact, const Side& side) {
    Vec3 axis = Perpendicular(contact, side.normal);
    Vec3Normalize(axis);
    contact.sides[contact.count] = side;
    contact.axes[contact.count++] = axis;
}

// Which of the contact's sides this is; -1: none.
int FindSide(const Contact& contact, const Side& side) {
    for (int i = 0; i < contact.count; i++) {
        if (Vec3Dot(contact.sides[i].normal, side.normal) > creaseCosine) {
            return i;
        }
    }
    return -1;
}

// Null: the face lies on no single side, and cuts off a crease or a corner.
const Side* SideOf(const ObjectFace& face, const std::vector<Contact>& contacts) {
    const Contact& first = contacts[face.n0];
    for (int i = 0; i < first.count; i++) {
        if (FindSide(contacts[face.n1], first.sides[i]) >= 0 &&
            FindSide(contacts[face.n2], first.sides[i]) >= 0) {
            return &first.sides[i];
        }
    }
    return nullptr;
}

// Takes a vertex onto another side, along those that it lies on already.
struct Slide {
    int vertex = 0;
    Vec3 way;
    Side side;
    float length = 0;
};

// Nothing: the face lies on one side, or the others are far away.
std::optional<Slide> FindSlide(const ObjectFace& face, const std::vector<Vec3>& places,
                               const std::vector<Contact>& contacts) {
    constexpr float longestSlide = 3; // steps of the grid
    constexpr float leastSteepness = 0.1f;
    if (SideOf(face, contacts) != nullptr) {
        return std::nullopt;
    }
    Slide shortest = {.length = longestSlide};
    const auto slideOnto = [&](const Side& side, const Vec3& place, int vertex) {
        const Contact& own = contacts[vertex];
        const Vec3 along = Perpendicular(own, side.normal);
        const float steepness = Vec3LengthSquared(along);
        if (own.count == 0 || own.count == 3 || steepness < leastSteepness ||
            FindSide(own, side) >= 0) {
            return;
        }
        const Vec3 way = along * (Vec3Dot(place - places[vertex], side.normal) / steepness);
        if (Vec3Length(way) < shortest.length) {
            shortest = {vertex, way, side, Vec3Length(way)};
        }
    };
    for (const int other : {face.n0, face.n1, face.n2}) {
        for (int i = 0; i < contacts[other].count; i++) {
            for (const int vertex : {face.n0, face.n1, face.n2}) {
                slideOnto(contacts[other].sides[i], places[other], vertex);
            }
        }
    }
    return shortest.length < longestSlide ? std::optional(shortest) : std::nullopt;
}

// Slides vertices onto the creases and corners beside them until no face cuts one off. The shortest
// ways come first.
void MoveOntoCreases(const Object3D& surface, std::vector<Vec3>& places,
                     std::vector<Contact>& contacts) {
    using FaceAtLength = std::pair<float, int>; // of its slide
    std::priority_queue<FaceAtLength, std::vector<FaceAtLength>, std::greater<>> faces;
    for (int i = 0; i < FaceCount(surface); i++) {
        if (const auto slide = FindSlide(surface.faces[i], places, contacts)) {
            faces.emplace(slide->length, i);
        }
    }
    while (!faces.empty()) {
        const auto [length, face] = faces.top();
        faces.pop();
        const std::optional<Slide> slide = FindSlide(surface.faces[face], places, contacts);
        if (!slide) {
            continue;
        }
        if (slide->length <= length) { // else its vertices have moved since
            places[slide->vertex] += slide->way;
            AddSide(contacts[slide->vertex], slide->side);
        }
        faces.emplace(slide->length, face);
    }
}

// ---- Even triangles

// Where a vertex would stand in the middle of its neighbours.
std::vector<Vec3> MiddlesOfNeighbours(const Object3D& surface, const std::vector<Vec3>& places) {
    std::vector<Vec3> middles(places.size());
    std::vector<int> counts(places.size());
    for (const ObjectFace& face : surface.faces) {
        for (int corner = 0; corner < 3; corner++) {
            middles[Corner(face, corner)] += places[Corner(face, (corner + 1) % 3)];
            counts[Corner(face, corner)]++;
        }
    }
    for (size_t i = 0; i < middles.size(); i++) {
        middles[i] *= 1 / static_cast<float>(std::max(counts[i], 1));
    }
    return middles;
}

// Vertices go towards the middle of their neighbours, along the sides that they lie on.
void EvenOut(const Object3D& surface, const std::vector<Contact>& contacts,
             std::vector<Vec3>& places) {
    constexpr int rounds = 2;
    for (int round = 0; round < rounds; round++) {
        const std::vector<Vec3> middles = MiddlesOfNeighbours(surface, places);
        for (size_t i = 0; i < places.size(); i++) {
            places[i] += Perpendicular(contacts[i], middles[i] - places[i]);
        }
    }
}

// The vertices of faces that have folded over leave their sides for the middle of their neighbours.
// Small folds within a side stay: nobody sees them, but dents in straight edges are seen.
void Unfold(const Object3D& surface, const std::vector<Vec3>& former,
            std::vector<Contact>& contacts, std::vector<Vec3>& places) {
    constexpr int rounds = 8;
    constexpr float tinyArea = 0.02f; // twice that of a face that nobody sees
    constexpr float flatCosine = 0.9999f, smallArea = 0.4f;
    const auto normalOf = [](const std::vector<Vec3>& corners, const ObjectFace& face) {
        return Cross(corners[face.n2] - corners[face.n0], corners[face.n1] - corners[face.n0]);
    };
    for (int round = 0; round < rounds; round++) {
        std::vector<char> isFolded(places.size());
        for (const ObjectFace& face : surface.faces) {
            const Side* const side = SideOf(face, contacts);
            Vec3 outward = side != nullptr ? side->normal : normalOf(former, face);
            Vec3Normalize(outward);
            const Vec3 normal = normalOf(places, face);
            const float inward = -Vec3Dot(normal, outward);
            const bool isFlat = inward > flatCosine * Vec3Length(normal);
            if (inward > (isFlat ? smallArea : tinyArea)) {
                isFolded[face.n0] = isFolded[face.n1] = isFolded[face.n2] = 1;
            }
        }
        if (std::ranges::count(isFolded, 1) == 0) {
            return;
        }
        const std::vector<Vec3> middles = MiddlesOfNeighbours(surface, places);
        for (size_t i = 0; i < places.size(); i++) {
            if (isFolded[i] != 0) {
                contacts[i] = {};
                places[i] = middles[i];
            }
        }
    }
}

// Vertices on hard creases get a copy for each side, so that each has its own normal.
void PartSides(Object3D& surface, const std::vector<Contact>& contacts) {
    std::vector<std::array<int, 3>> copies(contacts.size(), {-1, -1, -1});
    for (ObjectFace& face : surface.faces) {
        const Side* const side = SideOf(face, contacts);
        for (int corner = 0; corner < 3 && side != nullptr; corner++) {
            int& vertex = Corner(face, corner);
            const Contact& contact = contacts[vertex];
            const int found = FindSide(contact, *side);
            int own = 0; // the first side that is shaded alike
            while (own < found && Vec3Dot(contact.sides[own].shading,
                                          contact.sides[found].shading) < creaseCosine) {
                own++;
            }
            const bool isFirst = copies[vertex] == std::array{-1, -1, -1};
            int& copy = copies[vertex][own];
            if (copy < 0) {
                copy = isFirst ? vertex : VertexCount(surface);
            }
            if (copy == VertexCount(surface)) {
                surface.vertices.push_back(ObjectVertex(surface.vertices[vertex]));
            }
            vertex = copy;
        }
    }
}

} // namespace

void ShrinkOntoMesh(Object3D& surface, const Object3D& mesh, const VoxelGrid& grid,
                    JobControl* control) {
    const auto cornersOnGrid = [&](int face) {
        std::array<Vec3, 3> corners = FaceCorners(mesh, mesh.faces[face]);
        for (Vec3& corner : corners) {
            corner = grid.ToGrid(corner);
        }
        return corners;
    };
    const FaceTree tree = BuildFaceTree(FaceCount(mesh), cornersOnGrid);

    // Vertices go inward along their normals until they meet the mesh.
    constexpr float before = 0.5f, behind = 3;
    const std::vector<Vec3> normals = EvenNormals(surface);
    std::vector<Vec3> former(surface.vertices.size()), moved = former;
    std::vector<float> hits(surface.vertices.size(), NAN); // how far each goes; NaN: meets nothing
    std::vector<Contact> contacts(surface.vertices.size());
    ParallelFor(VertexCount(surface), 1024, [&](int begin, int end) {
        for (int i = begin; i < end && !IsCancelled(control); i++) {
            const Vec3 place = former[i] = Position(surface.vertices[i]);
            const FaceProbe probe =
                MakeFaceProbe(place + normals[i] * before, place - normals[i] * behind);
            const FaceMeeting hit = FindNearestFace(tree, probe);
            if (hit.face >= 0) {
                hits[i] = hit.distance - before;
                const Vec3 meeting = place - normals[i] * hits[i];
                AddSide(contacts[i], SideAt(mesh, mesh.faces[hit.face], cornersOnGrid(hit.face),
                                            meeting, normals[i]));
            }
        }
    });
    std::vector<float> ways = hits;
    EvenOutWays(surface, ways);
    for (size_t i = 0; i < moved.size(); i++) {
        constexpr float largestStray = 2;
        if (std::abs(hits[i] - ways[i]) < largestStray) {
            ways[i] = hits[i];
        } else {
            contacts[i] = {};
        }
        moved[i] = former[i] - normals[i] * ways[i];
    }

    MoveOntoCreases(surface, moved, contacts);
    EvenOut(surface, contacts, moved);
    Unfold(surface, former, contacts, moved);
    for (int i = 0; i < VertexCount(surface); i++) {
        SetPosition(surface.vertices[i], moved[i]);
    }
    PartSides(surface, contacts);
}
