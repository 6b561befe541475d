#include "engine/scene/outdated_levels.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <utility>
#include <vector>

#include "engine/mesh/object3d.h"
#include "engine/scene/scene_objects.h"

namespace {

// Sums over the surface that has one texture. Other vertices and faces of the same surface give the
// same sums, so welding and sorting change nothing.
struct SurfaceSums {
    double area = 0;
    std::array<double, 3> places = {};
    std::array<double, 2> maps = {};
    std::array<double, 6> placesByMaps = {};
    double placeSize = 0, mapSize = 0; // of what was added to them
};
using SurfaceLook = std::map<int, SurfaceSums>; // by texture

SurfaceLook LookOf(const Object3D& mesh) {
    SurfaceLook look;
    // The first vertex key stands for all, whichever is shown.
    const auto placeOf = [&mesh](int vertex) {
        return mesh.keys.empty() ? Position(mesh.vertices[vertex])
                                 : mesh.keys[0].vertices[vertex].position;
    };
    for (const ObjectFace& face : mesh.faces) {
        const Vec3 a = placeOf(face.n0), b = placeOf(face.n1), c = placeOf(face.n2);
        const double area = Vec3Length(Cross(b - a, c - a));
        const Vec3 sum = a + b + c;
        const std::array<double, 3> place = {sum.x, sum.y, sum.z};
        std::array<double, 2> map = {};
        for (int corner = 0; corner < 3; corner++) {
            const ObjectVertex& vertex = mesh.vertices[Corner(face, corner)];
            map[0] += vertex.u;
            map[1] += vertex.v;
        }
        SurfaceSums& sums = look[face.nt];
        sums.area += area;
        for (int i = 0; i < 3; i++) {
            sums.places[i] += area * place[i];
            sums.placeSize += area * std::abs(place[i]);
            for (int j = 0; j < 2; j++) {
                sums.placesByMaps[2 * i + j] += area * place[i] * map[j];
            }
        }
        for (int j = 0; j < 2; j++) {
            sums.maps[j] += area * map[j];
            sums.mapSize += area * std::abs(map[j]);
        }
    }
    return look;
}

template <size_t count>
bool AreNear(const std::array<double, count>& a, const std::array<double, count>& b, double size) {
    constexpr double tolerance = 1e-4; // packing rounds places to a 32,000th of the object's size
    return std::ranges::equal(
        a, b, [&](double x, double y) { return std::abs(x - y) <= tolerance * size; });
}

bool LookAlike(const SurfaceSums& a, const SurfaceSums& b, double wholeArea) {
    return AreNear(std::array{a.area}, std::array{b.area}, wholeArea) &&
           AreNear(a.places, b.places, a.placeSize) && AreNear(a.maps, b.maps, a.mapSize) &&
           AreNear(a.placesByMaps, b.placesByMaps,
                   a.area > 0 ? a.placeSize * a.mapSize / a.area : 0);
}

bool LookAlike(const SurfaceLook& a, const SurfaceLook& b) {
    double wholeArea = 0;
    for (const auto& [texture, sums] : a) {
        wholeArea += sums.area;
    }
    return std::ranges::equal(a, b, [&](const auto& x, const auto& y) {
        return x.first == y.first && LookAlike(x.second, y.second, wholeArea);
    });
}

std::vector<Vec3> VertexPlaces(const Object3D& mesh) {
    std::vector<Vec3> places;
    places.reserve(mesh.vertices.size());
    for (const ObjectVertex& vertex : mesh.vertices) {
        places.push_back(Position(vertex));
    }
    return places;
}

// An even shape looks the same after a flip or half a turn, but its vertices have changed places.
bool HaveMoved(const std::vector<Vec3>& before, const std::vector<Vec3>& now) {
    constexpr float tolerance = 1e-4f; // packing rounds them
    float size = 0;
    for (const Vec3& place : before) {
        size = std::max(size, Vec3Length(place));
    }
    return before.size() == now.size() &&
           !std::ranges::equal(before, now, [&](const Vec3& a, const Vec3& b) {
               return Vec3Length(a - b) <= tolerance * size;
           });
}

} // namespace

struct LevelLook {
    uint64_t stamp = 0; // of the object's mesh when they were last found to agree
    SurfaceLook mesh, level;
    std::vector<Vec3> levelPlaces;
};

namespace {

std::shared_ptr<const LevelLook> LevelLookOf(const Object3D& mesh) {
    return std::make_shared<const LevelLook>(
        LevelLook{mesh.changed.Stamp(), LookOf(mesh), LookOf(*mesh.lod), VertexPlaces(*mesh.lod)});
}

// Sleeping objects don't change.
bool HasLevel(const Object3D& mesh) {
    return mesh.lod != nullptr && !mesh.swapped;
}

} // namespace

void NoteDetailLevels(const SceneObjects& scene, LevelLooks& looks) {
    LevelLooks noted;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const Object3D& mesh = *scene.addedObjects[i];
        if (HasLevel(mesh)) {
            const ObjectId id = scene.addedStates[i].id;
            const auto old = looks.find(id);
            const bool isNoted = old != looks.end() && old->second->stamp == mesh.changed.Stamp();
            noted[id] = isNoted ? old->second : LevelLookOf(mesh);
        }
    }
    looks = std::move(noted);
}

int DropOutdatedLevels(SceneObjects& scene, LevelLooks& looks) {
    int dropped = 0;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        Object3D& mesh = *scene.addedObjects[i];
        const auto found = looks.find(scene.addedStates[i].id);
        if (found == looks.end() || !HasLevel(mesh) ||
            found->second->stamp == mesh.changed.Stamp()) {
            continue;
        }
        std::shared_ptr<const LevelLook>& look = found->second;
        const std::shared_ptr<const LevelLook> now = LevelLookOf(mesh);
        if (!LookAlike(look->level, now->level) || HaveMoved(look->levelPlaces, now->levelPlaces)) {
            look = now;
        } else if (LookAlike(look->mesh, now->mesh)) {
            // Small changes add up, so they are compared with the first state.
            look = std::make_shared<const LevelLook>(
                LevelLook{mesh.changed.Stamp(), look->mesh, look->level, look->levelPlaces});
        } else {
            looks.erase(found);
            mesh.lod = nullptr;
            mesh.changed = true;
            dropped++;
        }
    }
    return dropped;
}
