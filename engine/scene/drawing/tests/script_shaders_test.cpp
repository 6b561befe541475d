#include "engine/scene/drawing/script_shaders.h"

#include "engine/render/effect_parameters.h"
#include "engine/scene/drawing/tests/drawing_test.h"

using ScriptShaders = DrawingTest;

namespace {

std::string SourceWith(std::string_view constant) {
    return "[VERTEXFORMAT] XYZ [DEFINES] MATRIX VIEWPROJ; PSVECTOR " + std::string(constant) +
           "; [TECHNIQUE] Model3 [PASS0] [POSITION] oPos = iPos *4 VIEWPROJ; [SHADER] Out = " +
           std::string(constant) + "; [RENDER_STATE] [END]";
}

} // namespace

// Only effects that objects are lit with count.
TEST_F(ScriptShaders, OldNamesAreFound) {
    scene.scriptShaders[2].buffer = MakeEffect(SourceWith("Ambient"));
    scene.scriptShaders[5].buffer = MakeEffect(SourceWith("COLOR"));
    const int object = AddAddedCube({}, 1);
    scene.addedStates[object].shaderContexts = std::make_unique<ShaderContexts>();
    ShaderContexts& contexts = *scene.addedStates[object].shaderContexts;
    contexts.ambient = scene.scriptShaders[2].buffer;
    contexts.zBuffer = scene.scriptShaders[5].buffer;
    EXPECT_EQ(FindScriptShaderWithOldConstantNames(scene), nullptr);
    contexts.lightShadowSpot = scene.scriptShaders[5].buffer;
    EXPECT_EQ(FindScriptShaderWithOldConstantNames(scene), &scene.scriptShaders[5]);
}

// Scripts draw pictures with the others, too, and set their constants once.
TEST_F(ScriptShaders, OnlyThoseOfObjectsGetLights) {
    for (const int slot : {1, 2}) {
        scene.scriptShaders[slot].buffer = MakeEffect(SourceWith("Color"));
        SetEffectVector4(scene.scriptShaders[slot].buffer.get(), "Color", {0, 1, 0, 1});
    }
    const int object = AddAddedCube({}, 1);
    scene.addedStates[object].shaderContexts = std::make_unique<ShaderContexts>();
    scene.addedStates[object].shaderContexts->light = scene.scriptShaders[1].buffer;
    ScenePass pass(state, scene);
    const PassLight lamp = {.color = {1, 0, 0}};
    pass.light = &lamp;
    UpdateScriptShaders(pass);

    const auto square = MakeRectangle(device, bufferPosition, -1, -1, 1, 1, 0.5f);
    for (const auto& [slot, red] : {std::pair{1, 255}, {2, 0}}) {
        VertexBuffer* shader = scene.scriptShaders[slot].buffer.get();
        SetEffectMatrix(shader, "VIEWPROJ", Mat4());
        SetRenderState(device, renderCull, cullNone);
        ClearTargetBlack(device);
        Draw(device, *square, shader);
        EXPECT_EQ(At(32, 32)[0], red) << slot;
        EXPECT_EQ(At(32, 32)[1], 255 - red) << slot;
    }
}
