#pragma once

// Gives vertex buffers their effects, from sources in the effect language.

#include <optional>
#include <string>
#include <string_view>

#include "engine/render/effect_object.h"

// Which [VERTEXFORMAT] a source gets before its text. Scripts choose it by their function.
enum ShaderKind : int {
    shaderOwnFormat = -1,
    shaderNormal = 0,
    shaderMorph = 1,
    shaderTree = 2,
    shaderQuads = 55
};
std::string ShaderSourceOfKind(ShaderKind kind, std::string_view text);

struct RenderDevice;
struct VertexBuffer;

// Compiles the source for the buffer, which needs a device that was created. The mode tells how
// vertices are animated: 0 or less not at all, 1 by morphing, 2 by two bones. Several threads may
// do this, each with its own buffer. A failure leaves the buffer with the effect that it had.
//
// While the device's autoCloneShaders is set, buffers with the same source share one effect and
// with it all that is set on it.
[[nodiscard]] std::optional<EffectFailure> SetEffectSource(VertexBuffer& buffer,
                                                           std::string_view source,
                                                           int vertexAnimMode);
[[nodiscard]] std::optional<EffectFailure> VertexBufferSetEffect(VertexBuffer& buffer,
                                                                 std::string_view source);

// Compiles the source for an editor, which shows what is wrong. Variables that are never read are
// mistakes here. Null: the failure says why.
std::shared_ptr<EffectObject> CheckEffectSource(const RenderDevice& device, std::string_view source,
                                                ShaderKind kind, EffectFailure& failure);

// What editors say of a source that compiles.
std::string_view SoundEffectMessage(const EffectObject& effect);

// For the program's own effects: what is wrong with one is reported under the buffer's name. An
// empty source is a missing file.
void SetProgramEffect(VertexBuffer& buffer, std::string_view source);

// The buffer uses the other's effect, and keeps it when the other goes.
void VertexBufferShareEffect(VertexBuffer& buffer, const VertexBuffer& owner);
