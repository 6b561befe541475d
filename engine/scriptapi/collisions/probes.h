#pragma once

// What the functions that look for faces share: the segment that a script means, the meshes of the
// current scene as it meets them, and the record of what was met.

#include "engine/runtime/collisions/mesh_probe.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "engine/scriptapi/arguments/object_shares.h"

struct SceneRecord;

// ---- The segment: from TEST_UP before the point to TEST_DOWN behind it

struct Probe {
    Vec3 point, direction; // of length 1, or 0
    Vec3 from, to;
};
Probe ProbeOf(const ScriptCall& call, int pointArgument, int directionArgument);
BallReach BallReachOf(const ScriptCall& call); // the same two numbers

// ---- Rules for faces

const IgnoredTextures* IgnoredTexturesOf(const ScriptCall& call);

// How far faces may be from the probe's point: minimalCollide sets it.
struct FaceMargin {
    float faceMargin = 3;
};

// Faces turn to where the probe comes from.
FaceRules FacingRules(const ScriptCall& call, const Probe& probe);
// And lie near its point.
FaceRules NearRules(const ScriptCall& call, const Probe& probe);
// 1: the object shows the front of its faces, as rooms do; -1: it is stored inside out.
int ShownSide(const SceneRecord& scene, int worldObject);

// ---- Meshes

struct SceneMesh {
    ObjectRef object; // that the mesh belongs to; getI and its like read its last hit
    ProbedMesh probed;
    bool isMarker = false;    // a navigation marker, of which every texture counts
    bool isOwnMarker = false; // and that of the object itself, of which far faces count, too
    int instance = -1;        // added object that shows the mesh, and remembers the hit as well
};

// Where it stands now, or as a script has posed it. A sleeping object has no faces.
SceneMesh StandingMesh(const ScriptCall& call, ObjectRef object);
// Of an added object that is an instance the mesh of its source.
SceneMesh ShownMesh(const ScriptCall& call, int addedObject);
// What an added object shows to a probe: its navigation marker, else its source's marker or its
// source when it is an instance, else itself.
SceneMesh ShownToProbes(const ScriptCall& call, int addedObject);

// What is seen of the object, by this matrix; with the lower detail if that is asked for and there
// is one.
SceneMesh MeshPlacedBy(const ScriptCall& call, ObjectRef object, const Mat4& placement,
                       bool lowDetail = false);
// Turned by Euler degrees, then moved.
Mat4 PlacementBy(const Vec3& position, const Vec3& rotation);

// Of what is seen of the object, around its origin. Measured when it is first asked for.
float RadiusOf(const ScriptCall& call, ObjectRef object);

// Whether a point is inside a square around another, which has sides along x and z.
bool IsInSquare(const Vec3& point, const Vec3& middle, float halfSide);

// ---- Results

void RememberHitOn(const ScriptCall& call, const SceneMesh& mesh, const RayHit& hit);

// All hits on the mesh, in the order of its faces. The object remembers the last one.
std::vector<RayHit> HitsOf(const ScriptCall& call, const SceneMesh& mesh, const Probe& probe,
                           const FaceRules& rules);

void ReportHit(const ScriptCall& call, const RayHit& hit, const LastHit& objects);
// The last one counts. False: there is none, and the record stays as it was.
bool ReportLast(const ScriptCall& call, const std::vector<RayHit>& hits, const LastHit& objects);
// That with the smallest y counts, which is the topmost.
bool ReportTopmost(const ScriptCall& call, const std::vector<RayHit>& hits, const LastHit& objects,
                   float& best);
