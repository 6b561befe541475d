#include <gmock/gmock.h>

#include <cmath>

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/runtime/formulas/equation_surface.h"
#include "engine/runtime/formulas/texture_script.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/script/call.h"
#include "engine/shapes/primitives.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr const char* plainBump = "int Bump() { return 255; }\n";

float Value(const std::string& formula, const FormulaSubjects& subjects = {}) {
    ScriptState state;
    const AuxiliaryProgram compiled = CompileAuxiliaryProgram(
        FormulaLanguage(), state,
        "float f;\nvoid OPEN(){}\nvoid CLOSE(){}\nvoid LOOP(){ f=" + formula + ";}");
    EXPECT_THAT(compiled.errors, testing::IsEmpty()) << formula;
    if (compiled.program == nullptr) {
        return 0;
    }
    ScriptContext context(state, nullptr);
    const UseFormulaSubjects use(subjects);
    RunScriptFunction(context, *compiled.program->LOOP);
    return FindGlobalVariable(*compiled.program, "f")->Floats()[0];
}

} // namespace

TEST(Formulas, Functions) {
    struct Case {
        const char* formula;
        float value;
    };
    for (const Case& c : {Case{"sup(2,1)", 1},
                          Case{"inf(2,1)", 0},
                          Case{"interval(2,1,3)", 1},
                          Case{"mod(7.5,2)", 1.5f},
                          Case{"mod(7.5,2.5)", 0.5f},
                          Case{"mod(1,0)", 0},
                          Case{"fact(5)", 24},
                          Case{"fact(0)", 1},
                          Case{"floor(0-1.5)", -1},
                          Case{"fract(0)", 1},
                          Case{"fract(2.25)", 0.25f},
                          Case{"square(1.25)", 1},
                          Case{"square(1.75)", 0},
                          Case{"triangular(0.25)", 0.5f},
                          Case{"clamp(5,0,2)", 2},
                          Case{"sat(5,3)", 3},
                          Case{"pow(2,3)", 8},
                          Case{"dirac(1.2,1,0.5)", 1},
                          Case{"rgb(1,2,3)", 66051},
                          Case{"rand(0)", 0},
                          Case{"textureR(0,0)", 0},
                          Case{"bumpnt(500,0,0)", 0},
                          Case{"texture3DR(1023,0,0,0)", 0},
                          Case{"World(0,0,0,0)", 0},
                          Case{"PI", 3.1415927f}}) {
        EXPECT_NEAR(Value(c.formula), c.value, 1e-5) << c.formula;
    }
}

TEST(Formulas, InsideObjects) {
    SceneRecord scene;
    const auto makeBox = [](float x, int status) {
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, 2, 2, 2);
        box->x = x;
        box->status = status;
        TransformObjectVertices(*box);
        return box;
    };
    AddWorldObject(scene, makeBox(0, 1));
    AddWorldObject(scene, makeBox(20, roomStatus));
    AddAddedObject(scene, makeBox(10, 1));
    const FormulaSubjects subjects = {.objects = &scene};
    EXPECT_EQ(Value("World(0.1,0.2,0.3,0)", subjects), 1);
    EXPECT_EQ(Value("World(0.1,0.2,0.3,1)", subjects), 0);
    EXPECT_EQ(Value("World(0.1,0.2,0.3,0-2)", subjects), 0);
    EXPECT_EQ(Value("World(20.1,0.2,0.3,1)", subjects), 1);
    EXPECT_EQ(Value("World(10.1,0.2,0.3,0-1)", subjects), 0);
    EXPECT_EQ(Value("World(1.1,0.2,0.3,0-1)", subjects), 0);
    EXPECT_EQ(Value("Added(10.1,0.2,0.3,0-1)", subjects), 1);
    EXPECT_EQ(Value("Scene(10.1,0.2,0.3)", subjects), 1);
    EXPECT_EQ(Value("Scene(5,0.2,0.3)", subjects), 0);
}

// Users don't know the program that is made around their texts.
TEST(Formulas, ErrorsNameThePlacesThatUsersSee) {
    const auto firstError = [](const std::string& equation, const std::string& declarations) {
        const std::vector<std::string> errors = FindFormulaErrors({equation, declarations});
        return errors.empty() ? "" : errors[0];
    };
    EXPECT_EQ(firstError("x+y", "float a;\nfloat b;\n"), "");
    EXPECT_THAT(firstError("x+posz", "float a;\nfloat b;\n"), testing::StartsWith("\"posz\" -> ["));
    EXPECT_THAT(firstError("foo((", ""), testing::StartsWith("\""));
    EXPECT_THAT(firstError("x", "float a;\nfloat f1()\n{\nreturn posz;\n}"),
                testing::StartsWith("In line 4, In function f1, \"posz\""));
    EXPECT_THAT(TextureScript("int Color() { return 0; }\nint Bump() { return posz; }").Errors()[0],
                testing::StartsWith("In line 2, In function Bump, \"posz\""));
}

TEST(TextureScripts, PointsOfSurfaces) {
    TextureScript script(
        "int Color() { setAlpha(128); return rgb(255 * x, textureG(u, v), 7); }\n"
        "int Bump() { return 10 * z; }\n");
    ASSERT_THAT(script.Errors(), testing::IsEmpty());
    const ImageBuffer texture = {{1, 99, 3, 4}, 1, 1};
    TexturePoint point;
    ASSERT_TRUE(script.Evaluate({.texture = &texture}, {1, 2, 3}, {0.5f, 0.5f}, point));
    EXPECT_EQ((std::array{point.red, point.green, point.blue, point.alpha, point.height}),
              (std::array<uint8_t, 5>{255, 99, 7, 128, 30}));
    EXPECT_FALSE(TextureScript("int Color() { return 0; }").Errors().empty());
    EXPECT_FALSE(TextureScript("nonsense").Errors().empty());

    TextureScript endless(std::string("int Color() { while (1) { u = 1; } return 0; }\n") +
                          plainBump);
    EXPECT_FALSE(endless.Evaluate({}, {}, {}, point));
}

TEST(TextureScripts, OneForEachThread) {
    const std::string text = std::string(
                                 "int Color() { int a; a = 0; for (i=0;i<9;i++) { a = a + x; "
                                 "} return a; }\nint i;\n") +
                             plainBump;
    std::vector<int> wrong(16);
    ParallelFor(16, 1, [&](int begin, int) {
        TextureScript script(text);
        for (int i = 0; i < 200; i++) {
            TexturePoint point;
            const auto x = static_cast<float>(begin + i % 12);
            wrong[begin] +=
                script.Evaluate({}, {x, 0, 0}, {}, point) && point.blue == 9 * (begin + i % 12) ? 0
                                                                                                : 1;
        }
    });
    EXPECT_THAT(wrong, testing::Each(0));
}
