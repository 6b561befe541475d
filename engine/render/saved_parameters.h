#pragma once

// What scripts set on an effect of their own, so that it can be set again when the effect is
// compiled anew.

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/math/vectors.h"

struct VertexBuffer;

// What was last set under a name. The numbers are those of the script interface.
enum class SavedKind {
    None = 0,
    Float = 1,
    Vector = 2,
    Matrix = 3,
    VectorArray = 4,
    MatrixArray = 5,
    Texture = 6,
    VertexTexture = 7,
    // These hold no value: the matrix is that of the device when it is set again.
    World = 8,
    ViewProjection = 10,
    ViewProjectionDirect = 11,
    Model = 12
};

struct SavedEffectParameter {
    std::string name;
    SavedKind kind = SavedKind::None;
    float floatValue = 0;
    Vec4 vector;
    Mat4 matrix;
    int texture = 0;
    std::vector<Vec4> vectors;
    std::vector<Mat4> matrices;
};

// The buffer's record of this name, new if there was none. Valid until the next call.
SavedEffectParameter& FindOrAddSavedParameter(VertexBuffer& buffer, std::string_view name);

// Remembers one element of an array; those before it that were never set are 0, or the identity.
// False: the index is negative or beyond what an effect can hold.
[[nodiscard]] bool SaveArrayVector(VertexBuffer& buffer, std::string_view name, int index,
                                   const Vec4& value);
[[nodiscard]] bool SaveArrayMatrix(VertexBuffer& buffer, std::string_view name, int index,
                                   const Mat4& value);

// Sets everything saved on the buffer's effect, in the order in which the names first came.
void ApplySavedParameters(VertexBuffer& buffer);
