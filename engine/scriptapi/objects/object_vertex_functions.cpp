// Reading vertices, normals and vertex keys, one at a time. Calculated ones are read as they stand:
// a move shows in the next frame.

#include "engine/animation/bone_pose.h"
#include "engine/math/axes.h"
#include "engine/mesh/object3d.h"
#include "engine/scriptapi/arguments/calculated_places.h"
#include "engine/scriptapi/objects/shown_meshes.h"

namespace {

constexpr ObjectFinder world = FindWorldMesh, added = FindAddedMesh;

enum Value { position, calcPosition, normal, calcNormal, faceNormal, calcFaceNormal };

bool IsCalculated(Value value) {
    return value == calcPosition || value == calcNormal || value == calcFaceNormal;
}

bool IsOfFace(Value value) {
    return value == faceNormal || value == calcFaceNormal;
}

int CountOf(const Object3D& object, Value value) {
    return IsOfFace(value) ? FaceCount(object) : VertexCount(object);
}

Vec3 StoredValue(const Object3D& object, Value value, int index) {
    if (IsOfFace(value)) {
        return value == faceNormal ? object.faces[index].normal : object.faces[index].calcNormal;
    }
    const ObjectVertex& vertex = object.vertices[index];
    return value == position       ? Position(vertex)
           : value == calcPosition ? vertex.calcPosition
           : value == normal       ? vertex.normal
                                   : vertex.calcNormal;
}

// Of the first argument's mesh.
Vec3 ValueOf(const ScriptCall& call, ObjectFinder find, const Object3D& object, Value value) {
    const Vec3 stored = StoredValue(object, value, call.Int(1));
    if (!IsCalculated(value)) {
        return stored;
    }
    const Mat4 way = WayFromCalculated(call, find);
    Mat4 turn;
    return Transformed(stored, value == calcPosition ? way : Mat4RotationPart(way, turn));
}

template <ObjectFinder find, Value value>
int32_t GetVector(ScriptCall& call) {
    const Object3D* object = FindMeshToRead(call, find, IsCalculated(value));
    if (object == nullptr) {
        return 0;
    }
    if (!CheckIndex(call, 1, CountOf(*object, value))) {
        return -1;
    }
    call.SetVector(2, ValueOf(call, find, *object, value));
    return 0;
}

float ReadCoordinate(const ScriptCall& call, ObjectFinder find, Value value, int axis) {
    const Object3D* object = FindMeshToRead(call, find, IsCalculated(value));
    if (object == nullptr) {
        return 0;
    }
    if (call.Int(1) >= 0 && call.Int(1) < CountOf(*object, value)) {
        return AxisValue(ValueOf(call, find, *object, value), axis);
    }
    // Games may read x and y of a world object beyond its last vertex.
    if (find == world && value == position && axis != 2) {
        return 0;
    }
    return static_cast<float>(
        call.Fail(IsOfFace(value) ? "Faces index error." : "Vertices index error."));
}

template <ObjectFinder find, Value value, int axis>
float Get(ScriptCall& call) {
    return ReadCoordinate(call, find, value, axis);
}

template <ObjectFinder find, Vec3 KeyVertex::*value>
int32_t GetOfKey(ScriptCall& call) {
    const Object3D* object = find(call, 0);
    if (object == nullptr) {
        return 0;
    }
    const VertexKey* key =
        CheckIndex(call, 2, VertexCount(*object)) ? FindVertexKey(call, 1, *object) : nullptr;
    const KeyVertex* vertex = key != nullptr ? FindElement(call, 2, key->vertices) : nullptr;
    if (vertex == nullptr) {
        return -1;
    }
    call.SetVector(3, vertex->*value);
    return 0;
}

template <ObjectFinder find, int (*count)(const Object3D&)>
int32_t Count(ScriptCall& call) {
    const Object3D* object = find(call, 0);
    return object != nullptr ? count(*object) : 0;
}

// ---- Animated world objects

// Its bones stay in the pose of the three arguments from this one on. Null: it has none.
Skeleton* PosedSkeleton(const ScriptCall& call, int firstKey) {
    Skeleton* skeleton = SkeletonAt(call, 0);
    if (skeleton != nullptr) {
        InterpolateBonesKeys(*skeleton, call.Int(firstKey), call.Int(firstKey + 1),
                             call.Float(firstKey + 2));
        ComputeRestPose(*skeleton);
    }
    return skeleton;
}

Vec3 MovedByBone(const Skeleton& skeleton, int bone, const Vec3& point) {
    return bone < std::ssize(skeleton.boneMatrices)
               ? Transformed(point, skeleton.boneMatrices[bone])
               : point;
}

int32_t GetAnimatedVertex(ScriptCall& call) {
    const Object3D* object = FindWorldMesh(call, 0);
    const ObjectVertex* vertex =
        object != nullptr ? FindElement(call, 1, object->vertices) : nullptr;
    if (vertex == nullptr) {
        return object == nullptr ? 0 : -1;
    }
    Vec3 point;
    if (const Skeleton* skeleton = PosedSkeleton(call, 2)) {
        point = MovedByBone(*skeleton, vertex->bones[0], Position(*vertex));
    } else if (!object->keys.empty()) {
        const VertexKey *a = FindVertexKey(call, 2, *object), *b = FindVertexKey(call, 3, *object);
        if (a == nullptr || b == nullptr) {
            return -1;
        }
        const Vec3& from = a->vertices[call.Int(1)].position;
        point = from + (b->vertices[call.Int(1)].position - from) * call.Float(4);
    }
    call.SetVector(5, point);
    return 0;
}

Vec3 RandomPointOnBones(const Skeleton& skeleton, RandomGenerator& random) {
    const int id = NextRandom(random) % std::max(CountBones(skeleton), 1);
    const Bone* bone = FindBoneById(skeleton, id);
    if (bone == nullptr || bone->children.empty()) {
        return bone != nullptr ? bone->pivot : Vec3{};
    }
    const Bone* child =
        FindBoneById(skeleton, bone->children[NextRandom(random) % bone->children.size()]);
    const float share = static_cast<float>(NextRandom(random) % 1000) * 0.001f;
    return MovedByBone(
        skeleton, id,
        bone->pivot + ((child != nullptr ? child : bone)->pivot - bone->pivot) * share);
}

int32_t GetRandomAnimatedPoint(ScriptCall& call) {
    if (FindWorldObject(call, 0) != nullptr) {
        const Skeleton* skeleton = PosedSkeleton(call, 1);
        call.SetVector(
            4, skeleton != nullptr ? RandomPointOnBones(*skeleton, call.session->random) : Vec3{});
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"getWorldVertex", GetVector<world, position>},
    {"getObjectWnX", Get<world, position, 0>},
    {"getObjectWnY", Get<world, position, 1>},
    {"getObjectWnZ", Get<world, position, 2>},
    {"getWorldVertexCalc", GetVector<world, calcPosition>},
    {"getObjectCalcWnX", Get<world, calcPosition, 0>},
    {"getObjectCalcWnY", Get<world, calcPosition, 1>},
    {"getObjectCalcWnZ", Get<world, calcPosition, 2>},
    {"getWorldNormal", GetVector<world, normal>},
    {"getObjectNormalWnX", Get<world, normal, 0>},
    {"getObjectNormalWnY", Get<world, normal, 1>},
    {"getObjectNormalWnZ", Get<world, normal, 2>},
    {"getWorldNormalCalc", GetVector<world, calcNormal>},
    {"getObjectNormalCalcWnX", Get<world, calcNormal, 0>},
    {"getObjectNormalCalcWnY", Get<world, calcNormal, 1>},
    {"getObjectNormalCalcWnZ", Get<world, calcNormal, 2>},
    {"getWorldFaceNormal", GetVector<world, faceNormal>},
    {"getObjectFaceNormalWnX", Get<world, faceNormal, 0>},
    {"getObjectFaceNormalWnY", Get<world, faceNormal, 1>},
    {"getObjectFaceNormalWnZ", Get<world, faceNormal, 2>},
    {"getWorldFaceNormalCalc", GetVector<world, calcFaceNormal>},
    {"getObjectFaceNormalCalcWnX", Get<world, calcFaceNormal, 0>},
    {"getObjectFaceNormalCalcWnY", Get<world, calcFaceNormal, 1>},
    {"getObjectFaceNormalCalcWnZ", Get<world, calcFaceNormal, 2>},
    {"getAddedVertex", GetVector<added, position>},
    {"getObjectWAddnX", Get<added, position, 0>},
    {"getObjectWAddnY", Get<added, position, 1>},
    {"getObjectWAddnZ", Get<added, position, 2>},
    {"getAddedVertexCalc", GetVector<added, calcPosition>},
    {"getObjectCalcWAddnX", Get<added, calcPosition, 0>},
    {"getObjectCalcWAddnY", Get<added, calcPosition, 1>},
    {"getObjectCalcWAddnZ", Get<added, calcPosition, 2>},
    {"getAddedNormal", GetVector<added, normal>},
    {"getObjectNormalWAddnX", Get<added, normal, 0>},
    {"getObjectNormalWAddnY", Get<added, normal, 1>},
    {"getObjectNormalWAddnZ", Get<added, normal, 2>},
    {"getAddedNormalCalc", GetVector<added, calcNormal>},
    {"getObjectNormalCalcWAddnX", Get<added, calcNormal, 0>},
    {"getObjectNormalCalcWAddnY", Get<added, calcNormal, 1>},
    {"getObjectNormalCalcWAddnZ", Get<added, calcNormal, 2>},
    {"getAddedFaceNormal", GetVector<added, faceNormal>},
    {"getObjectFaceNormalWAddnX", Get<added, faceNormal, 0>},
    {"getObjectFaceNormalWAddnY", Get<added, faceNormal, 1>},
    {"getObjectFaceNormalWAddnZ", Get<added, faceNormal, 2>},
    {"getAddedFaceNormalCalc", GetVector<added, calcFaceNormal>},
    {"getObjectFaceNormalCalcWAddnX", Get<added, calcFaceNormal, 0>},
    {"getObjectFaceNormalCalcWAddnY", Get<added, calcFaceNormal, 1>},
    {"getObjectFaceNormalCalcWAddnZ", Get<added, calcFaceNormal, 2>},
    {"getWorldMorphVertex", GetOfKey<world, &KeyVertex::position>},
    {"getWorldMorphNormal", GetOfKey<world, &KeyVertex::normal>},
    {"getAddedMorphVertex", GetOfKey<added, &KeyVertex::position>},
    {"getAddedMorphNormal", GetOfKey<added, &KeyVertex::normal>},
    {"getWorldnf", Count<world, FaceCount>},
    {"getWorldnv", Count<world, VertexCount>},
    {"isAddedMorph", Count<FindAddedObject, KeyCount>},
    {"getAnimWorldVertexCoo", GetAnimatedVertex},
    {"getAnimWorldVertexRandomHomogeneCoo", GetRandomAnimatedPoint},
};

} // namespace

void BindObjectsObjectVertexFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::BeforeLoop, UpdateCalculatedPlaces);
}
