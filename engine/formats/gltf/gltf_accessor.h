#pragma once

// The typed arrays in which a glTF document keeps all its numbers.

#include <cstdint>
#include <cstring>

#include "engine/math/vectors.h"

enum class GltfComponent {
    Int8 = 5120,
    UInt8 = 5121,
    Int16 = 5122,
    UInt16 = 5123,
    UInt32 = 5125,
    Float = 5126,
};

// 0: there is no such type.
size_t GltfComponentSize(GltfComponent type);

// Whoever makes one has checked that all its elements lie in the bytes.
struct GltfAccessor {
    const uint8_t* first = nullptr;
    size_t stride = 0;
    int count = 0;
    int components = 0;
    GltfComponent type = GltfComponent::Float;
    bool normalized = false; // whole numbers stand for -1 or 0 to 1

    // Components that the elements don't have are 0.
    uint32_t Index(int element, int component = 0) const;
    float Float(int element, int component = 0) const;
    Vec3 Vector(int element) const {
        Vec3 vector;
        if (type == GltfComponent::Float && components >= 3) {
            std::memcpy(&vector, first + element * stride, sizeof(vector));
            return vector;
        }
        return {Float(element, 0), Float(element, 1), Float(element, 2)};
    }
};
