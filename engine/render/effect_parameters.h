#pragma once

// Sets the parameters of a buffer's effect by name. Nothing happens without a buffer or an effect,
// or when the effect has no such parameter.
//
// One rule is older than most effects: when an effect has only one vector or matrix that begins
// with a letter, every name with this letter means it.

#include <string_view>

#include "engine/math/vectors.h"

struct EffectParameterHandle;
struct RenderDevice;
struct VertexBuffer;

void SetEffectFloat(VertexBuffer* buffer, std::string_view name,
                    float value); // value, value, value, 0
void SetEffectVector3(VertexBuffer* buffer, std::string_view name, float x, float y, float z);
void SetEffectVector4Values(VertexBuffer* buffer, std::string_view name, float x, float y, float z,
                            float w);
void SetEffectVector4(VertexBuffer* buffer, std::string_view name, const Vec4& value);
void SetEffectPoint(VertexBuffer* buffer, std::string_view name, const Vec3& point);    // w is 1
void SetEffectConstant(VertexBuffer* buffer, std::string_view name, const Vec3& value); // w is 0

void SetEffectMatrix(VertexBuffer* buffer, std::string_view name, const Mat4& matrix);
// One that takes points into the world, for an effect that goes on with SetEffectViewProj.
void SetEffectPlacement(VertexBuffer* buffer, std::string_view name, const Mat4& toWorld);
// The device's matrices as they are now.
void SetEffectWorld(VertexBuffer* buffer, std::string_view name);
void SetEffectViewProj(VertexBuffer* buffer, std::string_view name);
void SetEffectModel(VertexBuffer* buffer, std::string_view name); // world, view and projection

void SetEffectArray(VertexBuffer* buffer, std::string_view name, int element, const Mat4& matrix);
void SetEffectArrayVector(VertexBuffer* buffer, std::string_view name, int element,
                          const Vec4& value);
void SetEffectArrayVector3(VertexBuffer* buffer, std::string_view name, int element,
                           const Vec3& value);

// A texture of the device's current table, or -1 to -24 for a render target; other negative numbers
// take the texture away. A number without texture changes nothing.
void SetEffectTexture(VertexBuffer* buffer, std::string_view name, int texture);
void SetEffectLightmapTexture(VertexBuffer* buffer, std::string_view name, int lightmap);

// The same for a handle, which may be null.
void BindTexture(const RenderDevice& device, EffectParameterHandle* parameter, int texture);
void BindLightmap(const RenderDevice& device, EffectParameterHandle* parameter, int lightmap);

// The parameter of this name gets its texture from draws:
//   1, 2    the range's texture and second texture     5   its bump map
//   3, 4    its lightmap page, and that of directions  6 to 13  texture stage 0 to 7
//   14, 15  the numbers after its texture and after its bump map
//   16, 17  its displacement and horizon maps
void SetEffectTextureName(VertexBuffer& buffer, std::string_view name, int slot);
void FreeTextureNames(VertexBuffer& buffer);

// Identity matrices and zeros. Textures stay.
void ResetEffectParameters(VertexBuffer* buffer);

bool EffectDeclaresParameter(const VertexBuffer& buffer, std::string_view name);
