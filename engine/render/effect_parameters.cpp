#include "engine/render/effect_parameters.h"

#include <algorithm>

#include "engine/render/render_device.h"
#include "engine/shader/effect_state.h"

namespace {

EffectParameterHandle* FindByLetter(
    VertexBuffer* buffer, std::string_view name,
    std::array<EffectParameterHandle*, 256> EffectObject::*letters) {
    if (buffer == nullptr || buffer->effect == nullptr || name.empty()) {
        return nullptr;
    }
    EffectObject& effect = *buffer->effect;
    EffectParameterHandle* only = (effect.*letters)[static_cast<uint8_t>(name[0])];
    return only != nullptr ? only : FindEffectParameter(effect, name);
}

EffectParameterHandle* FindVector(VertexBuffer* buffer, std::string_view name) {
    return FindByLetter(buffer, name, &EffectObject::vectorByLetter);
}

EffectParameterHandle* FindMatrix(VertexBuffer* buffer, std::string_view name) {
    return FindByLetter(buffer, name, &EffectObject::matrixByLetter);
}

EffectParameterHandle* FindTexture(VertexBuffer* buffer, std::string_view name) {
    return buffer == nullptr || buffer->effect == nullptr
               ? nullptr
               : FindEffectParameter(*buffer->effect, name);
}

} // namespace

void SetEffectFloat(VertexBuffer* buffer, std::string_view name, float value) {
    SetParameterVector(FindVector(buffer, name), {value, value, value, 0});
}

void SetEffectVector3(VertexBuffer* buffer, std::string_view name, float x, float y, float z) {
    SetParameterVector(FindVector(buffer, name), {x, y, z, 0});
}

void SetEffectVector4Values(VertexBuffer* buffer, std::string_view name, float x, float y, float z,
                            float w) {
    SetParameterVector(FindVector(buffer, name), {x, y, z, w});
}

void SetEffectVector4(VertexBuffer* buffer, std::string_view name, const Vec4& value) {
    SetParameterVector(FindVector(buffer, name), value);
}

void SetEffectPoint(VertexBuffer* buffer, std::string_view name, const Vec3& point) {
    SetParameterVector(FindVector(buffer, name), {point.x, point.y, point.z, 1});
}

void SetEffectConstant(VertexBuffer* buffer, std::string_view name, const Vec3& value) {
    SetParameterVector(FindVector(buffer, name), {value.x, value.y, value.z, 0});
}

void SetEffectMatrix(VertexBuffer* buffer, std::string_view name, const Mat4& matrix) {
    SetParameterMatrix(FindMatrix(buffer, name), matrix);
}

void SetEffectPlacement(VertexBuffer* buffer, std::string_view name, const Mat4& toWorld) {
    if (buffer != nullptr && buffer->device != nullptr) {
        SetEffectMatrix(buffer, name, ToEffectPlaces(*buffer->device, toWorld));
    }
}

void SetEffectWorld(VertexBuffer* buffer, std::string_view name) {
    if (buffer != nullptr && buffer->device != nullptr) {
        SetEffectPlacement(buffer, name, buffer->device->effectWorld);
    }
}

void SetEffectViewProj(VertexBuffer* buffer, std::string_view name) {
    if (buffer != nullptr && buffer->device != nullptr) {
        SetEffectMatrix(buffer, name, EffectViewProjection(*buffer->device));
    }
}

void SetEffectModel(VertexBuffer* buffer, std::string_view name) {
    if (EffectParameterHandle* parameter = FindMatrix(buffer, name); parameter && buffer->device) {
        SetParameterMatrix(parameter, PlaceInPicture(*buffer->device, buffer->device->effectWorld));
    }
}

void SetEffectArray(VertexBuffer* buffer, std::string_view name, int element, const Mat4& matrix) {
    SetParameterMatrixArray(FindMatrix(buffer, name), element, std::span(&matrix, 1));
}

void SetEffectArrayVector(VertexBuffer* buffer, std::string_view name, int element,
                          const Vec4& value) {
    SetParameterVectorArray(FindVector(buffer, name), element, std::span(&value, 1));
}

void SetEffectArrayVector3(VertexBuffer* buffer, std::string_view name, int element,
                           const Vec3& value) {
    SetEffectArrayVector(buffer, name, element, {value.x, value.y, value.z, 0});
}

void SetEffectTexture(VertexBuffer* buffer, std::string_view name, int texture) {
    EffectParameterHandle* parameter = FindTexture(buffer, name);
    if (parameter != nullptr && buffer->device != nullptr) {
        BindTexture(*buffer->device, parameter, texture);
    }
}

void SetEffectLightmapTexture(VertexBuffer* buffer, std::string_view name, int lightmap) {
    EffectParameterHandle* parameter = FindTexture(buffer, name);
    if (parameter != nullptr && buffer->device != nullptr) {
        BindLightmap(*buffer->device, parameter, lightmap);
    }
}

void BindTexture(const RenderDevice& device, EffectParameterHandle* parameter, int texture) {
    if (texture < 0) {
        SetParameterTexture(parameter, RenderTargetTexture(device, texture));
    } else if (const TextureSlot* slot = GetTextureSlot(*device.textures, texture)) {
        SetParameterTexture(parameter, slot->texture);
    }
}

void BindLightmap(const RenderDevice& device, EffectParameterHandle* parameter, int lightmap) {
    if (lightmap >= 0) {
        const TextureSlot* slot = GetTextureSlot(*device.lightmaps, lightmap);
        SetParameterTexture(parameter, slot != nullptr ? slot->texture : nullptr);
    }
}

void SetEffectTextureName(VertexBuffer& buffer, std::string_view name, int slot) {
    if (slot > 0 && slot < textureNameSlots) {
        buffer.textureNames[slot] = name;
        buffer.textureParams[slot] = FindTexture(&buffer, name);
    }
}

void FreeTextureNames(VertexBuffer& buffer) {
    buffer.textureNames.fill({});
    buffer.textureParams.fill(nullptr);
}

void ResetEffectParameters(VertexBuffer* buffer) {
    if (buffer == nullptr || buffer->effect == nullptr) {
        return;
    }
    std::vector<EffectParameterHandle>& parameters = buffer->effect->parameters;
    for (EffectParameterHandle& each : parameters) {
        if (std::ranges::find(parameters, &each, &EffectParameterHandle::texels) !=
            parameters.end()) {
            continue; // it belongs to its texture
        }
        for (int i = 0; i < each.count; i++) {
            SetParameterVectorArray(&each, i, std::array<Vec4, 1>());
            SetParameterMatrixArray(&each, i, std::array<Mat4, 1>());
        }
    }
}

bool EffectDeclaresParameter(const VertexBuffer& buffer, std::string_view name) {
    if (buffer.effect == nullptr) {
        return false;
    }
    const EffectParameterHandle* parameter = FindEffectParameter(*buffer.effect, name);
    return parameter != nullptr && parameter->kind != ParameterKind::Texture;
}
