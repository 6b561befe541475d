#include "engine/render/effect_sources.h"

#include "engine/render/effect_parameters.h"
#include "engine/render/render_device.h"
#include "engine/shader/effect_compiler.h"

namespace {

std::shared_ptr<EffectObject> CompileEffect(const RenderDevice& device, std::string_view source,
                                            int vertexAnimMode, EffectFailure& failure,
                                            bool isStrict = false) {
    const auto state = std::make_shared<EffectCompilerState>();
    ResetEffectCompilerState(*state, vertexAnimMode);
    state->strictEffectCheck = isStrict;
    if (!CompileEffectSource(*state, source, editorEffectFlags)) {
        failure = {FormatEffectParseError(*state), state->error ? state->error->line : -1};
        return nullptr;
    }
    return CreateEffectObject(state, *device.gpu, device.options.cacheFolder, failure);
}

std::shared_ptr<EffectObject> FindSharedEffect(EffectSources& sources, std::string_view source) {
    const std::lock_guard lock(sources.lock);
    const auto found = sources.effects.find(source);
    return found == sources.effects.end() ? nullptr : found->second.lock();
}

void KeepSharedEffect(EffectSources& sources, std::string_view source,
                      const std::shared_ptr<EffectObject>& effect) {
    const std::lock_guard lock(sources.lock);
    std::erase_if(sources.effects, [](const auto& entry) { return entry.second.expired(); });
    sources.effects.insert_or_assign(std::string(source), effect);
}

void UseEffect(VertexBuffer& buffer, std::shared_ptr<EffectObject> effect) {
    buffer.effect = std::move(effect);
    for (int slot = 0; slot < textureNameSlots; slot++) {
        const std::string& name = buffer.textureNames[slot];
        buffer.textureParams[slot] = buffer.effect == nullptr || name.empty()
                                         ? nullptr
                                         : FindEffectParameter(*buffer.effect, name);
    }
}

} // namespace

std::string ShaderSourceOfKind(ShaderKind kind, std::string_view text) {
    constexpr std::pair<ShaderKind, std::string_view> formats[] = {
        {shaderNormal, "XYZ NORMAL TEX0"},
        {shaderMorph, "MORPH"},
        {shaderTree, "XYZ NORMAL BLEND TEX0"},
        {shaderQuads, "XYZ DIFFUSE TEX0"}};
    for (const auto& [ofKind, format] : formats) {
        if (ofKind == kind) {
            // On the source's own first line, as messages name its lines.
            return "[VERTEXFORMAT] " + std::string(format) + " " + std::string(text);
        }
    }
    return std::string(text);
}

std::optional<EffectFailure> SetEffectSource(VertexBuffer& buffer, std::string_view source,
                                             int vertexAnimMode) {
    if (buffer.device == nullptr || buffer.device->gpu == nullptr) {
        return EffectFailure{"There is no render device."};
    }
    RenderDevice& device = *buffer.device;
    // The mode changes what the source becomes.
    const std::string key = std::to_string(vertexAnimMode) + "\n" + std::string(source);
    std::shared_ptr<EffectObject> effect;
    if (device.autoCloneShaders) {
        effect = FindSharedEffect(device.effectSources, key);
    }
    if (effect == nullptr) {
        EffectFailure failure;
        effect = CompileEffect(device, source, vertexAnimMode, failure);
        if (effect == nullptr) {
            return failure;
        }
        if (device.autoCloneShaders) {
            KeepSharedEffect(device.effectSources, key, effect);
        }
    }
    UseEffect(buffer, std::move(effect));
    return std::nullopt;
}

std::optional<EffectFailure> VertexBufferSetEffect(VertexBuffer& buffer, std::string_view source) {
    return SetEffectSource(buffer, source, -1);
}

std::shared_ptr<EffectObject> CheckEffectSource(const RenderDevice& device, std::string_view source,
                                                ShaderKind kind, EffectFailure& failure) {
    if (device.gpu == nullptr) {
        failure = {"There is no render device."};
        return nullptr;
    }
    return CompileEffect(device, ShaderSourceOfKind(kind, source), kind, failure, true);
}

std::string_view SoundEffectMessage(const EffectObject& effect) {
    return effect.passes.empty() ? "No error ! But without a [TECHNIQUE] it draws nothing."
                                 : "No error !";
}

void SetProgramEffect(VertexBuffer& buffer, std::string_view source) {
    const std::optional<EffectFailure> failure = source.empty()
                                                     ? EffectFailure{"Its file is missing."}
                                                     : VertexBufferSetEffect(buffer, source);
    if (failure) {
        ReportMessage(*buffer.device,
                      "The effect " + buffer.name + " can't be used. " + failure->text);
    }
}

void VertexBufferShareEffect(VertexBuffer& buffer, const VertexBuffer& owner) {
    UseEffect(buffer, owner.effect);
}
