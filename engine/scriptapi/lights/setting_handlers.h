#pragma once

// Handlers of functions that do nothing but set or tell one field of the current scene, or of the
// session's DrawingState. All end with the game: see PrepareSceneForGame.

#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

template <auto field>
auto& SettingOf(const ScriptCall& call) {
    if constexpr (requires(SceneRecord & scene) { scene.*field; }) {
        return CurrentScene(call).*field;
    } else {
        return (*call.session->drawing).*field;
    }
}

// Switches that only a 1 sets, and those that any other number than 0 does.
template <auto field>
int32_t SetIfOne(ScriptCall& call) {
    SettingOf<field>(call) = call.Int(0) == 1;
    return 0;
}
template <auto field>
int32_t SetUnlessZero(ScriptCall& call) {
    SettingOf<field>(call) = call.Int(0) != 0;
    return 0;
}

template <auto field>
int32_t SetInt(ScriptCall& call) {
    SettingOf<field>(call) = call.Int(0);
    return 0;
}
template <auto field>
int32_t SetFloat(ScriptCall& call) {
    SettingOf<field>(call) = call.Float(0);
    return 0;
}

template <auto field>
auto Get(ScriptCall& call) {
    const auto value = SettingOf<field>(call);
    if constexpr (std::is_same_v<decltype(value), const float>) {
        return value;
    } else {
        return static_cast<int32_t>(value);
    }
}

// Of a Vec3, or the first three numbers of a Vec4.
template <auto field>
int32_t SetVector(ScriptCall& call) {
    const Vec3 value = call.Vector(0);
    auto& setting = SettingOf<field>(call);
    setting.x = value.x;
    setting.y = value.y;
    setting.z = value.z;
    return 0;
}
template <auto field>
int32_t GetVector(ScriptCall& call) {
    const auto& value = SettingOf<field>(call);
    call.SetVector(0, {value.x, value.y, value.z});
    return 0;
}
