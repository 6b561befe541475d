#include "engine/scene/snapshots/object_snapshots.h"

#include <unordered_map>

#include "engine/animation/bone_pose.h"
#include "engine/animation/skeleton_tools.h"
#include "engine/mesh/object_swap.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int objectsOfJob = 16;

template <typename T>
const T& OrFresh(const T* record) {
    static const T fresh;
    return record != nullptr ? *record : fresh;
}

template <typename T>
std::shared_ptr<const T> ShareIfSame(T taken, const std::shared_ptr<const T>& last) {
    return last != nullptr && *last == taken ? last : std::make_shared<const T>(std::move(taken));
}

// Finds the objects of a snapshot by their ids. Most have the number that they have in the other.
class ObjectFinder {
public:
    ObjectFinder(const TablesSnapshot& itsTables, const std::vector<ObjectId>& itsIds)
        : tables(itsTables), ids(itsIds) {
        const auto idOf = [](const auto& object) { return object->state.id; };
        if (!std::ranges::equal(ids, tables.objects, {}, {}, idOf)) {
            for (size_t i = 0; i < tables.objects.size(); i++) {
                numbers[idOf(tables.objects[i])] = i;
            }
            isInOrder = false;
        }
    }

    bool IsInOrder() const { return isInOrder; }
    // The one with the id of this number; null: there is none.
    const std::shared_ptr<const ObjectSnapshot>& operator[](size_t number) const {
        static const std::shared_ptr<const ObjectSnapshot> none;
        if (isInOrder) {
            return tables.objects[number];
        }
        const auto found = numbers.find(ids[number]);
        return found != numbers.end() ? tables.objects[found->second] : none;
    }

private:
    const TablesSnapshot& tables;
    const std::vector<ObjectId>& ids;
    std::unordered_map<ObjectId, size_t> numbers;
    bool isInOrder = true;
};

std::vector<ObjectId> IdsOf(const TablesSnapshot& tables) {
    std::vector<ObjectId> ids;
    ids.reserve(tables.objects.size());
    for (const auto& object : tables.objects) {
        ids.push_back(object->state.id);
    }
    return ids;
}

ObjectRef ObjectOfNumber(int number, int worldCount) {
    return number < worldCount ? ObjectRef{false, number} : ObjectRef{true, number - worldCount};
}

// ---- Comparing

// Planes that aren't in use may come from a file as no numbers, which equal nothing.
bool HaveSameSettings(const KeptObject& a, const KeptObject& b) {
    if (&a == &b || a == b) {
        return true;
    }
    if (a.planes == b.planes || !HaveSameBytes<Vec4>(a.planes, b.planes)) {
        return false;
    }
    KeptObject first = a, second = b;
    first.planes = second.planes = {};
    return first == second;
}

bool IsSameVertexButSelection(KeptVertex a, const KeptVertex& b) {
    a.keyFlag = b.keyFlag;
    return std::memcmp(&a, &b, sizeof(a)) == 0;
}

// Operations find the faces that they select by their tags.
bool IsSameFaceButSelection(KeptFace a, const KeptFace& b) {
    a.mark = b.mark;
    a.tag = b.tag;
    return std::memcmp(&a, &b, sizeof(a)) == 0;
}

bool AreSameMeshes(const MeshSnapshot* a, const MeshSnapshot* b);

// Whatever is selected in them.
bool HaveSameGeometry(const MeshSnapshot& a, const MeshSnapshot& b) {
    const auto sameKeys = [](const VertexKeySnapshot& x, const VertexKeySnapshot& y) {
        return x.name == y.name && HaveSameElements(x.vertices, y.vertices);
    };
    const auto sameVersions = [](const auto& x, const auto& y) {
        return AreSameMeshes(x.get(), y.get());
    };
    return AreAllAlike(a.vertices, b.vertices, IsSameVertexButSelection) &&
           AreAllAlike(a.faces, b.faces, IsSameFaceButSelection) &&
           std::ranges::equal(a.keys, b.keys, sameKeys) &&
           std::ranges::equal(a.versions, b.versions, sameVersions);
}

bool HaveSameCorners(const KeptFace& a, const KeptFace& b) {
    return a.n0 == b.n0 && a.n1 == b.n1 && a.n2 == b.n2;
}

// What baked copies of an object show of it.
bool LookAlike(const MeshSnapshot& a, const MeshSnapshot& b) {
    const auto sameVertex = [](const KeptVertex& x, const KeptVertex& y) {
        return x.x == y.x && x.y == y.y && x.z == y.z && x.u == y.u && x.v == y.v;
    };
    const auto sameFace = [](const KeptFace& x, const KeptFace& y) {
        return HaveSameCorners(x, y) && x.nt == y.nt;
    };
    return AreAllAlike(a.vertices, b.vertices, sameVertex) &&
           AreAllAlike(a.faces, b.faces, sameFace);
}

bool HaveSameVerticesAndFaces(const MeshSnapshot& a, const MeshSnapshot& b) {
    return HaveSameElements(a.vertices, b.vertices) && HaveSameElements(a.faces, b.faces);
}

bool AreSameMeshes(const MeshSnapshot* a, const MeshSnapshot* b) {
    if (a == b || a == nullptr || b == nullptr) {
        return a == b;
    }
    return HaveSameSettings(*a->settings, *b->settings) && HaveSameGeometry(*a, *b) &&
           HaveSameVerticesAndFaces(*a, *b);
}

bool AreSameSkeletons(const SkeletonSnapshot* a, const SkeletonSnapshot* b) {
    if (a == b || a == nullptr || b == nullptr) {
        return a == b;
    }
    return (a->bones == b->bones || *a->bones == *b->bones) &&
           std::ranges::equal(a->keys, b->keys, HaveSameElements<BonePose>);
}

void CompareObjects(const ObjectSnapshot& a, const ObjectSnapshot& b, SceneChanges& changes) {
    const ObjectId id = b.state.id;
    if (!HaveSameGeometry(*a.mesh, *b.mesh)) {
        changes.meshes.push_back(id);
    } else if (!HaveSameVerticesAndFaces(*a.mesh, *b.mesh)) {
        changes.selection = true;
    }
    const bool keepsCopy = b.precalculated != nullptr && b.precalculated == a.precalculated;
    if (keepsCopy &&
        (a.worldState.smoothing != b.worldState.smoothing || !LookAlike(*a.mesh, *b.mesh))) {
        changes.outdated.push_back(id);
    }
    changes.selection |= a.state.selected != b.state.selected;

    KeptObjectState state = a.state;
    state.selected = b.state.selected;
    if (state != b.state || a.worldState != b.worldState || a.addedState != b.addedState ||
        a.animated != b.animated || !HaveSameSettings(*a.mesh->settings, *b.mesh->settings) ||
        !AreSameMeshes(a.precalculated.get(), b.precalculated.get()) ||
        !AreSameMeshes(a.precalculatedBump.get(), b.precalculatedBump.get())) {
        changes.objects.push_back(id);
    }
    if (!AreSameSkeletons(a.skeleton.get(), b.skeleton.get()) ||
        !AreSameSkeletons(a.boneList.get(), b.boneList.get())) {
        changes.skeletons.push_back(id);
    }
}

size_t OwnBytesOfMesh(const MeshSnapshot* mesh, const MeshSnapshot* other) {
    if (mesh == nullptr || mesh == other) {
        return 0;
    }
    const MeshSnapshot& old = OrFresh(other);
    size_t bytes = OwnBytes(mesh->vertices, old.vertices) + OwnBytes(mesh->faces, old.faces);
    for (size_t i = 0; i < mesh->keys.size(); i++) {
        bytes += OwnBytes(mesh->keys[i].vertices,
                          OrFresh(i < old.keys.size() ? &old.keys[i] : nullptr).vertices);
    }
    for (size_t i = 0; i < objectVersions.size(); i++) {
        bytes += OwnBytesOfMesh(mesh->versions[i].get(), old.versions[i].get());
    }
    return bytes;
}

// ---- Taking

std::shared_ptr<const KeptObject> TakeSettings(const Object3D& mesh, const MeshSnapshot& last) {
    return last.settings != nullptr && HaveSameSettings(mesh, *last.settings)
               ? last.settings
               : std::make_shared<const KeptObject>(mesh);
}

// Its geometry is that of the last one.
std::shared_ptr<const MeshSnapshot> TakeUnmarkedMesh(
    const Object3D& mesh, const std::shared_ptr<const MeshSnapshot>& last) {
    MeshSnapshot taken = *last;
    taken.settings = TakeSettings(mesh, *last);
    return ShareIfSame(std::move(taken), last);
}

std::shared_ptr<const MeshSnapshot> TakeMesh(const Object3D* mesh,
                                             const std::shared_ptr<const MeshSnapshot>& last,
                                             UnlikePieces unlike) {
    if (mesh == nullptr) {
        return nullptr;
    }
    if (mesh->swapped) {
        const std::unique_ptr<Object3D> loaded = CopyWholeObject(*mesh);
        if (EnsureObjectLoaded(*loaded)) {
            return TakeMesh(loaded.get(), last, unlike);
        }
    }
    const MeshSnapshot& old = OrFresh(last.get());
    MeshSnapshot taken;
    taken.settings = TakeSettings(*mesh, old);
    taken.vertices = TakePieces(mesh->vertices, old.vertices, unlike);
    taken.faces = TakePieces(mesh->faces, old.faces, unlike);
    for (size_t i = 0; i < mesh->keys.size(); i++) {
        const VertexKeySnapshot& oldKey = OrFresh(i < old.keys.size() ? &old.keys[i] : nullptr);
        const VertexKey& key = mesh->keys[i];
        taken.keys.push_back({key.name, TakePieces(key.vertices, oldKey.vertices, unlike)});
    }
    for (size_t i = 0; i < objectVersions.size(); i++) {
        taken.versions[i] = TakeMesh((mesh->*objectVersions[i]).get(), old.versions[i], unlike);
    }
    return ShareIfSame(std::move(taken), last);
}

std::shared_ptr<const SkeletonSnapshot> TakeSkeleton(
    const Skeleton* skeleton, const std::shared_ptr<const SkeletonSnapshot>& last) {
    if (skeleton == nullptr) {
        return nullptr;
    }
    const SkeletonSnapshot& old = OrFresh(last.get());
    SkeletonSnapshot taken;
    taken.bones = ShareIfSame<KeptSkeleton>(*skeleton, old.bones);
    for (size_t i = 0; i < skeleton->keys.size(); i++) {
        taken.keys.push_back(
            TakePieces(skeleton->keys[i], OrFresh(i < old.keys.size() ? &old.keys[i] : nullptr)));
    }
    return ShareIfSame(std::move(taken), last);
}

std::shared_ptr<const ObjectSnapshot> TakeObject(const SceneObjects& scene, ObjectRef object,
                                                 const std::shared_ptr<const ObjectSnapshot>& last,
                                                 bool hasLastGeometry, UnlikePieces unlike) {
    const ObjectSnapshot& old = OrFresh(last.get());
    const Object3D& mesh = ObjectOf(scene, object);
    ObjectSnapshot taken;
    taken.state = StateOf(scene, object);
    taken.mesh =
        hasLastGeometry ? TakeUnmarkedMesh(mesh, old.mesh) : TakeMesh(&mesh, old.mesh, unlike);
    if (object.added) {
        taken.addedState = scene.addedStates[object.index];
        taken.animated = scene.addedAnimated[object.index];
    } else {
        const WorldObjectState& state = scene.worldStates[object.index];
        taken.worldState = state;
        taken.animated = scene.worldAnimated[object.index];
        taken.precalculated = TakeMesh(state.precalculated.get(), old.precalculated, unlike);
        taken.precalculatedBump =
            TakeMesh(state.precalculatedBump.get(), old.precalculatedBump, unlike);
        taken.skeleton = TakeSkeleton(scene.worldSkeletons[object.index].get(), old.skeleton);
        taken.boneList = TakeSkeleton(state.boneList.get(), old.boneList);
    }
    return ShareIfSame(std::move(taken), last);
}

// ---- Restoring

// What was found out about the geometry no longer holds.
void ForgetCalculated(Object3D& mesh, bool withNeighbours) {
    mesh.changed = true;
    mesh.radius = mesh.sphereRadius = -1;
    mesh.sortWindow = -1;
    mesh.hasNeighbours = false; // the welded ones depend on positions, too
    mesh.edgeList.clear();
    mesh.vertexBuffer = mesh.vertexBuffer2 = nullptr;
    if (withNeighbours) {
        for (ObjectFace& face : mesh.faces) {
            face.neighbour = {-1, -1, -1};
        }
    }
}

// `present` is null if the mesh is new. Settings are always written: objects got other numbers
// since `present` was taken.
void RestoreMesh(std::unique_ptr<Object3D>& mesh, const MeshSnapshot* wanted,
                 const MeshSnapshot* present) {
    if (wanted == nullptr) {
        mesh.reset();
        return;
    }
    if (mesh == nullptr || !EnsureObjectLoaded(*mesh)) {
        mesh = std::make_unique<Object3D>();
        present = nullptr;
    }
    static_cast<KeptObject&>(*mesh) = *wanted->settings;
    if (wanted == present) {
        return;
    }
    const MeshSnapshot& there = OrFresh(present);
    RestorePieces(mesh->vertices, wanted->vertices, there.vertices);
    const bool hadSameCorners =
        RestorePieces(mesh->faces, wanted->faces, there.faces, HaveSameCorners);
    mesh->keys.resize(wanted->keys.size());
    for (size_t i = 0; i < mesh->keys.size(); i++) {
        mesh->keys[i].name = wanted->keys[i].name;
        RestorePieces(mesh->keys[i].vertices, wanted->keys[i].vertices,
                      OrFresh(i < there.keys.size() ? &there.keys[i] : nullptr).vertices);
    }
    for (size_t i = 0; i < objectVersions.size(); i++) {
        RestoreMesh(*mesh.*objectVersions[i], wanted->versions[i].get(), there.versions[i].get());
    }
    if (!HaveSameGeometry(*wanted, there)) {
        ForgetCalculated(*mesh, !hadSameCorners);
    }
}

void RestoreSkeleton(std::unique_ptr<Skeleton>& skeleton, const SkeletonSnapshot* wanted,
                     const SkeletonSnapshot* present) {
    if (wanted == nullptr) {
        skeleton.reset();
        return;
    }
    if (skeleton == nullptr) {
        skeleton = std::make_unique<Skeleton>();
    } else if (wanted == present) {
        return;
    }
    static_cast<KeptSkeleton&>(*skeleton) = *wanted->bones;
    skeleton->keys.resize(wanted->keys.size());
    for (size_t i = 0; i < wanted->keys.size(); i++) {
        RestorePieces(skeleton->keys[i], wanted->keys[i]);
    }
    skeleton->boneMatrices.resize(skeleton->bones.size());
    ComputeRestPose(*skeleton);
    ComputeKeyMaxTranslations(*skeleton);
}

void RestoreObject(SceneRecord& scene, ObjectRef object, const ObjectSnapshot& wanted,
                   const ObjectSnapshot& present) {
    const int i = object.index;
    static_cast<KeptObjectState&>(StateOf(scene, object)) = wanted.state;
    RestoreMesh((object.added ? scene.addedObjects : scene.worldObjects)[i], wanted.mesh.get(),
                present.mesh.get());
    if (object.added) {
        static_cast<KeptAddedState&>(scene.addedStates[i]) = wanted.addedState;
        scene.addedAnimated[i] = wanted.animated;
        return;
    }
    WorldObjectState& state = scene.worldStates[i];
    static_cast<KeptWorldState&>(state) = wanted.worldState;
    scene.worldAnimated[i] = wanted.animated;
    RestoreSkeleton(scene.worldSkeletons[i], wanted.skeleton.get(), present.skeleton.get());
    RestoreSkeleton(state.boneList, wanted.boneList.get(), present.boneList.get());
    RestoreMesh(state.precalculated, wanted.precalculated.get(), present.precalculated.get());
    RestoreMesh(state.precalculatedBump, wanted.precalculatedBump.get(),
                present.precalculatedBump.get());
    if (wanted.precalculated != present.precalculated) {
        FreeWorldVertexBuffers(scene, i);
        state.vegetalShadowBuffer.reset();
        state.emittanceBuffer.reset();
    }
}

} // namespace

TablesSnapshot TakeTables(const SceneObjects& scene, const TablesSnapshot& last,
                          MeshesToRead meshes) {
    TablesSnapshot taken;
    taken.worldCount = WorldObjectCount(scene);
    const int count = taken.worldCount + AddedObjectCount(scene);
    std::vector<ObjectId> ids(count);
    taken.stamps.resize(count);
    for (int i = 0; i < count; i++) {
        const ObjectRef object = ObjectOfNumber(i, taken.worldCount);
        ids[i] = StateOf(scene, object).id;
        taken.stamps[i] = ObjectOf(scene, object).changed.Stamp();
    }
    const ObjectFinder old(last, ids);
    const bool skipsUnmarked = meshes == MeshesToRead::Marked && old.IsInOrder();
    const UnlikePieces unlike =
        meshes == MeshesToRead::Marked ? UnlikePieces::Null : UnlikePieces::Copied;
    taken.objects.resize(count);
    ParallelFor(count, objectsOfJob, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            taken.objects[i] =
                TakeObject(scene, ObjectOfNumber(i, taken.worldCount), old[i],
                           skipsUnmarked && taken.stamps[i] == last.stamps[i], unlike);
        }
    });
    return taken;
}

void CompareTables(const TablesSnapshot& before, const TablesSnapshot& after,
                   SceneChanges& changes) {
    const std::vector<ObjectId> ids = IdsOf(after);
    const ObjectFinder old(before, ids);
    changes.tables = !old.IsInOrder() || before.worldCount != after.worldCount;
    for (size_t i = 0; i < ids.size(); i++) {
        if (old[i] != nullptr && old[i] != after.objects[i]) {
            CompareObjects(*old[i], *after.objects[i], changes);
        }
    }
}

size_t OwnBytes(const TablesSnapshot& snapshot, const TablesSnapshot& other) {
    const std::vector<ObjectId> ids = IdsOf(snapshot);
    const ObjectFinder others(other, ids);
    size_t bytes = 0;
    for (size_t i = 0; i < ids.size(); i++) {
        const ObjectSnapshot& object = *snapshot.objects[i];
        const ObjectSnapshot& old = OrFresh(others[i].get());
        if (&object != &old) {
            bytes += OwnBytesOfMesh(object.mesh.get(), old.mesh.get()) +
                     OwnBytesOfMesh(object.precalculated.get(), old.precalculated.get()) +
                     OwnBytesOfMesh(object.precalculatedBump.get(), old.precalculatedBump.get());
        }
    }
    return bytes;
}

void RestoreTables(SceneRecord& scene, const TablesSnapshot& wanted,
                   const TablesSnapshot& present) {
    const std::vector<ObjectId> ids = IdsOf(wanted);
    const ObjectFinder there(present, ids);
    const bool areInPlace = there.IsInOrder() && wanted.worldCount == present.worldCount;
    if (!areInPlace) {
        ArrangeObjects(scene, std::span(ids).first(wanted.worldCount),
                       std::span(ids).subspan(wanted.worldCount));
    }
    for (int i = 0; i < static_cast<int>(ids.size()); i++) {
        if (areInPlace && wanted.objects[i] == there[i]) {
            continue;
        }
        RestoreObject(scene, ObjectOfNumber(i, wanted.worldCount), *wanted.objects[i],
                      OrFresh(there[i].get()));
    }
}
