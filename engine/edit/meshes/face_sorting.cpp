#include "engine/edit/meshes/face_sorting.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr std::array<std::string_view, 3> lines = {"SORTING", "SORTING ALEA", "SORTING RECURS"};
constexpr std::array<std::string_view, 3> tips = {"SORTING FACES", "SORTING FACES ALEA",
                                                  "SORTING FACES RECURS"};

std::vector<Vec3> FaceCentres(const Object3D& mesh) {
    std::vector<Vec3> centres;
    for (const ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCorners(mesh, face);
        centres.push_back((a + b + c) * (1.0f / 3));
    }
    return centres;
}

Vec3 CentreOfSelected(const Object3D& mesh) {
    const std::vector<Vec3> centres = FaceCentres(mesh);
    Vec3 sum;
    float count = 0;
    for (int i = 0; i < FaceCount(mesh); i++) {
        if (mesh.faces[i].mark != 0) {
            sum += centres[i];
            count++;
        }
    }
    return sum * (1 / std::max(count, 1.0f));
}

// Three half waves along each of x and z; none along a side without length.
float WaveAt(const Vec3& place, const ObjectBounds& box) {
    constexpr float halfWaves = 3 * std::numbers::pi_v<float>;
    const Vec3 size = box.max - box.min, way = place - box.min;
    return std::sin((size.z > 0 ? way.z * halfWaves / size.z : 0) +
                    (size.x > 0 ? way.x * halfWaves / size.x : 0));
}

std::vector<float> DistanceKeys(const Object3D& mesh, bool isWavy) {
    constexpr float waveHeight = 0.2f;
    const Vec3 from = CentreOfSelected(mesh);
    std::vector<float> distances;
    for (const Vec3& centre : FaceCentres(mesh)) {
        distances.push_back(Vec3Dot(centre - from, centre - from));
    }
    if (isWavy) {
        const ObjectBounds box = VertexBounds(mesh);
        const float height = waveHeight * std::ranges::max(distances);
        const std::vector<Vec3> centres = FaceCentres(mesh);
        for (size_t i = 0; i < distances.size(); i++) {
            distances[i] -= height * WaveAt(centres[i], box);
        }
    }
    return distances;
}

std::vector<float> RingKeys(const Object3D& mesh) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(mesh);
    BuildFaceNeighboursWelded(*copy);
    for (int i = 0; i < FaceCount(mesh); i++) {
        copy->faces[i].tag = mesh.faces[i].mark != 0 ? 1 : 0;
    }
    PropagateTagRings(*copy);
    std::vector<float> keys;
    for (const ObjectFace& face : copy->faces) {
        keys.push_back(static_cast<float>(-face.tag));
    }
    return keys;
}

void SortFaces(Object3D& mesh, FaceOrder order) {
    const std::vector<float> keys =
        order == FaceOrder::Rings ? RingKeys(mesh) : DistanceKeys(mesh, order == FaceOrder::Wavy);
    std::vector<int> numbers(keys.size());
    std::iota(numbers.begin(), numbers.end(), 0);
    std::ranges::stable_sort(numbers, {}, [&](int face) { return keys[face]; });
    std::vector<ObjectFace> sorted;
    for (const int face : numbers) {
        sorted.push_back(mesh.faces[face]);
        sorted.back().neighbour = {-1, -1, -1};
    }
    mesh.faces = std::move(sorted);
    mesh.hasNeighbours = false;
    mesh.changed = true;
}

void SelectNearestFace(Object3D& mesh, const Vec3& place) {
    const std::vector<Vec3> centres = FaceCentres(mesh);
    const auto nearest = std::ranges::min_element(
        centres, {}, [&](const Vec3& centre) { return Vec3Length(centre - place); });
    for (ObjectFace& face : mesh.faces) {
        face.mark = 0;
    }
    mesh.faces[nearest - centres.begin()].mark = 1;
}

} // namespace

Outcome SortFacesFromSelected(Edit& edit, FaceOrder order) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, target.front());
    if (!HasSelectedFaces(mesh)) {
        return Refused("You must select Faces before...");
    }
    JournalLine(edit, lines[static_cast<int>(order)]);
    if (mesh.lod != nullptr && !mesh.lod->faces.empty()) {
        SelectNearestFace(*mesh.lod, CentreOfSelected(mesh));
        SortFaces(*mesh.lod, order);
    }
    SortFaces(mesh, order);
    return Done(tips[static_cast<int>(order)]);
}
