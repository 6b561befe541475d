#include "engine/render/saved_parameters.h"

#include <algorithm>

#include "engine/render/effect_parameters.h"
#include "engine/render/vertex_buffer.h"
#include "engine/shader/effect_state.h"

namespace {

template <typename T>
bool SaveElement(std::vector<T>& elements, int index, const T& value, int registersOfEach) {
    if (index < 0 || index >= maxConstantRegisters / registersOfEach) {
        return false;
    }
    if (static_cast<size_t>(index) >= elements.size()) {
        elements.resize(index + 1);
    }
    elements[index] = value;
    return true;
}

void Apply(VertexBuffer& buffer, const SavedEffectParameter& saved) {
    switch (saved.kind) {
        case SavedKind::None:
            break;
        case SavedKind::Float:
            SetEffectFloat(&buffer, saved.name, saved.floatValue);
            break;
        case SavedKind::Vector:
            SetEffectVector4(&buffer, saved.name, saved.vector);
            break;
        case SavedKind::Matrix:
            SetEffectMatrix(&buffer, saved.name, saved.matrix);
            break;
        case SavedKind::VectorArray:
            for (int i = 0; const Vec4& value : saved.vectors) {
                SetEffectArrayVector(&buffer, saved.name, i++, value);
            }
            break;
        case SavedKind::MatrixArray:
            for (int i = 0; const Mat4& value : saved.matrices) {
                SetEffectArray(&buffer, saved.name, i++, value);
            }
            break;
        case SavedKind::Texture:
        case SavedKind::VertexTexture:
            SetEffectTexture(&buffer, saved.name, saved.texture);
            break;
        case SavedKind::World:
            SetEffectWorld(&buffer, saved.name);
            break;
        case SavedKind::ViewProjection:
        case SavedKind::ViewProjectionDirect:
            SetEffectViewProj(&buffer, saved.name);
            break;
        case SavedKind::Model:
            SetEffectModel(&buffer, saved.name);
            break;
    }
}

} // namespace

SavedEffectParameter& FindOrAddSavedParameter(VertexBuffer& buffer, std::string_view name) {
    std::vector<SavedEffectParameter>& all = buffer.savedParameters;
    const auto found = std::ranges::find(all, name, &SavedEffectParameter::name);
    return found != all.end() ? *found : all.emplace_back(SavedEffectParameter{std::string(name)});
}

bool SaveArrayVector(VertexBuffer& buffer, std::string_view name, int index, const Vec4& value) {
    SavedEffectParameter& saved = FindOrAddSavedParameter(buffer, name);
    if (!SaveElement(saved.vectors, index, value, 1)) {
        return false;
    }
    saved.kind = SavedKind::VectorArray;
    return true;
}

bool SaveArrayMatrix(VertexBuffer& buffer, std::string_view name, int index, const Mat4& value) {
    SavedEffectParameter& saved = FindOrAddSavedParameter(buffer, name);
    if (!SaveElement(saved.matrices, index, value, 4)) {
        return false;
    }
    saved.kind = SavedKind::MatrixArray;
    return true;
}

void ApplySavedParameters(VertexBuffer& buffer) {
    for (const SavedEffectParameter& saved : buffer.savedParameters) {
        Apply(buffer, saved);
    }
}
