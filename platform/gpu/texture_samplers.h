#pragma once

// Shaders read all their textures with the sampler s0. Here each texture gets a sampler of its own,
// so that it can be filtered apart from the others.

#include <cstdint>
#include <span>
#include <vector>

// The same shader, whose texture tN is read with the sampler at samplerBinding + N. What is no
// SPIR-V stays as it is.
std::vector<uint32_t> SeparateSamplers(std::span<const uint32_t> spirv);
