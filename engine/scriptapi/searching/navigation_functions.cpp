// Ways over the triangles of an object.

#include "engine/game/thread_shares.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/transforms.h"
#include "engine/runtime/collisions/mesh_probe.h"
#include "engine/runtime/searching/navigation_mesh.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/variable_arguments.h"

namespace {

constexpr ObjectFinder world = FindWorldMesh, added = FindAddedMesh;

// ---- The mesh, with its neighbours, and the way into its own space and back

struct NavMesh {
    Object3D* mesh = nullptr; // null: there is no such object
    Mat4 placement, toObject;

    Vec3 Inside(const Vec3& point) const { return Transformed(point, toObject); }
    Vec3 Outside(const Vec3& point) const { return Transformed(point, placement); }
};

NavMesh NavMeshOf(const ScriptCall& call, ObjectFinder find) {
    NavMesh nav = {.mesh = find(call, 0), .placement = {}, .toObject = {}};
    if (nav.mesh == nullptr) {
        return nav;
    }
    nav.placement = StandingPlacement(*(find == added ? AddedObjectAt : WorldObjectAt)(call, 0));
    Mat4Inverse(nav.toObject, nav.placement);
    if (!nav.mesh->hasNeighbours) {
        BuildFaceNeighbours(*nav.mesh);
    }
    return nav;
}

// ---- The face of a point

struct FoundNavFace {
    bool intersected = false; // not only the nearest one
};

int32_t ReportFace(const ScriptCall& call, const NavMesh& nav, int face) {
    ThreadShare<FoundNavFace>(call).intersected = face >= 0;
    return face >= 0 ? face : FindNearestNavMeshFace(*nav.mesh, nav.Inside(call.Vector(1)));
}

template <ObjectFinder find>
int32_t FindFace(ScriptCall& call) {
    const NavMesh nav = NavMeshOf(call, find);
    return nav.mesh != nullptr
               ? ReportFace(call, nav, FindNavMeshFace(*nav.mesh, nav.Inside(call.Vector(1))))
               : 0;
}

int32_t FindFaceAlong(const ScriptCall& call, const NavMesh& nav, const Vec3& way) {
    const Vec3 from = call.Vector(1);
    return nav.mesh != nullptr ? ReportFace(call, nav,
                                            FindNavMeshFaceOnSegment(*nav.mesh, nav.Inside(from),
                                                                     nav.Inside(from + way)))
                               : 0;
}

template <ObjectFinder find>
int32_t FindFaceBelow(ScriptCall& call) {
    return FindFaceAlong(call, NavMeshOf(call, find), {0, call.Float(2), 0});
}

template <ObjectFinder find>
int32_t FindFaceOnWay(ScriptCall& call) {
    return FindFaceAlong(call, NavMeshOf(call, find), call.Vector(2));
}

int32_t WasIntersected(ScriptCall& call) {
    return ThreadShare<FoundNavFace>(call).intersected;
}

// ---- The next point to walk to

template <ObjectFinder find>
int32_t FindNextPoint(ScriptCall& call) {
    const NavMesh nav = NavMeshOf(call, find);
    if (nav.mesh != nullptr && CheckIndex(call, 1, FaceCount(*nav.mesh))) {
        call.SetVector(
            4, nav.Outside(NextNavMeshPoint(*nav.mesh, call.Int(1), nav.Inside(call.Vector(2)),
                                            nav.Inside(call.Vector(3)))));
    }
    return 0;
}

// The middle of the side that leads on. Who stands there already goes on into the next face.
Vec3 FindPointOnWay(const Object3D& mesh, const NavMeshWay& way, const Vec3& position,
                    const Vec3& destination) {
    constexpr float thereAlready = 0.1f;
    const bool isThere = way.start == way.target;
    int side = isThere ? -1 : NavMeshReachSearch(mesh, way);
    if (side < 0 && !isThere) {
        side = NavMeshFirstStepSearch(mesh, way);
    }
    if (side < 0) {
        return NextNavMeshPoint(mesh, way.start, position, destination);
    }
    const Vec3 middle = NavMeshSideMiddle(mesh, way.start, side), left = middle - position;
    return Vec2Length({left.x, left.z}) < thereAlready
               ? NavMeshCentre(mesh, mesh.faces[way.start].neighbour[side])
               : middle;
}

template <ObjectFinder find, bool avoids>
int32_t FindWay(ScriptCall& call) {
    const NavMesh nav = NavMeshOf(call, find);
    if (nav.mesh == nullptr || !CheckIndex(call, 1, FaceCount(*nav.mesh)) ||
        !CheckIndex(call, 2, FaceCount(*nav.mesh))) {
        return 0;
    }
    const std::span<const int32_t> avoided = avoids ? NamedInts(call, 6) : std::span<int32_t>();
    if (avoids && avoided.empty()) {
        return 1;
    }
    const NavMeshWay way = {call.Int(1), call.Int(2), call.Int(5), avoided};
    const Vec3 next =
        FindPointOnWay(*nav.mesh, way, nav.Inside(call.Vector(3)), nav.Inside(call.Vector(4)));
    call.SetVector(avoids ? 7 : 6, nav.Outside(next));
    return way.start == way.target;
}

int32_t IsNavMesh(ScriptCall& call) {
    const Object3D* object = AddedObjectAt(call, 0);
    return object != nullptr && object->name.starts_with("NAVADD");
}

constexpr ScriptHandler handlers[] = {
    {"getWorldNavMeshFace", FindFace<world>},
    {"getAddedNavMeshFace", FindFace<added>},
    {"getWorldNavMeshFace3D", FindFaceBelow<world>},
    {"getAddedNavMeshFace3D", FindFaceBelow<added>},
    {"getWorldNavMeshFace3DVector", FindFaceOnWay<world>},
    {"getAddedNavMeshFace3DVector", FindFaceOnWay<added>},
    {"intersectedNavMeshFace", WasIntersected},
    {"getWorldNavMeshNextFromVector", FindNextPoint<world>},
    {"getAddedNavMeshNextFromVector", FindNextPoint<added>},
    {"getWorldRecNavMeshNextFromVector", FindWay<world, false>},
    {"getAddedRecNavMeshNextFromVector", FindWay<added, false>},
    {"getWorldRecNavMeshNextFromVectorAvoid", FindWay<world, true>},
    {"getAddedRecNavMeshNextFromVectorAvoid", FindWay<added, true>},
    {"isNavMesh", IsNavMesh},
};

} // namespace

void BindSearchingNavigationFunctions(Session& session) {
    BindHandlers(session, handlers);
}
