#include "engine/scene/drawing/script_shaders.h"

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
