// The device's own textures, those of the next draws, and those of faces.

#include "engine/game/replaced_pictures.h"
#include "engine/game/scene_switches.h"
#include "engine/game/script_images.h"
#include "engine/game/texture_panel.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/transforms.h"
#include "engine/render/builtin_textures.h"
#include "engine/scriptapi/arguments/calculated_places.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "engine/scriptapi/arguments/object_shares.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/textures/texture_tables.h"

namespace {

// ---- The device's textures

void ShowText(const ScriptCall& call) {
    const std::span<char> text = NamedText(call, 1);
    const int number = call.Int(0), width = call.Int(2), height = call.Int(3);
    if (text.empty()) {
        return;
    }
    RenderDevice& device = DeviceOf(call);
    KeepDeviceTexture(*call.session, number);
    FreeTexture(device, number);
    if (IsPictureSize(width, height) && text.size() >= ByteCount(width, height, 4)) {
        CreateTexture(device, number, width, height,
                      {reinterpret_cast<const uint8_t*>(text.data()), text.size()}, width, height,
                      0);
    }
}

int32_t CreateFromText(ScriptCall& call) {
    ShowText(call);
    return 0;
}

int32_t CreateWithoutMipmaps(ScriptCall& call) {
    SetRenderState(DeviceOf(call), renderNewTextures, withoutMipmaps);
    ShowText(call);
    SetRenderState(DeviceOf(call), renderNewTextures, withMipmaps);
    return 0;
}

int32_t FreeDeviceTexture(ScriptCall& call) {
    KeepDeviceTexture(*call.session, call.Int(0));
    FreeTexture(DeviceOf(call), call.Int(0));
    return 0;
}

int32_t SetEnvironment(ScriptCall& call) {
    const ImageBuffer* image = ElementAt(call, 0, RunShare<ScriptImages>(call).scriptImages);
    if (image != nullptr && !image->pixels.empty() && !image->grey) {
        KeepDeviceTexture(*call.session, environmentTexture);
        KeepDeviceTexture(*call.session, darkEnvironmentTexture);
        ShowEnvironment(DeviceOf(call), {*image, DarkenEnvironment(*image)});
    }
    return 0;
}

// ---- The next draws

int32_t SetStage(ScriptCall& call) {
    ShowOnStage(DeviceOf(call), call.Int(0), DeviceTexture(call, 1));
    return 0;
}

int32_t SwitchOff(ScriptCall& call) {
    SetRenderState(DeviceOf(call), renderMultiTextureA, 0);
    return 0;
}

// ---- Faces and vertices of the current object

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
    }
    return element;
}

template <int16_t KeptFace::*texture>
int32_t SetFaceTexture(ScriptCall& call) {
    ObjectFace* face = ElementToChange<&Object3D::faces>(call);
    if (face == nullptr) {
        return -1;
    }
    face->*texture = static_cast<int16_t>(call.Int(1));
    return 0;
}

template <int16_t KeptFace::*texture>
int32_t GetFaceTexture(ScriptCall& call) {
    const ObjectFace* face = CurrentElement<&Object3D::faces>(call);
    return face != nullptr ? face->*texture : -1;
}

int32_t SetSecondTextures(ScriptCall& call) {
    if (Object3D* object = FindAddedMeshToChange(call, 0)) {
        for (ObjectFace& face : object->faces) {
            face.nt2 = static_cast<int16_t>(call.Int(1));
        }
        object->changed = true;
    }
    return 0;
}

int32_t SetVertexMap(ScriptCall& call) {
    ObjectVertex* vertex = ElementToChange<&Object3D::vertices>(call);
    if (vertex == nullptr) {
        return -1;
    }
    vertex->u = call.Float(1);
    vertex->v = call.Float(2);
    return 0;
}

int32_t GetVertexMap(ScriptCall& call) {
    const ObjectVertex* vertex = CurrentElement<&Object3D::vertices>(call);
    if (vertex == nullptr) {
        return -1;
    }
    for (const auto& [argument, value] : {std::pair{1, vertex->u}, {2, vertex->v}}) {
        if (const std::span<float> target = NamedFloats(call, argument); !target.empty()) {
            target[0] = value;
        }
    }
    return 0;
}

int32_t GetMap(ScriptCall& call) {
    const ObjectVertex* vertex = CurrentElement<&Object3D::vertices>(call);
    if (vertex == nullptr) {
        return -1;
    }
    call.SetVector(1, {vertex->u, vertex->v, call.Vector(1).z});
    return 0;
}

int32_t SetBufferMap(ScriptCall& call) {
    if (const auto& buffer = ThreadShare<LockedBuffer>(call).lockedBuffer) {
        VertexBufferSetUV(*buffer, call.Int(0), call.Float(1), call.Float(2));
    }
    return 0;
}

// ---- Questions and marks

int32_t FindTextureOnSegment(ScriptCall& call) {
    if (WorldObjectAt(call, 0) == nullptr) {
        return -1;
    }
    const Object3D& object = *FindMeshToRead(call, FindWorldMesh, true);
    const Vec3 from = VectorFrom(call, 1);
    const auto hit = IntersectRayObject(object, from, from + VectorFrom(call, 4));
    return hit && hit->fraction <= 1 ? object.faces[hit->face].nt : -1;
}

int32_t GetSelectedTexture(ScriptCall& call) {
    const auto& selected = SessionShare<TexturePanel>(call).selectedTexture;
    return selected ? std::max(selected(), 0) : 0;
}

int32_t SetTextureTest(ScriptCall& call) {
    auto& off = SceneRunShare<TextureTests>(CurrentScene(call)).textureTestOff;
    if (call.Int(0) >= 0 && static_cast<size_t>(call.Int(0)) < off.size()) {
        off.set(call.Int(0), call.Int(1) == 0);
    }
    return 0;
}

int32_t SetTextureOffset(ScriptCall& call) {
    ThreadShare<BufferObjectOptions>(call).bufferTextureOffset = call.Int(0);
    return 0;
}

constexpr ScriptHandler deviceHandlers[] = {
    {"initLIBTexture", CreateFromText},
    {"updateLIBTexture", CreateFromText},
    {"initLIBTextureNoMipmap", CreateWithoutMipmaps},
    {"killLIBTexture", FreeDeviceTexture},
    {"setEnvironmentImage", SetEnvironment},
    {"setTexture", SetStage},
    {"setTextureOff", SwitchOff},
    {"setTexCoo", SetBufferMap},
};

constexpr ScriptHandler handlers[] = {
    {"setFaceTexture", SetFaceTexture<&KeptFace::nt>},
    {"setFaceTexture2", SetFaceTexture<&KeptFace::nt2>},
    {"getFaceTexture", GetFaceTexture<&KeptFace::nt>},
    {"getFaceTexture2", GetFaceTexture<&KeptFace::nt2>},
    {"setAddedEnvTexture", SetSecondTextures},
    {"setVerticeMap", SetVertexMap},
    {"setVertexMap", SetVertexMap},
    {"getVertexMap", GetVertexMap},
    {"getMap", GetMap},
    {"textureBetween", FindTextureOnSegment},
    {"isColliding", FindTextureOnSegment},
    {"getTextureSelectedIndex", GetSelectedTexture},
    {"setTexturesTest", SetTextureTest},
    {"bufferSetObjectTextureOffset", SetTextureOffset},
};

} // namespace

void BindTexturesTextureBindingFunctions(Session& session) {
    BindHandlers(session, deviceHandlers, Gate::Device);
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::BeforeLoop, UpdateCalculatedPlaces);
}
