// Questions about an object's mesh: near vertices, its last hit, where it is seen, its planes.

#include <cmath>

#include "engine/game/thread_shares.h"
#include "engine/math/axes.h"
#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/texture_pixels.h"
#include "engine/scriptapi/arguments/calculated_places.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "engine/scriptapi/arguments/object_shares.h"
#include "platform/basics/convert.h"

namespace {

constexpr ObjectFinder world = FindWorldMesh, added = FindAddedMesh;
constexpr FacePositions stored = FacePositions::Stored, calculated = FacePositions::Calculated;

template <ObjectFinder find>
Mat4 WayToMesh(const ScriptCall& call) {
    return WayToCalculated(CurrentScene(call), {find == added, call.Int(0)});
}

Vec3 PositionBy(const ObjectVertex& vertex, FacePositions positions) {
    return positions == stored ? Position(vertex) : vertex.calcPosition;
}

// ---- Vertices

template <ObjectFinder find, FacePositions positions>
int32_t GetClosestVertex(ScriptCall& call) {
    const Object3D* object = FindMeshToRead(call, find, positions == calculated);
    if (object == nullptr) {
        return 0;
    }
    const Vec3 point = positions == calculated ? Transformed(call.Vector(1), WayToMesh<find>(call))
                                               : call.Vector(1);
    float closestSquared = 1e7f;
    int closest = -1;
    for (int i = 0; i < VertexCount(*object); i++) {
        const float squared = Vec3LengthSquared(PositionBy(object->vertices[i], positions) - point);
        if (squared < closestSquared) {
            closestSquared = squared;
            closest = i;
        }
    }
    return closest;
}

template <ObjectFinder find, FacePositions positions, bool hasDirection>
int32_t GetLongestEdge(ScriptCall& call) {
    const Object3D* object = FindMeshToRead(call, find, positions == calculated);
    const ObjectVertex* from = object != nullptr ? FindElement(call, 1, object->vertices) : nullptr;
    if (from == nullptr) {
        return object == nullptr ? 0 : -1;
    }
    const int vertex = call.Int(1);
    Mat4 toMesh, back;
    if (positions == calculated) {
        Mat4Inverse(toMesh, Mat4RotationPart(WayFromCalculated(call, find), back));
    }
    const Vec3 direction = hasDirection ? Transformed(call.Vector(2), toMesh) : Vec3();
    Vec3 longest;
    float best = 0;
    for (const ObjectFace& face : object->faces) {
        if (face.n0 != vertex && face.n1 != vertex && face.n2 != vertex) {
            continue;
        }
        for (const Vec3& corner : FaceCornersBy(*object, face, positions)) {
            const Vec3 way = corner - PositionBy(*from, positions);
            if (const float reach = Vec3Dot(way, hasDirection ? direction : way); reach > best) {
                best = reach;
                longest = way;
            }
        }
    }
    call.SetVector(hasDirection ? 3 : 2, Transformed(longest, back));
    return 0;
}

// ---- The last hit

// No value: there is no such object.
std::optional<RayHit> FindHit(const ScriptCall& call, ObjectFinder find) {
    if (find(call, 0) == nullptr) {
        return std::nullopt;
    }
    return LastHitOn(call, {find == added, call.Int(0)});
}

template <ObjectFinder find, Vec3 RayHit::*value>
int32_t GetOfHit(ScriptCall& call) {
    if (const std::optional<RayHit> hit = FindHit(call, find)) {
        call.SetVector(1, *hit.*value);
    }
    return 0;
}

template <ObjectFinder find, int axis>
float GetHitCoordinate(ScriptCall& call) {
    return AxisValue(FindHit(call, find).value_or(RayHit()).point, axis);
}

// The map repeats; 0 itself belongs to the last texel.
int TexelAt(float coordinate, int size) {
    const auto inTile =
        static_cast<unsigned>(TruncateToInt(std::abs(coordinate) * static_cast<float>(size))) %
        size;
    return static_cast<int>(coordinate > 0 ? inTile : size - 1 - inTile);
}

template <ObjectFinder find>
int32_t FindMapping(ScriptCall& call) {
    const std::optional<RayHit> hit = FindHit(call, find);
    if (!hit || hit->face < 0 || hit->face >= FaceCount(*find(call, 0))) {
        return 0;
    }
    const Object3D& object = *FindMeshToRead(call, find, true);
    const auto [a, b, c] = FaceCalcCorners(object, object.faces[hit->face]);
    if (!(Vec3Length(Cross(b - a, c - a)) > 0)) {
        return 0;
    }
    MappingInfos& infos = ThreadShare<MappingInfos>(call);
    const Vec2 map = infos.mappingInfoCoord =
        FaceMapAtPoint(object, hit->face, Transformed(hit->point, WayToMesh<find>(call)));
    SceneRecord& scene = TextureScene(call);
    const int slot = object.faces[hit->face].nt;
    if (!IsTextureSlot(slot) || !scene.textureSlots[slot].used) {
        return 1;
    }
    const int x = TexelAt(map.x, std::max(scene.textureSlots[slot].picture->width, 1));
    const int y = TexelAt(map.y, std::max(scene.textureSlots[slot].picture->height, 1));
    for (int channel = 0; channel < 4; channel++) {
        infos.mappingInfoColor[channel] =
            std::max(ReadTexturePixel(scene, {slot}, x, y, channel), 0);
    }
    return 1;
}

// ---- Points of world objects in the view and on the screen

Vec3 Projected(const Vec3& point, const Mat4& matrix) {
    const float w = Vec3Dot(point, {matrix[3], matrix[7], matrix[11]}) + matrix[15];
    return Transformed(point, matrix) * (1 / w);
}

enum Point { origin, vertexPoint, faceCentre };

std::optional<Vec3> FindPoint(const ScriptCall& call, const Object3D& object, Point point) {
    if (point == origin) {
        return StandingPosition(object);
    }
    if (!CheckIndex(call, 1, point == vertexPoint ? VertexCount(object) : FaceCount(object))) {
        return std::nullopt;
    }
    if (point == vertexPoint) {
        return Position(object.vertices[call.Int(1)]);
    }
    const auto [a, b, c] = FaceCorners(object, object.faces[call.Int(1)]);
    return (a + b + c) * (1.0f / 3);
}

template <Point point, bool onScreen>
int32_t GetSeenPoint(ScriptCall& call) {
    const Object3D* object = point == origin ? FindWorldObject(call, 0) : FindWorldMesh(call, 0);
    if (const auto place = object != nullptr ? FindPoint(call, *object, point) : std::nullopt) {
        const RenderDevice& device = DeviceOf(call);
        Vec3 seen = Projected(*place, device.viewMatrix);
        if (onScreen) {
            seen = Projected(Projected(seen, device.projectionMatrix), device.viewportMatrix);
        }
        call.SetVector(point == origin ? 1 : 2, seen);
    }
    return 0;
}

// ---- Reflection planes

int32_t CountPlanes(ScriptCall& call) {
    const Object3D* object = FindWorldObject(call, 0);
    return object != nullptr ? object->planeCount : 0;
}

const Vec4* FindPlane(const ScriptCall& call) {
    const Object3D* object = FindWorldObject(call, 0);
    return object != nullptr && CheckIndex(call, 1, object->planeCount)
               ? ElementAt(call, 1, object->planes)
               : nullptr;
}

// Its point on the z axis; if it has none there, the one nearest to the origin.
int32_t GetPlane(ScriptCall& call) {
    if (const Vec4* plane = FindPlane(call)) {
        const Vec3 normal = {plane->x, plane->y, plane->z};
        const Vec3 way = std::abs(normal.z) > TINY_EPSILON ? Vec3{0, 0, 1} : normal;
        const float rise = Vec3Dot(way, normal);
        call.SetVector(2, rise != 0 ? way * (-plane->w / rise) : Vec3());
        call.SetVector(3, normal);
    }
    return 0;
}

template <float Vec4::*term>
float GetPlaneTerm(ScriptCall& call) {
    const Vec4* plane = FindPlane(call);
    return plane != nullptr ? plane->*term : 0;
}

constexpr ScriptHandler handlers[] = {
    {"getCloserVertex", GetClosestVertex<world, stored>},
    {"getCloserVertexCalc", GetClosestVertex<world, calculated>},
    {"getCloserVertexAdded", GetClosestVertex<added, stored>},
    {"getCloserVertexAddedCalc", GetClosestVertex<added, calculated>},
    {"getLongerDirection", GetLongestEdge<world, stored, false>},
    {"getLongerDirectionCalc", GetLongestEdge<world, calculated, false>},
    {"getLongerDirectionAdd", GetLongestEdge<added, stored, false>},
    {"getLongerDirectionAddCalc", GetLongestEdge<added, calculated, false>},
    {"getLongerDirectionFrom", GetLongestEdge<world, stored, true>},
    {"getLongerDirectionFromCalc", GetLongestEdge<world, calculated, true>},
    {"getLongerDirectionFromAdd", GetLongestEdge<added, stored, true>},
    {"getLongerDirectionFromAddCalc", GetLongestEdge<added, calculated, true>},
    {"getI", GetOfHit<world, &RayHit::point>},
    {"getNormalI", GetOfHit<world, &RayHit::normal>},
    {"getIX", GetHitCoordinate<world, 0>},
    {"getIY", GetHitCoordinate<world, 1>},
    {"getIZ", GetHitCoordinate<world, 2>},
    {"getIAdded", GetOfHit<added, &RayHit::point>},
    {"getNormalIAdded", GetOfHit<added, &RayHit::normal>},
    {"getIXAdded", GetHitCoordinate<added, 0>},
    {"getIYAdded", GetHitCoordinate<added, 1>},
    {"getIZAdded", GetHitCoordinate<added, 2>},
    {"getMappingInfos", FindMapping<world>},
    {"getMappingInfosAdded", FindMapping<added>},
    {"getObject", GetSeenPoint<origin, false>, Gate::Device},
    {"getObject2d", GetSeenPoint<origin, true>, Gate::Device},
    {"getVectorObject", GetSeenPoint<vertexPoint, false>, Gate::Device},
    {"getVectorObject2d", GetSeenPoint<vertexPoint, true>, Gate::Device},
    {"getVectorObjectFace", GetSeenPoint<faceCentre, false>, Gate::Device},
    {"getNbPlanesWorldObject", CountPlanes},
    {"getNormalPositionPlane", GetPlane},
    {"getAPlane", GetPlaneTerm<&Vec4::x>},
    {"getBPlane", GetPlaneTerm<&Vec4::y>},
    {"getCPlane", GetPlaneTerm<&Vec4::z>},
    {"getDPlane", GetPlaneTerm<&Vec4::w>},
};

} // namespace

void BindMeshesMeshQueryFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::BeforeLoop, UpdateCalculatedPlaces);
}
