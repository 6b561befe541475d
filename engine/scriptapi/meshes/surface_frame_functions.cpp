// A place and a direction on a surface: the square where a ray meets it, or a region of its map.

#include "engine/game/thread_shares.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/scriptapi/arguments/calculated_places.h"
#include "engine/scriptapi/arguments/mesh_shares.h"

namespace {

constexpr bool world = false, added = true;

// ---- Squares. From `first` on the arguments are R, ang, base, dir and the four corners.

struct QuadSearch {
    const ScriptCall& call;
    int first = 0;
    RayHit nearest = {.point = {}, .normal = {}, .distance = 100}; // farther ones don't count
    float side = 1; // -1: its object is stored inside out
};

void SearchObject(QuadSearch& search, ObjectRef object) {
    const ScriptCall& call = search.call;
    SceneRecord& scene = CurrentScene(call);
    UseCalculatedPlaces(*call.session, scene);
    const Mat4 way = WayToCalculated(scene, object);
    Mat4 turn, back;
    const float side = IsStoredInsideOut(scene, object) ? -1 : 1;
    const std::optional<RayHit> hit = RayNearestFaceHit(
        MeshOf(scene, object), Transformed(call.Vector(search.first + 2), way),
        Transformed(call.Vector(search.first + 3), Mat4RotationPart(way, turn)), side);
    if (hit && hit->distance < search.nearest.distance) {
        Mat4Inverse(back, way);
        search.nearest = *hit;
        search.nearest.point = Transformed(hit->point, back);
        search.nearest.normal = Transformed(hit->normal, Mat4RotationPart(back, turn));
        Vec3Normalize(search.nearest.normal); // scripts give faces any, and scale objects
        search.side = side;
    }
}

float AnswerQuad(const QuadSearch& search) {
    constexpr float noHit = -666;
    const auto& [call, first, hit, side] = search;
    if (hit.face < 0) {
        return noHit;
    }
    const Vec3 inward = hit.normal * -side;
    Vec3 tangent, cotangent;
    Vec3PerpendicularBasis(tangent, inward, 0);
    Vec3PerpendicularBasis(cotangent, inward, 1);
    Mat4 turn;
    Mat4RotateAxisDegrees(turn, hit.normal, side * call.Float(first + 1));
    const QuadFrame& frame = ThreadShare<QuadFrame>(call) = {
        hit.point, inward, Transformed(tangent, turn), Transformed(cotangent, turn)};

    const Vec3 u = frame.quadTangent * call.Float(first),
               v = frame.quadCotangent * call.Float(first);
    int argument = first + 4;
    for (const Vec3& offset : {u - v, u + v, v - u, -u - v}) {
        call.SetVector(argument++, hit.point + offset);
    }
    return hit.distance * hit.distance;
}

template <bool isAdded>
float QuadOnObject(ScriptCall& call) {
    if ((isAdded ? FindAddedMesh : FindWorldMesh)(call, 0) == nullptr) {
        return 0;
    }
    QuadSearch search = {call, 1};
    SearchObject(search, {isAdded, call.Int(0)});
    return AnswerQuad(search);
}

template <bool isAdded, bool onlyTagged>
float QuadOnTable(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    QuadSearch search = {call, 0};
    for (ObjectRef object = {isAdded, 0}; ObjectExists(scene, object); object.index++) {
        if (!onlyTagged || StateOf(scene, object).tag != 0) {
            SearchObject(search, object);
        }
    }
    return AnswerQuad(search);
}

// ---- Regions of the map

template <ObjectFinder find, bool calculated>
int32_t GetRegionFrame(ScriptCall& call) {
    const Object3D* object = FindMeshToRead(call, find, calculated);
    if (object == nullptr) {
        return 0;
    }
    Mat4 way, turn;
    if (calculated) {
        way = WayFromCalculated(call, find);
    }
    const Vec2 low = {call.Float(1), call.Float(2)}, high = {call.Float(3), call.Float(4)};
    Vec3 sum, normal;
    int count = 0;
    for (const ObjectVertex& vertex : object->vertices) {
        if (vertex.u > low.x && vertex.u < high.x && vertex.v > low.y && vertex.v < high.y) {
            sum += calculated ? vertex.calcPosition : Position(vertex);
            normal += calculated ? vertex.calcNormal : vertex.normal;
            count++;
        }
    }
    if (count == 0) {
        return 0;
    }
    Vec3Normalize(normal);
    call.SetVector(5, Transformed(sum * (1 / static_cast<float>(count)), way));
    call.SetVector(6, Transformed(normal, Mat4RotationPart(way, turn)));
    return 1;
}

constexpr ScriptHandler handlers[] = {
    {"calcWorld3DQuad", QuadOnObject<world>},
    {"calcAllWorld3DQuad", QuadOnTable<world, false>},
    {"calcTaggedWorld3DQuad", QuadOnTable<world, true>},
    {"calcAdded3DQuad", QuadOnObject<added>},
    {"calcAllAdded3DQuad", QuadOnTable<added, false>},
    {"calcTaggedAdded3DQuad", QuadOnTable<added, true>},
    {"getLocalWorld", GetRegionFrame<FindWorldMesh, false>},
    {"getLocalWorldCalc", GetRegionFrame<FindWorldMesh, true>},
    {"getLocalAdded", GetRegionFrame<FindAddedMesh, false>},
    {"getLocalAddedCalc", GetRegionFrame<FindAddedMesh, true>},
};

} // namespace

void BindMeshesSurfaceFrameFunctions(Session& session) {
    BindHandlers(session, handlers);
}
