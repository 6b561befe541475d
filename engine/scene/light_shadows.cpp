#include "engine/scene/light_shadows.h"

#include <algorithm>
#include <array>
#include <map>
#include <span>
#include <utility>

#include "engine/image/glass_pictures.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/mesh/near_copies.h"
#include "engine/render/render_device.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/vegetation_object.h"

namespace {

constexpr int emitTexture = 2; // storedFlags of a texture that light shines through
constexpr int noPlants = 1;    // vegetalBspMode
constexpr int displayedPlants = -2;

constexpr int linkedRoomSteps = 7;
constexpr float footprintMargin = 0.3f;
constexpr float nearHeight = 0.65f; // of a lamp's reach
constexpr int volumeFaceCount = 6;  // small trees are quick to ask and to build
constexpr float leastNormalLength = 0.5f;
constexpr float edgeOn = 1e-4f; // faces nearly along the rays throw shadows without width

bool IsExterior(const Object3D& object) {
    return object.status == exteriorStatus;
}

bool IsInterior(const Object3D& object) {
    return object.status == roomStatus || object.status == solidStatus;
}

// ---- Volumes

struct Light {
    Vec3 light; // position, or direction of the rays
    bool isDirection;

    Vec3 RayTo(const Vec3& point) const { return isDirection ? light : point - light; }
};

// Light shines through glass.
void RemoveGlass(MeshMerger& casters, const SceneTextures& textures, size_t first) {
    std::map<int, bool> isGlass; // by texture
    const auto lastFaces = std::ranges::remove_if(
        std::span(casters.faces).subspan(first), [&](const ObjectFace& face) {
            if (face.ref == 0) {
                return false;
            }
            const auto [known, isNew] = isGlass.try_emplace(face.nt);
            if (isNew) {
                known->second = IsPictureOfGlass(TexturePixels(textures, face.nt)->pixels);
            }
            return known->second;
        });
    casters.faces.resize(casters.faces.size() - lastFaces.size());
}

// World objects have their normals turned inward: to the visible side of rooms, and away from that
// of all others. Shadows begin at faces whose visible side is dark, so lit ones lie outside.
void AddCaster(MeshMerger& casters, const SceneTextures& textures, const Object3D& object) {
    const size_t first = casters.faces.size();
    MeshMergerAddObjectWorld(casters, object);
    RemoveGlass(casters, textures, first);
    if (object.status == roomStatus) {
        return;
    }
    for (ObjectFace& face : std::span(casters.faces).subspan(first)) {
        std::swap(face.n1, face.n2);
        Vec3Negate(face.normal);
    }
}

// One for most of the objects: a single far one leaves the shadows of the others exact.
Vec3 OriginAmong(const SceneRecord& scene, std::span<const int> objects) {
    std::vector<Vec3> places;
    for (const int object : objects) {
        places.push_back(PointNear(*scene.worldObjects[object]));
    }
    if (places.empty()) {
        return {};
    }
    const auto middle = places.begin() + (std::ssize(places) - 1) / 2;
    std::ranges::nth_element(places, middle, {}, Vec3Length);
    return OriginFor(*middle);
}

// As seen from the origin. With room made first: the arrays' growth took as long as all else that a
// lamp needs.
MeshMerger MergeCasters(const SceneRecord& scene, std::span<const int> objects,
                        const Vec3& origin) {
    size_t vertexCount = 0, faceCount = 0;
    for (const int object : objects) {
        vertexCount += scene.worldObjects[object]->vertices.size();
        faceCount += scene.worldObjects[object]->faces.size();
    }
    MeshMerger casters;
    casters.vertices.reserve(vertexCount);
    casters.faces.reserve(faceCount);
    for (const int object : objects) {
        const Object3D& mesh = *scene.worldObjects[object];
        AddCaster(casters, scene, origin == Vec3() ? mesh : *CopySeenFrom(origin, mesh));
    }
    return casters;
}

Vec3 CornerOf(const MeshMerger& casters, int face, int corner) {
    return Position(casters.vertices[Corner(casters.faces[face], corner)]);
}

bool IsTurnedAway(const MeshMerger& casters, int face, const Light& light) {
    const Vec3& normal = casters.faces[face].normal;
    const Vec3 ray = light.RayTo(CornerOf(casters, face, 0));
    return Vec3Length(normal) > leastNormalLength &&
           Vec3Dot(normal, ray) > edgeOn * Vec3Length(ray);
}

// Faces that throw a shadow, connected ones in a plane together.
GroupedNumbers GroupByPlanes(MeshMerger& casters, const Light& light) {
    constexpr int lit = 1;
    const int faceCount = static_cast<int>(casters.faces.size());
    for (int i = 0; i < faceCount; i++) {
        casters.faces[i].tag = IsTurnedAway(casters, i, light) ? 0 : lit;
    }
    MeshMergerBuildNeighbours(casters);
    int group = lit;
    for (int i = 0; i < faceCount; i++) {
        if (casters.faces[i].tag == 0) {
            MeshMergerFloodTagCoplanar(casters, i, i, ++group);
            casters.faces[i].tag = group; // also if its normal is short
        }
    }
    std::vector<int> groupOf;
    for (const ObjectFace& face : casters.faces) {
        groupOf.push_back(face.tag - lit - 1);
    }
    return GroupNumbers(groupOf, group - lit);
}

// The edges that no other of the faces has the opposite way. They form closed loops.
std::vector<ObjectEdge> FindOutline(const MeshMerger& casters, std::span<const int> faces) {
    std::vector<ObjectEdge> outline;
    outline.reserve(3 * faces.size());
    for (const int face : faces) {
        for (int corner = 0; corner < 3; corner++) {
            const int a = Corner(casters.faces[face], corner);
            const int b = Corner(casters.faces[face], (corner + 1) % 3);
            const auto opposite = std::ranges::find_if(
                outline, [&](const ObjectEdge& edge) { return edge.a == b && edge.b == a; });
            if (opposite != outline.end()) {
                outline.erase(opposite);
            } else {
                outline.push_back({a, b});
            }
        }
    }
    return outline;
}

// What lies behind the faces: sides along the rays through their outline, and the faces as a cap.
std::vector<ElementGroup> MakeVolume(const MeshMerger& casters, std::span<const int> faces,
                                     const Light& light) {
    const auto nextOnRay = [&](const Vec3& point) {
        Vec3 step = light.RayTo(point);
        Vec3Normalize(step);
        return point + step;
    };
    const std::vector<ObjectEdge> outline = FindOutline(casters, faces);
    std::vector<ElementGroup> polygons;
    polygons.reserve(outline.size() + 1);
    for (const ObjectEdge& edge : outline) {
        const Vec3 p = Position(casters.vertices[edge.a]), q = Position(casters.vertices[edge.b]);
        const Vec3 behindP = nextOnRay(p), behindQ = nextOnRay(q);
        polygons.push_back(
            {{{p, behindP, behindQ}, {p, behindQ, q}}, Cross(q - p, light.RayTo(p)), p});
    }
    ElementGroup& cap = polygons.emplace_back();
    cap.normal = casters.faces[faces.back()].normal;
    cap.point = CornerOf(casters, faces.front(), 0);
    for (const int face : faces) {
        cap.elements.push_back(
            {CornerOf(casters, face, 0), CornerOf(casters, face, 1), CornerOf(casters, face, 2)});
    }
    return polygons;
}

// Calls use(volume, polygons) for volumes that are convex and together lie behind all of the faces.
template <typename Use>
void ForEachConvexVolume(const MeshMerger& casters, std::span<const int> faces, const Light& light,
                         Use use) {
    std::vector<int> rest(faces.begin(), faces.end());
    while (!rest.empty()) {
        std::vector<int> part = {rest.front()};
        rest.erase(rest.begin());
        std::vector<ElementGroup> polygons; // of more than one face
        for (size_t i = 0; i < rest.size();) {
            part.push_back(rest[i]);
            std::vector<ElementGroup> larger = MakeVolume(casters, part, light);
            if (IsConvexVolume(larger)) {
                polygons = std::move(larger);
                rest.erase(rest.begin() + static_cast<ptrdiff_t>(i));
                i = 0; // others may fit now
            } else {
                part.pop_back();
                i++;
            }
        }
        if (!polygons.empty()) {
            use(MakeConvexBspVolume(polygons), polygons);
        } else {
            polygons = MakeVolume(casters, part, light);
            use(MakeBspVolume(polygons), polygons);
        }
    }
}

// The casters and the light count from the origin.
std::shared_ptr<const BspSolid> BuildVolumes(MeshMerger& casters, const Light& light,
                                             const Vec3& origin) {
    const GroupedNumbers planes = GroupByPlanes(casters, light);
    std::vector<std::span<const int>> batches;
    for (int plane = 0; plane < planes.GroupCount(); plane++) {
        std::span<const int> rest = planes[plane];
        while (!rest.empty()) {
            const size_t count = std::min<size_t>(rest.size(), volumeFaceCount);
            batches.push_back(rest.first(count));
            rest = rest.subspan(count);
        }
    }

    struct Volume {
        BspVolume planes;
        std::vector<Vec3> corners;
    };
    std::vector<std::vector<Volume>> volumes(batches.size());
    ParallelFor(static_cast<int>(batches.size()), 64, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            ForEachConvexVolume(
                casters, batches[i], light,
                [&](BspVolume planes, const std::vector<ElementGroup>& polygons) {
                    Volume& volume = volumes[i].emplace_back(std::move(planes));
                    for (const std::array<Vec3, 3>& triangle : polygons.back().elements) {
                        volume.corners.insert(volume.corners.end(), triangle.begin(),
                                              triangle.end());
                    }
                });
        }
    });
    auto solid = std::make_shared<BspSolid>();
    solid->origin = origin;
    std::vector<std::vector<Vec3>> corners;
    for (std::vector<Volume>& ofBatch : volumes) {
        for (Volume& volume : ofBatch) {
            solid->volumes.push_back(std::move(volume.planes));
            corners.push_back(std::move(volume.corners));
        }
    }
    IndexBspVolumes(*solid, light.light, light.isDirection, corners);
    return solid;
}

// ---- What throws shadows in daylight

// Rooms and solid masses that stand in the exterior or touch it, and what touches these.
std::vector<bool> FindInteriorsOutside(const SceneRecord& scene, const std::vector<int>& grounds) {
    std::vector<bool> marks(scene.worldObjects.size());
    for (const int ground : grounds) {
        const std::array<float, 6>& box = scene.worldObjects[ground]->calcBox;
        for (int i = 0; i < WorldObjectCount(scene); i++) {
            const Object3D& object = *scene.worldObjects[i];
            if (!marks[i] && IsInterior(object) && IsInsideBox(StandingPosition(object), box)) {
                marks[i] = true;
            }
        }
        for (const int neighbour : scene.worldStates[ground].neighbours) {
            if (IsInterior(*scene.worldObjects[neighbour])) {
                marks[neighbour] = true;
                for (const int next : scene.worldStates[neighbour].neighbours) {
                    marks[next] = true;
                }
            }
        }
    }
    return marks;
}

// Their wood, but for its last branches.
void AddPlants(MeshMerger& casters, const SceneRecord& scene, int vegetalMode, const Vec3& origin) {
    for (const Vegetal& vegetal : scene.vegetals) {
        const VegetationObject* const form =
            (vegetalMode == displayedPlants ? vegetal.displayed : vegetal.traced).get();
        if (form == nullptr || vegetal.displayed == nullptr ||
            vegetal.displayed->drawLastLevelOnly) {
            continue;
        }
        Mat4 place;
        Mat4TranslateVec(place, vegetal.displayed->position - origin);
        const int levelCount = std::min(form->params.depth - 1, maximumVegetationLevels);
        for (int level = 0; level < levelCount; level++) {
            if (form->levelMeshes[level] != nullptr) {
                MeshMergerAddObjectTransformed(casters, *form->levelMeshes[level], place);
            }
        }
    }
}

// ---- What throws shadows near a lamp

// Whether an edge of the object's box comes near the lamp, at about its height.
bool HasEdgeNear(const Object3D& object, const Vec3& lamp, float range, float height) {
    const std::array<float, 6>& box = object.calcBox;
    const Vec3 nearest = NearestPointInBox(lamp, box);
    const auto isNear = [&](const Vec3& p) {
        return std::abs(p.y - lamp.y) < height && Vec3Length(p - lamp) <= range;
    };
    for (int side = 0; side < 4; side++) {
        const int a = side & 1, b = side >> 1;
        if (isNear({nearest.x, box[2 + a], box[4 + b]}) ||
            isNear({box[0 + a], nearest.y, box[4 + b]}) ||
            isNear({box[0 + a], box[2 + b], nearest.z})) {
            return true;
        }
    }
    return false;
}

// Objects near the lamp that are linked to its room, or stand in what is linked. Out of doors,
// these are all that stand there.
MeshMerger GatherLightShadowCasters(const SceneRecord& scene, const Vec3& lamp, float range,
                                    const Vec3& origin) {
    const std::vector<bool> isLinked =
        FindLinkedWorldObjects(scene, FindRoomsOfLight(scene, lamp), linkedRoomSteps);
    const bool isLampOutside = !IsInRoom(scene, lamp);
    const auto standsInLinked = [&](int object) {
        const Vec3 place = StandingPosition(*scene.worldObjects[object]);
        for (int i = 0; i < WorldObjectCount(scene); i++) {
            const Object3D& room = *scene.worldObjects[i];
            if (isLinked[i] && IsOverBox(place, room.calcBox, footprintMargin) &&
                !room.faces.empty() && scene.worldSkeletons[i] == nullptr) {
                return true;
            }
        }
        return false;
    };
    std::vector<int> found;
    const float height = nearHeight * scene.lightFalloffDistance;
    ForEachWorldObjectNear(scene, WidenedBox({lamp, lamp}, range), [&](int i) {
        const Object3D& object = *scene.worldObjects[i];
        if ((IsInterior(object) || IsExterior(object)) && IsStillWorldObject(scene, i) &&
            HasEdgeNear(object, lamp, range, height) &&
            (isLinked[i] || (isLampOutside && IsOutOfDoors(scene, object)) || standsInLinked(i))) {
            found.push_back(i);
        }
    });
    std::ranges::sort(found);
    return MergeCasters(scene, found, origin);
}

} // namespace

void BuildWorldBsp(SceneRecord& scene, int vegetalMode) {
    ForgetRooms(scene);
    std::vector<int> grounds;
    bool hasExterior = false;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Object3D& object = *scene.worldObjects[i];
        if (IsExterior(object) && IsStillWorldObject(scene, i)) {
            hasExterior = true;
            if (!HasEmitTexture(scene, object)) {
                grounds.push_back(i);
            }
        }
    }
    if (!hasExterior) {
        scene.daylightShadowVolumes.reset();
        return;
    }
    const std::vector<bool> isOutside = FindInteriorsOutside(scene, grounds);
    std::vector<int> objects = grounds;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Object3D& object = *scene.worldObjects[i];
        if (isOutside[i] && IsInterior(object) && IsStillWorldObject(scene, i)) {
            objects.push_back(i);
        }
    }
    const Vec3 origin = OriginAmong(scene, objects);
    MeshMerger casters = MergeCasters(scene, objects, origin);
    if (vegetalMode != noPlants && scene.vegetalSunShadows == 0) {
        AddPlants(casters, scene, vegetalMode, origin);
    }
    scene.daylightShadowVolumes = BuildVolumes(casters, {scene.lightDirection, true}, origin);
}

void BuildWorldBspForScene(SceneRecord& scene) {
    BuildWorldBsp(scene, scene.vegetalBspMode);
}

void BuildLightBsp(SceneRecord& scene, int light, float rangeFactor) {
    if (scene.device == nullptr || !IsSceneLight(scene, light)) {
        return;
    }
    const Vec3 lamp = scene.device->lights[light].position, origin = OriginFor(lamp);
    MeshMerger casters =
        GatherLightShadowCasters(scene, lamp, 2 * scene.lightFalloffDistance * rangeFactor, origin);
    scene.lights[light].shadowVolumes = BuildVolumes(casters, {lamp - origin, false}, origin);
}

bool IsEmitTexture(const SceneTextures& scene, int texture) {
    return IsTextureSlot(texture) && scene.textureSlots[texture].used &&
           scene.textureSlots[texture].storedFlags == emitTexture;
}

bool HasEmitTexture(const SceneTextures& scene, const Object3D& object) {
    return std::ranges::any_of(
        object.faces, [&](const ObjectFace& face) { return IsEmitTexture(scene, face.nt); });
}
