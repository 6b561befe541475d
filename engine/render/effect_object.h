#pragma once

// A compiled effect as the device draws with it: the shaders of its passes, the values of its
// constants and its textures. Callers mostly go through SetEffectSource (effect_sources.h) and the
// setters by name (effect_parameters.h); who sets the same parameter for every draw can keep its
// handle.

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/math/vectors.h"
#include "engine/render/render_states.h"
#include "platform/gpu/gpu.h"

struct EffectCompilerState; // engine/shader
struct EffectObject;

enum class ParameterKind : uint8_t { Vector, Matrix, Texture };

// One constant, array of constants or texture. Lives as long as its effect.
//
// A vector named after a texture, "ShdTexels" for "Shd", gets the texture's width and height and
// what one texel is of them: 512, 256, 1/512, 1/256. Without a texture it is 0.
struct EffectParameterHandle {
    EffectObject* effect = nullptr;
    std::string name;
    ParameterKind kind = ParameterKind::Vector;
    bool inPixelShader = false;
    int place = 0; // first float in the stage's constants, or the texture's register
    int count = 1; // elements of an array
    EffectParameterHandle* texels = nullptr; // of a texture: that vector
};

// What one shader stage reads.
struct EffectStageValues {
    std::vector<float> constants;
    bool constantsChanged = true; // since they were given to the GPU
    uint64_t part = 0;            // of a frame, in which the GPU got them
    GpuStageInput input;          // as draws pass it on
    std::array<std::shared_ptr<const GpuTexture>, gpuTextureCount> textures; // that input names
};

// The pipeline that a pass was last drawn with, and all that it was found by. Most draws ask for
// the same again.
struct FoundPipeline {
    const GpuPipeline* pipeline = nullptr;
    DrawStates given;      // before the pass applied its own states
    DrawStates result;     // after it
    int vertexFormat = -1; // code of the buffer
    bool morph = false;    // two streams
    GpuTopology topology = GpuTopology::Triangles;
};

struct EffectPassProgram {
    std::unique_ptr<GpuShader> vertexShader;
    std::unique_ptr<GpuShader> pixelShader;
    FoundPipeline last;
};

// The parameters that draws of the device and passes of scenes set, found once when the effect is
// built.
enum class DeviceParameter : uint8_t {
    World,
    ViewProj,
    Model,
    View,
    Proj,
    WorldView,
    Alpha,
    Param,
    PointSize,
    Eye,
    Camera,
    LightMatrix,
    LightVector,
    LightVector2,
    Ambient,
    FactorMap,
    Interpolant,
    Power,
    ShadowLight,
    ShadowValues,
    NearPlaneProjection,
    BumpLight1, // to BumpLight3
    BumpValue1 = BumpLight1 + 3,
    Light1 = BumpValue1 + 3, // to Light8
    Color1 = Light1 + 8,
    Tex = Color1 + 8,
    Tex1,
    Tex2,
    Env,
    BumpLightmap, // of the bump-mapping effects, which write their textures' names small
    BumpTexture,
    BumpVectors,
    BumpMap,
    BumpDisplace,
    BumpHorizon,
    // Of scenes; see engine/scene/drawing.
    Reflection,
    ObjectVsParams,
    ObjectPsParams,
    AmbientLight,
    LightColor,
    Attenuation,
    LightRange,
    LightRangeToo, // what older effects call it
    LightDirection,
    Multi,
    Falloff,
    MapEye,
    SingleMapView,
    MapView1, // to MapView4
    Radius = MapView1 + 4,
    ReflectedShare,
    BonePalette,
    CameraPlace,
    SurfaceBump,
    Overbright,
    Count
};

struct EffectObject {
    EffectObject() = default;
    EffectObject(const EffectObject&) = delete;
    EffectObject& operator=(const EffectObject&) = delete;

    std::shared_ptr<const EffectCompilerState> compilerState; // what the effect declares
    std::vector<EffectPassProgram> passes;
    std::vector<EffectParameterHandle> parameters; // stays as it was built
    EffectStageValues vertex;
    EffectStageValues pixel;

    std::array<EffectParameterHandle*, static_cast<size_t>(DeviceParameter::Count)>
        deviceParameters{};
    // The only vector or matrix of the vertex shaders with this first letter; see FindVector.
    std::array<EffectParameterHandle*, 256> vectorByLetter{};
    std::array<EffectParameterHandle*, 256> matrixByLetter{};
};

// Why an effect was refused.
struct EffectFailure {
    std::string text; // for the user; its first line is meant for a status line
    int line = -1;    // of the effect's source, counted from 0; -1: none
};

// Compiles the passes. Any number of threads may build effects of one device at the same time.
// Null: the failure says why. Shaders are kept in the cache folder, if there is one.
std::shared_ptr<EffectObject> CreateEffectObject(std::shared_ptr<const EffectCompilerState> state,
                                                 GpuDevice& gpu, const std::string& cacheFolder,
                                                 EffectFailure& failure);

// Compiles the effect's shaders anew, for another GPU device. Its constants stay, its textures go.
[[nodiscard]] bool RebuildEffectShaders(EffectObject& effect, GpuDevice& gpu,
                                        const std::string& cacheFolder, EffectFailure& failure);

// The parameter of exactly this name, or null.
EffectParameterHandle* FindEffectParameter(EffectObject& effect, std::string_view name);

inline EffectParameterHandle* FindDeviceParameter(EffectObject& effect, DeviceParameter parameter,
                                                  int next = 0) {
    return effect.deviceParameters[static_cast<size_t>(parameter) + next];
}

// ---- Values, which stay until they are set again. Nothing happens without a handle, for
// parameters of another kind, or for elements beyond the array's end.

void SetParameterVector(EffectParameterHandle* parameter, const Vec4& value);
void SetParameterMatrix(EffectParameterHandle* parameter, const Mat4& value);
void SetParameterVectorArray(EffectParameterHandle* parameter, int first,
                             std::span<const Vec4> values);
void SetParameterMatrixArray(EffectParameterHandle* parameter, int first,
                             std::span<const Mat4> values);
// Null: the shader reads transparent black.
void SetParameterTexture(EffectParameterHandle* parameter,
                         const std::shared_ptr<const GpuTexture>& texture);

// Gives the constants that changed to the GPU, for draws of this part of a frame.
void CommitEffectConstants(EffectObject& effect, GpuDevice& gpu, uint64_t part);
