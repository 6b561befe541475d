// The constants and textures of the effects that scripts load. What is set is remembered with the
// effect, so that it is there again when the effect is compiled anew.

#include "engine/game/game_camera.h"
#include "engine/game/public_variables.h"
#include "engine/game/run_settings.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/render_device.h"
#include "engine/render/saved_parameters.h"
#include "engine/scene/scene_drawing.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/session/effect_clock.h"

namespace {

// Queued quads get the values that it has now.
VertexBuffer* FindShaderBuffer(const ScriptCall& call) {
    const ScriptShader* shader = FindShader(call, 0);
    if (shader == nullptr) {
        return nullptr;
    }
    if (shader->buffer == DeviceOf(call).batch2D.custom2DEffect) {
        Flush2DBatch(DeviceOf(call));
    }
    return shader->buffer.get();
}

SavedEffectParameter& Remember(const ScriptCall& call, VertexBuffer& buffer, SavedKind kind) {
    SavedEffectParameter& saved = FindOrAddSavedParameter(buffer, call.Text(1));
    saved.kind = kind;
    return saved;
}

// ---- Values from the script

void Publish(const ScriptCall& call, const Vec4& value) {
    constexpr size_t maximumValues = 512;
    auto& list = RunShare<PublicShaderValues>(call).list;
    const auto isSame = [&call](const PublicShaderValue& old) {
        return old.shader == call.Int(0) && old.name == call.Text(1);
    };
    if (list.size() < maximumValues && std::ranges::none_of(list, isSame)) {
        list.push_back({call.Int(0), std::string(call.Text(1)), value, value});
    }
}

void SetVectorValue(const ScriptCall& call, VertexBuffer& buffer, const Vec4& value) {
    SetEffectVector4(&buffer, call.Text(1), value);
    Remember(call, buffer, SavedKind::Vector).vector = value;
}

using VectorReader = Vec4 (*)(const ScriptCall&);

Vec4 ReadVector(const ScriptCall& call) {
    const Vec3 vector = call.Vector(2);
    return {vector.x, vector.y, vector.z, 0};
}
Vec4 ReadXYZ(const ScriptCall& call) {
    return {call.Float(2), call.Float(3), call.Float(4), 0};
}
Vec4 ReadXYZW(const ScriptCall& call) {
    return {call.Float(2), call.Float(3), call.Float(4), call.Float(5)};
}

template <VectorReader read, bool isPublic>
int32_t SetVector(ScriptCall& call) {
    VertexBuffer* buffer = FindShaderBuffer(call);
    if (buffer == nullptr) {
        return -1;
    }
    SetVectorValue(call, *buffer, read(call));
    if (isPublic || RunShare<PublicShaderValues>(call).allArePublic) {
        Publish(call, read(call));
    }
    return 0;
}

template <bool isPublic>
int32_t SetFloat(ScriptCall& call) {
    VertexBuffer* buffer = FindShaderBuffer(call);
    if (buffer == nullptr) {
        return -1;
    }
    const float value = call.Float(2);
    SetEffectFloat(buffer, call.Text(1), value);
    Remember(call, *buffer, SavedKind::Float).floatValue = value;
    if (isPublic || RunShare<PublicShaderValues>(call).allArePublic) {
        Publish(call, {value, value, value, 0});
    }
    return 0;
}

int32_t ActivatePublicVariables(ScriptCall& call) {
    RunShare<PublicShaderValues>(call).allArePublic = call.Int(0) != 0;
    return 0;
}

int32_t SetMatrixValue(const ScriptCall& call, const Mat4& matrix) {
    VertexBuffer* buffer = FindShaderBuffer(call);
    if (buffer == nullptr) {
        return -1;
    }
    SetEffectMatrix(buffer, call.Text(1), matrix);
    Remember(call, *buffer, SavedKind::Matrix).matrix = matrix;
    return 0;
}

int32_t SetMatrix(ScriptCall& call) {
    return SetMatrixValue(call, call.Matrix(2));
}

int32_t SetArrayVector(ScriptCall& call) {
    VertexBuffer* buffer = FindShaderBuffer(call);
    if (buffer == nullptr) {
        return -1;
    }
    const Vec3 vector = call.Vector(3);
    const Vec4 value = {vector.x, vector.y, vector.z, 0};
    if (!SaveArrayVector(*buffer, call.Text(1), call.Int(2), value)) {
        return call.Fail(invalidParameter);
    }
    SetEffectArrayVector(buffer, call.Text(1), call.Int(2), value);
    return 0;
}

int32_t SetArrayMatrix(ScriptCall& call) {
    VertexBuffer* buffer = FindShaderBuffer(call);
    if (buffer == nullptr) {
        return -1;
    }
    const Mat4 matrix = call.Matrix(3);
    if (!SaveArrayMatrix(*buffer, call.Text(1), call.Int(2), matrix)) {
        return call.Fail(invalidParameter);
    }
    SetEffectArray(buffer, call.Text(1), call.Int(2), matrix);
    return 0;
}

// ---- Matrices of the device as they are now

Mat4 InverseOf(const Mat4& matrix) {
    Mat4 inverse;
    Mat4Inverse(inverse, matrix);
    return inverse;
}

using MatrixSource = Mat4 (*)(const ScriptCall&);

Mat4 View(const ScriptCall& call) {
    return DeviceOf(call).viewMatrix;
}
Mat4 InverseView(const ScriptCall& call) {
    return InverseOf(DeviceOf(call).viewMatrix);
}
Mat4 InverseViewProjection(const ScriptCall& call) {
    Mat4 both;
    ComputeViewProjection(DeviceOf(call), both);
    return InverseOf(both);
}
Mat4 OrthographicProjection(const ScriptCall& call) {
    return DeviceOf(call).batch2D.projection2D;
}
Mat4 ViewportToPixels(const ScriptCall& call) {
    return DeviceOf(call).viewportMatrix;
}
Mat4 Reflection(const ScriptCall& call) {
    return ThreadShare<ReflectionMatrices>(call).scriptReflection;
}

template <MatrixSource read>
int32_t SetDeviceMatrix(ScriptCall& call) {
    return SetMatrixValue(call, read(call));
}

// These follow the device when the effect is compiled anew.
template <void (*set)(VertexBuffer*, std::string_view), SavedKind kind>
int32_t SetFollowingMatrix(ScriptCall& call) {
    VertexBuffer* buffer = FindShaderBuffer(call);
    if (buffer == nullptr) {
        return -1;
    }
    set(buffer, call.Text(1));
    Remember(call, *buffer, kind);
    return 0;
}

// ---- The part of a target that the view takes, and the time

// A run share.
struct EffectClock {
    float effectClock = 0; // seconds
};

void AdvanceEffectClock(Session& session) {
    float& seconds = RunShare<EffectClock>(session).effectClock;
    seconds = NextEffectSecond(seconds, *session.game);
}

int32_t SetAspect(ScriptCall& call) {
    const RenderDevice& device = DeviceOf(call);
    const auto share = [](int view, int target) {
        return static_cast<float>(view) / static_cast<float>(std::max(target, 1));
    };
    Vec3& aspect = CurrentScene(call).aspect;
    aspect = {share(ViewportWidth(*call.session), CurrentTargetWidth(device)),
              share(ViewportHeight(*call.session), CurrentTargetHeight(device)),
              RunShare<EffectClock>(call).effectClock};
    VertexBuffer* buffer = FindShaderBuffer(call);
    if (buffer == nullptr) {
        return -1;
    }
    SetVectorValue(call, *buffer, {0.5f * aspect.x, -0.5f * aspect.y, aspect.z, 0});
    return 0;
}

// ---- Textures

int32_t BindShaderTexture(const ScriptCall& call, int texture, SavedKind kind) {
    VertexBuffer* buffer = FindShaderBuffer(call);
    if (buffer == nullptr) {
        return -1;
    }
    SetEffectTexture(buffer, call.Text(1), texture);
    Remember(call, *buffer, kind).texture = texture;
    return 0;
}

template <SavedKind kind>
int32_t SetTexture(ScriptCall& call) {
    return BindShaderTexture(call, DeviceTexture(call, 2), kind);
}

int32_t SetShadowMapTexture(ScriptCall& call) {
    constexpr int largeMap = -9, smallMap = -14; // targets, as textures
    const bool isSmall = CurrentScene(call).shadowMapPrecision != 0;
    return BindShaderTexture(call, isSmall ? smallMap : largeMap, SavedKind::Texture);
}

int32_t SetAssociation(ScriptCall& call) {
    VertexBuffer* buffer = FindShaderBuffer(call);
    if (buffer == nullptr || !CheckIndex(call, 2, textureNameSlots)) {
        return -1;
    }
    SetEffectTextureName(*buffer, call.Text(1), call.Int(2));
    return 0;
}

int32_t ForgetAssociations(ScriptCall& call) {
    ScriptShader* shader = ElementAt(call, 0, CurrentScene(call).scriptShaders);
    if (shader == nullptr) {
        return -1;
    }
    if (shader->buffer != nullptr) {
        FreeTextureNames(*shader->buffer);
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setFloat", SetFloat<false>},
    {"setFloatPublic", SetFloat<true>},
    {"setVector", SetVector<ReadVector, false>},
    {"setVectorPublic", SetVector<ReadVector, true>},
    {"setVectorXYZ", SetVector<ReadXYZ, false>},
    {"setVectorXYZPublic", SetVector<ReadXYZ, true>},
    {"setVectorXYZW", SetVector<ReadXYZW, false>},
    {"setVectorXYZWPublic", SetVector<ReadXYZW, true>},
    {"activatePublicVariables", ActivatePublicVariables},
    {"setMatrix", SetMatrix},
    {"setArrayVector", SetArrayVector},
    {"setArrayMatrix", SetArrayMatrix},
    {"setView", SetDeviceMatrix<View>},
    {"setInverseView", SetDeviceMatrix<InverseView>},
    {"setInverseViewProj", SetDeviceMatrix<InverseViewProjection>},
    {"setOrthoProj", SetDeviceMatrix<OrthographicProjection>},
    {"setViewport", SetDeviceMatrix<ViewportToPixels>},
    {"setReflection", SetDeviceMatrix<Reflection>},
    {"setWorld", SetFollowingMatrix<SetEffectWorld, SavedKind::World>},
    {"setViewProj", SetFollowingMatrix<SetEffectViewProj, SavedKind::ViewProjection>},
    {"setViewProjTex", SetFollowingMatrix<SetEffectViewProj, SavedKind::ViewProjectionDirect>},
    {"setWorldViewProj", SetFollowingMatrix<SetEffectModel, SavedKind::Model>},
    {"setAspect", SetAspect},
    {"setShaderTexture", SetTexture<SavedKind::Texture>},
    {"setVertexShaderTexture", SetTexture<SavedKind::VertexTexture>},
    {"setShaderTextureShadowMap", SetShadowMapTexture},
    {"setAssociation", SetAssociation},
    {"setNewAssociation", ForgetAssociations},
};

} // namespace

void BindShadersShaderValueFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
    AddGameHook(session, GameMoment::BeforeLoop, AdvanceEffectClock);
}
