#include "engine/scene/scene_settings.h"

#include <algorithm>

#include "engine/scene/scene_record.h"

namespace {

template <typename Value>
struct SceneOption {
    int code;
    Value SceneRecord::*field;
    Value value;
};

constexpr SceneOption<bool> switches[] = {
    {1, &SceneRecord::singleLightSlot, true},
    {2, &SceneRecord::singleLightSlot, false},
    {2, &SceneRecord::precalcOptionB, false},
    {3, &SceneRecord::vegetalLightmapShadows, false},
    {4, &SceneRecord::vegetalLightmapShadows, true},
    {5, &SceneRecord::precalcOptionB, true},
    {6, &SceneRecord::prelitTextures, true},
    {7, &SceneRecord::shadowDrawOption, false},
    {8, &SceneRecord::shadowDrawOption, true},
    {14, &SceneRecord::alphaOverride, true},
    {15, &SceneRecord::alphaOverride, false},
    {16, &SceneRecord::dynamicLightsOn, true},
    {19, &SceneRecord::drawVariantOption, true},
    {20, &SceneRecord::drawVariantOption, false},
    {22, &SceneRecord::vegetalOpenSpaceTest, false},
    {23, &SceneRecord::vegetalOpenSpaceTest, true},
    {24, &SceneRecord::lightPassOption, true},
    {25, &SceneRecord::lightPassOption, false},
    {26, &SceneRecord::dynamicLightsOn, false},
    {27, &SceneRecord::shadowVolumeCapTest, true},
    {28, &SceneRecord::shadowVolumeCapTest, false},
    {30, &SceneRecord::reflectionMode, true},
    {30, &SceneRecord::bumpWaterOn, false},
    {31, &SceneRecord::reflectionMode, false},
    {31, &SceneRecord::bumpWaterOn, false},
    {32, &SceneRecord::dayLightGlowOn, true},
    {33, &SceneRecord::dayLightGlowOn, false},
    {34, &SceneRecord::showInfo, false},
    {35, &SceneRecord::showInfo, true},
    {36, &SceneRecord::reflectionMode, true},
    {36, &SceneRecord::bumpWaterOn, true},
};

constexpr SceneOption<int> choices[] = {
    {9, &SceneRecord::vegetalShadowQuality, 1},
    {10, &SceneRecord::vegetalShadowQuality, 0},
    {11, &SceneRecord::keepTexturePixels, keepAllPixels},
    {12, &SceneRecord::keepTexturePixels, 0},
    {13, &SceneRecord::vegetalShadowQuality, -1},
    {17, &SceneRecord::vegetalSunShadows, 0},
    {18, &SceneRecord::vegetalSunShadows, 666},
    {21, &SceneRecord::vegetalSunShadows, 1332},
    {29, &SceneRecord::keepTexturePixels, keepTexturesOnly},
};

template <typename Options>
void ApplyOptions(SceneRecord& scene, const Options& options, int code) {
    for (const auto& option : options) {
        if (option.code == code) {
            scene.*option.field = option.value;
        }
    }
}

} // namespace

void SetSceneOption(SceneRecord& scene, int code) {
    ApplyOptions(scene, switches, code);
    ApplyOptions(scene, choices, code);
}

void ResetEffectDetails(SceneReflections& scene) {
    const SceneReflections usual;
    scene.reflectionDetails = usual.reflectionDetails;
    scene.reflectionSource = usual.reflectionSource;
    scene.reflectionTarget = usual.reflectionTarget;
    scene.waterSource = usual.waterSource;
    scene.waterTarget = usual.waterTarget;
    scene.waterScaling = usual.waterScaling;
}

void SetSceneCamera(SceneView& scene, const Vec3& eye, const Vec3& target) {
    scene.camera = eye;
    scene.target = target;
    Mat4 view;
    Mat4LookAlong(view, eye, target - eye, 0);
    Mat4Multiply(scene.viewMatrix, view, scene.baseMatrix);
}

Vec4 ProjectPointToScreen(const Vec4& point, const Mat4& matrix) {
    const auto column = [&](int i) {
        return point.x * matrix[i] + point.y * matrix[i + 4] + point.z * matrix[i + 8] +
               point.w * matrix[i + 12];
    };
    const float w = column(3);
    return w != 0 ? Vec4{column(0) / w, column(1) / w, column(2) / w, 1} : Vec4{0, 0, 0, 1};
}

void ResetGeometryThresholds(SceneLighting& scene) {
    scene.precisionMode = 0;
    UseGeometryThresholds(scene);
}

void UseGeometryThresholds(const SceneLighting& scene) {
    const bool isFine = scene.precisionMode == 1;
    TINY_EPSILON = isFine ? 1e-6f : 1e-5f;
    SMALL_EPSILON = isFine ? 1e-5f : 0.001f;
    COARSE_EPSILON = isFine ? 0.001f : 0.01f;
}
