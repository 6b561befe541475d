// Single vertices and faces: of the current object, of a locked buffer, and of any object.

#include "engine/render/vertex_buffer.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "engine/scriptapi/arguments/object_shares.h"

namespace {

// ---- The current object. The first argument numbers the element; a wrong number answers -1.

template <auto elements>
const auto* CurrentElement(const ScriptCall& call) {
    const Object3D* object = CurrentMeshOf(call);
    return object != nullptr ? ElementAt(call, 0, object->*elements) : nullptr;
}

template <auto elements>
auto* ElementToChange(const ScriptCall& call) {
    Object3D* object = CurrentMeshToChange(call);
    auto* element = object != nullptr ? ElementAt(call, 0, object->*elements) : nullptr;
    if (element != nullptr) {
        object->changed = true;
        object->sortWindow = -1;
    }
    return element;
}
constexpr auto vertices = &Object3D::vertices;
constexpr auto faces = &Object3D::faces;

int32_t GetVertex(ScriptCall& call) {
    const ObjectVertex* vertex = CurrentElement<vertices>(call);
    if (vertex == nullptr) {
        return -1;
    }
    call.SetVector(1, Position(*vertex));
    return 0;
}

template <auto elements>
int32_t GetNormal(ScriptCall& call) {
    const auto* element = CurrentElement<elements>(call);
    if (element == nullptr) {
        return -1;
    }
    call.SetVector(1, element->normal);
    return 0;
}

int32_t SetVertex(ScriptCall& call) {
    ObjectVertex* vertex = ElementToChange<vertices>(call);
    if (vertex == nullptr) {
        return -1;
    }
    SetPosition(*vertex, call.Vector(1));
    return 0;
}

// One of the four weights or bones, by the second argument.
template <class Result, auto slots>
Result GetSlot(ScriptCall& call) {
    const ObjectVertex* vertex = CurrentElement<vertices>(call);
    const auto* slot = vertex != nullptr ? ElementAt(call, 1, vertex->*slots) : nullptr;
    return slot != nullptr ? *slot : -1;
}

template <auto slots>
auto* SlotToChange(const ScriptCall& call) {
    ObjectVertex* vertex = ElementToChange<vertices>(call);
    return vertex != nullptr ? ElementAt(call, 1, vertex->*slots) : nullptr;
}

int32_t SetWeight(ScriptCall& call) {
    float* weight = SlotToChange<&ObjectVertex::weights>(call);
    if (weight == nullptr) {
        return -1;
    }
    *weight = call.Float(2);
    return 0;
}

int32_t SetBone(ScriptCall& call) {
    constexpr int bitsOfBone = 0x3fff;
    uint16_t* bone = SlotToChange<&ObjectVertex::bones>(call);
    if (bone == nullptr) {
        return -1;
    }
    *bone = call.Int(2) & bitsOfBone;
    return 0;
}

int32_t SetVertexKey(ScriptCall& call) {
    VertexKey* key = ElementToChange<vertices>(call) != nullptr
                         ? ElementAt(call, 1, CurrentObjectOf(call)->keys)
                         : nullptr;
    if (key == nullptr) {
        return -1;
    }
    key->vertices[call.Int(0)].position = call.Vector(2);
    return 0;
}

template <auto field>
int32_t GetOfFace(ScriptCall& call) {
    const ObjectFace* face = CurrentElement<faces>(call);
    return face != nullptr ? face->*field : -1;
}

template <auto field>
int32_t SetOfFace(ScriptCall& call) {
    ObjectFace* face = ElementToChange<faces>(call);
    if (face == nullptr) {
        return -1;
    }
    face->*field = static_cast<std::remove_reference_t<decltype(face->*field)>>(call.Int(1));
    return 0;
}

// A fan of faces from the first corner.
template <int corners>
int32_t SetPolygon(ScriptCall& call) {
    Object3D* object = ElementToChange<faces>(call) != nullptr ? CurrentObjectOf(call) : nullptr;
    if (object == nullptr || call.Int(0) + corners - 2 > FaceCount(*object)) {
        return -1;
    }
    for (int corner = 1; corner <= corners; corner++) {
        if (ElementAt(call, corner, object->vertices) == nullptr) {
            return -1;
        }
    }
    for (int i = 0; i < corners - 2; i++) {
        SetFaceIndices(object->faces[call.Int(0) + i], call.Int(1), call.Int(2 + i),
                       call.Int(3 + i));
    }
    object->hasNeighbours = false;
    object->rayCache = nullptr;
    object->edgeList.clear();
    return 0;
}

// ---- The locked buffer, which checks the numbers of its elements

int32_t SetBufferNormal(ScriptCall& call) {
    if (const auto& buffer = ThreadShare<LockedBuffer>(call).lockedBuffer) {
        VertexBufferSetNormal(*buffer, call.Int(0), call.Vector(1));
    }
    return 0;
}

// Without a locked buffer, into the current object.
int32_t SetShownVertex(ScriptCall& call) {
    const auto& buffer = ThreadShare<LockedBuffer>(call).lockedBuffer;
    if (buffer == nullptr) {
        return SetVertex(call);
    }
    VertexBufferSetPosition(*buffer, call.Int(0), call.Vector(1));
    return 0;
}

int32_t SetBufferTriangle(ScriptCall& call) {
    const auto& buffer = ThreadShare<LockedBuffer>(call).lockedBuffer;
    const auto isVertex = [&](int i) {
        return call.Int(i) >= 0 && call.Int(i) < buffer->vertexCount;
    };
    if (buffer != nullptr && isVertex(1) && isVertex(2) && isVertex(3)) {
        VertexBufferSetTriangle(*buffer, call.Int(0), call.Int(1), call.Int(2), call.Int(3));
    }
    return 0;
}

// ---- Any object

template <ObjectFinder find, int corner>
int32_t GetCorner(ScriptCall& call) {
    const Object3D* object = find(call, 0);
    if (object == nullptr) {
        return 0;
    }
    const ObjectFace* face = ElementAt(call, 1, object->faces);
    return face != nullptr ? Corner(*face, corner) : call.Fail("Faces index error.");
}

template <int (*count)(const Object3D&)>
int32_t CountOfAdded(ScriptCall& call) {
    const Object3D* object = FindAddedMesh(call, 0);
    return object != nullptr ? count(*object) : 0;
}

constexpr ScriptHandler handlers[] = {
    {"getVertex", GetVertex},
    {"getNormal", GetNormal<vertices>},
    {"setVertice", SetVertex},
    {"setVertex", SetShownVertex},
    {"getWeight", GetSlot<float, &ObjectVertex::weights>},
    {"setWeight", SetWeight},
    {"getIndex", GetSlot<int32_t, &ObjectVertex::bones>},
    {"setIndex", SetBone},
    {"setVertexKey", SetVertexKey},
    {"getFaceV0", GetOfFace<&ObjectFace::n0>},
    {"getFaceV1", GetOfFace<&ObjectFace::n1>},
    {"getFaceV2", GetOfFace<&ObjectFace::n2>},
    {"getRef", GetOfFace<&ObjectFace::ref>},
    {"getNormalFace", GetNormal<faces>},
    {"setFace", SetPolygon<3>},
    {"setFaceQuad", SetPolygon<4>},
    {"setFaceRef", SetOfFace<&ObjectFace::ref>},
    {"setFaceTag", SetOfFace<&ObjectFace::tag>},
    {"setNormal", SetBufferNormal},
    {"setIndices", SetBufferTriangle},
    {"getWFaceIndices0", GetCorner<FindWorldMesh, 0>},
    {"getWFaceIndices1", GetCorner<FindWorldMesh, 1>},
    {"getWFaceIndices2", GetCorner<FindWorldMesh, 2>},
    {"getWAddFaceIndices0", GetCorner<FindAddedMesh, 0>},
    {"getWAddFaceIndices1", GetCorner<FindAddedMesh, 1>},
    {"getWAddFaceIndices2", GetCorner<FindAddedMesh, 2>},
    {"getObjectAnf", CountOfAdded<FaceCount>},
    {"getObjectAnv", CountOfAdded<VertexCount>},
};

} // namespace

void BindMeshesMeshElementFunctions(Session& session) {
    BindHandlers(session, handlers);
}
