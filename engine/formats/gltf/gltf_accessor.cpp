#include "engine/formats/gltf/gltf_accessor.h"

#include <algorithm>
#include <cassert>
#include <limits>

#include "platform/basics/convert.h"

namespace {

template <typename Number>
Number Stored(const GltfAccessor& accessor, int element, int component) {
    assert(element >= 0 && element < accessor.count);
    Number value = 0;
    if (component < accessor.components) {
        std::memcpy(&value, accessor.first + element * accessor.stride + component * sizeof(value),
                    sizeof(value));
    }
    return value;
}

template <typename Number>
float Scaled(const GltfAccessor& accessor, int element, int component) {
    const auto value = static_cast<float>(Stored<Number>(accessor, element, component));
    const auto largest = static_cast<float>(std::numeric_limits<Number>::max());
    return accessor.normalized ? std::max(value / largest, -1.0f) : value;
}

} // namespace

size_t GltfComponentSize(GltfComponent type) {
    switch (type) {
        case GltfComponent::Int8:
        case GltfComponent::UInt8:
            return 1;
        case GltfComponent::Int16:
        case GltfComponent::UInt16:
            return 2;
        case GltfComponent::UInt32:
        case GltfComponent::Float:
            return 4;
    }
    return 0;
}

uint32_t GltfAccessor::Index(int element, int component) const {
    switch (type) {
        case GltfComponent::Int8:
        case GltfComponent::UInt8:
            return Stored<uint8_t>(*this, element, component);
        case GltfComponent::Int16:
        case GltfComponent::UInt16:
            return Stored<uint16_t>(*this, element, component);
        case GltfComponent::UInt32:
            return Stored<uint32_t>(*this, element, component);
        case GltfComponent::Float:
            break;
    }
    // Not allowed, but some programs write joints so.
    return TruncateToInt(Stored<float>(*this, element, component));
}

float GltfAccessor::Float(int element, int component) const {
    switch (type) {
        case GltfComponent::Int8:
            return Scaled<int8_t>(*this, element, component);
        case GltfComponent::UInt8:
            return Scaled<uint8_t>(*this, element, component);
        case GltfComponent::Int16:
            return Scaled<int16_t>(*this, element, component);
        case GltfComponent::UInt16:
            return Scaled<uint16_t>(*this, element, component);
        case GltfComponent::UInt32:
            return Scaled<uint32_t>(*this, element, component);
        case GltfComponent::Float:
            break;
    }
    return Stored<float>(*this, element, component);
}
