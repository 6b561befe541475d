#include "engine/formats/fbx/fbx_import.h"

#include <algorithm>
#include <functional>
#include <map>
#include <utility>

#include "engine/formats/fbx/fbx_figures.h"
#include "engine/formats/fbx/fbx_transforms.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_text.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr int oldestVersion = 6000;
constexpr const char* damagedReason = "The FBX file is damaged or cut short.";

// No value: one is damaged. Meshes that no model shows stay empty.
std::optional<std::vector<FbxGeometry>> ReadGeometries(const FbxImportState& state) {
    std::vector<char> isShown(state.meshes.size());
    for (const FbxModelSlot& slot : state.slots) {
        if (slot.meshIndex >= 0) {
            isShown[slot.meshIndex] = true;
        }
    }
    std::vector<FbxGeometry> geometries(state.meshes.size());
    std::atomic<bool> damaged = false;
    ParallelFor(static_cast<int>(geometries.size()), 1, [&](int mesh, int) {
        if (!isShown[mesh]) {
            return;
        }
        if (std::optional<FbxGeometry> geometry = ReadFbxGeometry(state, state.meshes[mesh])) {
            geometries[mesh] = std::move(*geometry);
        } else {
            damaged = true;
        }
    });
    return damaged ? std::nullopt : std::optional(std::move(geometries));
}

bool IsFace(const MeshPolygon& polygon) {
    return polygon.cornerCount >= 3;
}

// The models whose meshes can be seen.
std::vector<FbxShownMesh> FindShownMeshes(const FbxImportState& state,
                                          const std::vector<FbxGeometry>& geometries,
                                          ModelResult& result) {
    std::vector<char> isSeen;
    for (const FbxGeometry& geometry : geometries) {
        const bool isCloud =
            state.isOurs && geometry.mesh.polygons.empty() && !geometry.mesh.positions.empty();
        isSeen.push_back(isCloud || std::ranges::any_of(geometry.mesh.polygons, IsFace));
        if (!std::ranges::all_of(geometry.mesh.polygons, IsFace)) {
            AddRemark(result, linesLeftOut);
        }
    }
    std::vector<FbxShownMesh> shown;
    for (int slot = 0; slot < std::ssize(state.slots); slot++) {
        const int mesh = state.slots[slot].meshIndex;
        if (mesh >= 0 && isSeen[mesh]) {
            shown.push_back({slot, &geometries[mesh]});
        } else if (mesh >= 0) {
            AddRemark(result, "The mesh \"" + state.slots[slot].name + "\" has no faces.");
        }
    }
    return shown;
}

bool IsTooLarge(std::span<const FbxShownMesh> shown) {
    ModelBudget budget;
    return !std::ranges::all_of(shown, [&](const FbxShownMesh& each) {
        const PolygonMesh& mesh = each.geometry->mesh;
        return budget.Spend(std::max(std::ssize(mesh.positions), std::ssize(mesh.corners)));
    });
}

std::set<FbxLook> CollectLooks(const FbxImportState& state, std::span<const FbxShownMesh> shown) {
    std::set<FbxLook> looks;
    for (const auto& [slot, geometry] : shown) {
        std::optional<std::pair<int, int>> last;
        for (size_t i = 0; i < geometry->mesh.polygons.size(); i++) {
            const std::pair places = {geometry->mesh.polygons[i].material,
                                      geometry->textureIds.empty() ? -1 : geometry->textureIds[i]};
            if (std::exchange(last, places) != places) {
                looks.insert(LookOfPolygon(state, state.slots[slot], places.first, places.second));
            }
        }
    }
    return looks;
}

// The way by which the mesh's own place moves it.
ExactPoint WayOfMesh(const FbxImportState& state, const FbxShownMesh& mesh, const Mat4& world) {
    const Mat4 turn = FbxGeometricMatrix(state.slots[mesh.slot].transform) * world * state.axes *
                      FileToSystem(FileAxes::YUp);
    const Vec3& place = mesh.geometry->place;
    ExactPoint way;
    for (size_t axis = 0; axis < way.size(); axis++) {
        way[axis] = (double{place.x} * turn[axis] + double{place.y} * turn[4 + axis] +
                     double{place.z} * turn[8 + axis]) *
                    state.unitScale * centimetresToUnits;
    }
    return way;
}

// Node k shows mesh k as the file was saved. False: one is damaged.
bool AddMeshNodes(const FbxAssembly& assembly, std::span<const FbxShownMesh> shown,
                  ModelScene& scene) {
    const FbxImportState& state = assembly.state;
    const std::vector<Mat4> world = ComputeFbxWorldMatrices(state);
    std::map<std::string, int> names;
    for (const FbxShownMesh& mesh : shown) {
        const FbxModelSlot& slot = state.slots[mesh.slot];
        ModelSceneAddObject(scene, MakeUniqueModelName(slot.name, names), {}).isAlternative =
            slot.isLowerLevel;
    }
    std::atomic<bool> damaged = false;
    ParallelFor(static_cast<int>(shown.size()), 1, [&](int index, int) {
        const auto& [slot, geometry] = shown[index];
        const ExactPoint way = WayOfMesh(state, shown[index], world[slot]);
        const Vec3 far = FarPlaceOf(way);
        const Vec3 place = far != Vec3()
                               ? far
                               : PlaceThatStays(assembly, Transformed(TranslationOf(world[slot]),
                                                                      assembly.toSystem));
        std::optional<PolygonObject> built = BuildFbxGeometryObject(
            state, slot, *geometry, assembly.materials,
            {world, assembly.toSystem * ComposeMatrix(PointFrom(place, way))});
        if (!built) {
            damaged = true;
            return;
        }
        Object3D& object = *scene.nodes[index].object;
        object.vertices = std::move(built->object.vertices);
        object.faces = std::move(built->object.faces);
        object.x = place.x;
        object.y = place.y;
        object.z = place.z;
    });
    return !damaged;
}

bool HasAnimatedRigidMesh(const FbxImportState& state, std::span<const FbxShownMesh> shown) {
    const auto varies = [&](const FbxChannel& channel) {
        return channel.curve >= 0 &&
               std::ranges::adjacent_find(state.curves[channel.curve], std::not_equal_to(),
                                          &FbxKey::value) != state.curves[channel.curve].end();
    };
    std::vector<char> moves(state.slots.size());
    for (const FbxTake& take : state.takes) {
        for (const auto& [slot, track] : take.tracks) {
            moves[slot] = moves[slot] || std::ranges::any_of(track, varies);
        }
    }
    for (const int slot : state.parentsFirst) {
        const int parent = state.slots[slot].parent;
        moves[slot] = moves[slot] || (parent >= 0 && moves[parent]);
    }
    return std::ranges::any_of(shown, [&](const FbxShownMesh& mesh) {
        return moves[mesh.slot] && mesh.geometry->influences.empty();
    });
}

ModelResult AssembleScene(const FbxImportState& state) {
    const std::optional<std::vector<FbxGeometry>> geometries = ReadGeometries(state);
    if (!geometries) {
        return RefuseModel(damagedReason);
    }
    ModelResult result;
    const std::vector<FbxShownMesh> shown = FindShownMeshes(state, *geometries, result);
    if (IsTooLarge(shown)) {
        return RefuseModel(modelTooLarge);
    }
    const FbxAssembly assembly = {
        state, AddFbxMaterials(state, CollectLooks(state, shown), result),
        state.axes *
            FileToSystem(FileAxes::YUp, static_cast<float>(state.unitScale * centimetresToUnits)),
        Transformed(state.place, state.axes * FileToSystem(FileAxes::YUp))};
    if (!AddMeshNodes(assembly, shown, result.scene) || !AddFbxFigures(assembly, shown, result)) {
        return RefuseModel(
            "A mesh of the FBX file names points that it lacks, or lies beyond all numbers.");
    }
    for (ModelNode& node : result.scene.nodes) {
        MoveModelObject(*node.object, assembly.place);
    }
    if (result.scene.nodes.empty()) {
        return RefuseModel("The FBX file holds neither meshes with faces nor a skeleton.");
    }
    for (const std::string& things : state.leftOut) {
        AddRemark(result, "The file's " + things + " were left out.");
    }
    if (std::ranges::any_of(
            shown, [&](const FbxShownMesh& mesh) { return state.slots[mesh.slot].isLowerLevel; })) {
        AddRemark(result, "Lower levels of detail are imported only if they are chosen by name.");
    }
    if (HasAnimatedRigidMesh(state, shown)) {
        AddRemark(result, "The animation of meshes without a skin was left out.");
    }
    return result;
}

} // namespace

ModelResult ImportFbx(const ModelSource& source) {
    const bool isText = !TextOfBytes(source.bytes).starts_with(fbxBinaryMagic);
    const std::optional<FbxNode> document =
        isText ? ReadFbxText(source.bytes) : ReadFbxBinary(source.bytes);
    if (!document) {
        return RefuseModel(isText ? "The file is no FBX file, or it is cut short." : damagedReason);
    }
    const FbxValue version =
        FbxValueAt(FbxChild(FbxChild(*document, "FBXHeaderExtension"), "FBXVersion"), 0);
    if (version.integer > 0 && version.integer < oldestVersion) {
        return RefuseModel("FBX files of version " + std::to_string(version.integer) +
                           " can't be read. Save the model as FBX 7 or as glTF.");
    }
    if (!HasFbxChild(*document, "Objects")) {
        return RefuseModel("The file holds no FBX objects.");
    }
    // Whatever wrote a version also wrote connections, so a text without them has lost its end.
    const bool isCutShort = isText && version.integer > 0 && !HasFbxChild(*document, "Connections");
    const std::optional<FbxImportState> state = ReadFbxImportState(*document, isText);
    return state && !isCutShort ? AssembleScene(*state) : RefuseModel(damagedReason);
}
