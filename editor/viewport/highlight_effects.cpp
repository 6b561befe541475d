#include "editor/viewport/highlight_effects.h"

#include <string_view>
#include <vector>

#include "editor/viewport/editor_buffers.h"
#include "engine/math/vectors.h"
#include "engine/render/effect_parameters.h"
#include "platform/jobs/jobs.h"

void CreateEditorEffects(RenderDevice& device, HighlightEffects& effects) {
    struct Place {
        std::shared_ptr<VertexBuffer>& buffer;
        std::string_view name;
    };
    const Place places[] = {
        {effects.effDof, "eff_dof"},      {effects.effDof2, "eff_dof2"},
        {effects.effEdges, "eff_edges"},  {effects.effSelAddedN, "eff_sel_addedN"},
        {effects.effSel, "eff_sel"},      {effects.effSel2, "eff_sel2"},
        {effects.effSelTs, "eff_sel_ts"}, {effects.effSelN, "eff_selN"},
        {effects.effSel2N, "eff_sel2N"},  {effects.effSelTsN, "eff_sel_tsN"}};
    std::vector<VertexBuffer*> made;
    for (const Place& place : places) {
        if (place.buffer == nullptr) {
            // Logs have always spelt the last one so.
            WriteRenderLog(device, place.name == "eff_sel_tsN" ? "eff_seeff_sel_tsNl" : place.name);
            place.buffer = MakeEditorEffectBuffer(device, place.name);
            made.push_back(place.buffer.get());
        }
    }
    ParallelFor(static_cast<int>(made.size()), 1, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            SetEditorEffect(*made[i]);
        }
    });
    for (VertexBuffer* buffer : made) {
        if (buffer->name.starts_with("eff_sel")) {
            SetEffectTextureName(*buffer, "Tex", 1);
        }
    }
}

void UpdateHighlightTints(HighlightEffects& effects, float frameStep, int iconsSetting) {
    constexpr Vec3 tints[] = {{1, 0.4f, 0}, {0.3f, 0.8f, 0}, {0.8f, 0.4f, 0.8f}};
    constexpr Vec3 otherTint = {0.5f, 0.5f, 0.5f};
    const Vec3& tint = iconsSetting >= 0 && iconsSetting < 3 ? tints[iconsSetting] : otherTint;
    for (const auto& mask : {effects.effSelTs, effects.effSelTsN}) {
        SetEffectVector3(mask.get(), "Color", 1, 1, 1);
    }
    for (const auto& glow : {effects.effDof, effects.effDof2}) {
        SetEffectVector3(glow.get(), "TEINTE", tint.x, tint.y, tint.z);
    }
    effects.selectionPulseAngle += frameStep * 0.05f;
}
