#include "editor/viewport/highlight_tints.h"

#include "engine/math/vectors.h"
#include "engine/render/effect_parameters.h"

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
