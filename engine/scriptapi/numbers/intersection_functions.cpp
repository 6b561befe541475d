// Where rays meet the scene, what holds a point, and where segments cross.

#include "engine/game/thread_shares.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scriptapi/arguments/calculated_places.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "engine/scriptapi/arguments/object_shares.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/numbers/euler_angles.h"

namespace {

// ---- Rays

// The arguments from `first` on are p and d. An instance is met where it shows its source. Sleeping
// objects wake up.
std::optional<RayHit> Intersect(const ScriptCall& call, int first, ObjectRef object) {
    SceneRecord& scene = CurrentScene(call);
    UseCalculatedPlaces(*call.session, scene);
    const Vec3 from = call.Vector(first), to = from + call.Vector(first + 1);
    const Mat4 way = WayToCalculated(scene, object);
    std::optional<RayHit> hit =
        IntersectRayObject(MeshOf(scene, object), Transformed(from, way), Transformed(to, way));
    if (hit) {
        Mat4 back, turn;
        Mat4Inverse(back, way);
        hit->point = Transformed(hit->point, back);
        hit->normal = Transformed(hit->normal, Mat4RotationPart(back, turn));
    }
    return hit;
}

template <bool isAdded>
int32_t IntersectAll(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    RayHit nearest = {.distance = 100000};
    int found = -1;
    for (ObjectRef object = {isAdded, 0}; ObjectExists(scene, object); object.index++) {
        const std::optional<RayHit> hit = Intersect(call, 0, object);
        RememberHit(call, object, hit);
        if (hit && hit->distance < nearest.distance) {
            nearest = *hit;
            found = object.index;
        }
    }
    call.SetVector(2, nearest.point);
    return found;
}

template <bool isAdded>
int32_t IntersectOne(ScriptCall& call) {
    const ObjectRef object = {isAdded, call.Int(0)};
    if (!ObjectExists(CurrentScene(call), object) ||
        (isAdded ? FindAddedMesh : FindWorldMesh)(call, 0) == nullptr) {
        return 0;
    }
    const std::optional<RayHit> hit = Intersect(call, 1, object);
    RememberHit(call, object, hit);
    call.SetVector(3, hit ? hit->point : Vec3{});
    return hit.has_value();
}

float DistanceTo(ScriptCall& call) {
    const Object3D* object = FindMeshToRead(call, FindWorldMesh, true);
    if (object == nullptr) {
        return 0;
    }
    const Vec3 start = VectorFrom(call, 1);
    const std::optional<RayHit> hit =
        RayHitsObject(*object, start, start + VectorFrom(call, 4), start);
    RememberHit(call, {false, call.Int(0)}, hit);
    return hit ? hit->distance : -1;
}

// ---- Points

// The last room that holds the point, else the last exterior that it is above or below.
int32_t InsideOf(ScriptCall& call) {
    constexpr int exteriorStatus = 2;
    const SceneRecord& scene = CurrentScene(call);
    const Vec3 point = VectorFrom(call, 0);
    int exterior = -1;
    for (int i = WorldObjectCount(scene) - 1; i >= 0; i--) {
        const Object3D& object = *scene.worldObjects[i];
        if (object.status != exteriorStatus && IsInsideBox(point, object.calcBox)) {
            return i;
        }
        if (object.status == exteriorStatus && exterior < 0 && IsOverBox(point, object.calcBox)) {
            exterior = i;
        }
    }
    return exterior;
}

int32_t IsObjectInBox(ScriptCall& call) {
    const Object3D* object = FindAddedMesh(call, 0);
    if (object == nullptr || object->vertices.empty()) {
        return 0;
    }
    Mat4 place = RotationOfEulers(call.Vector(1));
    Mat4TranslateVec(place, call.Vector(2));
    const Vec3 min = call.Vector(3), max = call.Vector(4);
    const std::array box = {min.x, max.x, min.y, max.y, min.z, max.z};
    const auto inside = std::ranges::count_if(object->vertices, [&](const ObjectVertex& vertex) {
        return IsInsideBox(Transformed({vertex.x, vertex.y, vertex.z}, place), box);
    });
    return static_cast<float>(inside) > call.Float(5) * static_cast<float>(object->vertices.size());
}

Vec3 FromCentre(const ScriptCall& call) {
    return call.Vector(0) - call.Vector(1);
}

int32_t InsideCube(ScriptCall& call) {
    const Vec3 way = FromCentre(call), half = VectorFrom(call, 2);
    return std::abs(way.x) <= half.x && std::abs(way.y) <= half.y && std::abs(way.z) <= half.z;
}

int32_t InsideCylinder(ScriptCall& call) {
    const Vec3 way = FromCentre(call);
    return Vec2Length({way.x, way.z}) < call.Float(2);
}

// Despite its name it only asks how far along the axis the point lies.
int32_t InsideCylinderAxe(ScriptCall& call) {
    return !(Vec3Dot(FromCentre(call), call.Vector(2)) / Vec3Length(call.Vector(2)) >=
             call.Float(3));
}

int32_t InsideSphere(ScriptCall& call) {
    return Vec3Length(FromCentre(call)) < call.Float(2);
}

int32_t LineMeetsSphere(ScriptCall& call) {
    const Vec3 along = call.Vector(1) - call.Vector(0), start = call.Vector(0) - call.Vector(2);
    const float half = Vec3Dot(along, start), radius = call.Float(3);
    return half * half >= Vec3LengthSquared(along) * (Vec3LengthSquared(start) - radius * radius);
}

// ---- Segments in the plane

struct SegmentIntersection {
    Vec2 lastSegmentIntersection;
};

// Where the line through a and b cuts the segment from c to d, from 0 to 1.
float ShareAtLine(Vec2 a, Vec2 b, Vec2 c, Vec2 d) {
    const Vec2 across = {a.y - b.y, b.x - a.x};
    const float atC = Vec2Dot(c - a, across), atD = Vec2Dot(d - a, across);
    return atC / (atC - atD);
}

int32_t IntersectSegments(ScriptCall& call) {
    const auto point = [&](int i) { return Vec2{call.Float(2 * i), call.Float(2 * i + 1)}; };
    const float onB = ShareAtLine(point(0), point(1), point(2), point(3));
    const float onA = ShareAtLine(point(2), point(3), point(0), point(1));
    if (!(onB >= 0 && onB <= 1 && onA >= 0 && onA <= 1)) {
        return 0;
    }
    ThreadShare<SegmentIntersection>(call).lastSegmentIntersection =
        point(0) + (point(1) - point(0)) * onA;
    return 1;
}

template <float Vec2::*coordinate>
float GetSegmentIntersection(ScriptCall& call) {
    return ThreadShare<SegmentIntersection>(call).lastSegmentIntersection.*coordinate;
}

constexpr ScriptHandler handlers[] = {
    {"intersection", IntersectAll<false>},
    {"intersectionAdditionnals", IntersectAll<true>},
    {"intersectionWO", IntersectOne<false>},
    {"intersectionWOADD", IntersectOne<true>},
    {"distanceTo", DistanceTo},
    {"insideOf", InsideOf},
    {"isInABox", IsObjectInBox},
    {"insideCube", InsideCube, Gate::Free},
    {"insideCylinder", InsideCylinder, Gate::Free},
    {"insideCylinderAxe", InsideCylinderAxe, Gate::Free},
    {"insideSphere", InsideSphere, Gate::Free},
    {"testSphereVectorIntersect", LineMeetsSphere, Gate::Free},
    {"intersectionSegment", IntersectSegments},
    {"intersectionSegmentGetPointX", GetSegmentIntersection<&Vec2::x>},
    {"intersectionSegmentGetPointY", GetSegmentIntersection<&Vec2::y>},
};

} // namespace

void BindNumbersIntersectionFunctions(Session& session) {
    BindHandlers(session, handlers);
}
