#include "engine/scene/name_tags.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/scene/tests/scene_fixture.h"

namespace {

AddedObjectState& Parse(SceneRecord& scene, int object, std::string text) {
    scene.addedObjects[object]->objectText = std::move(text);
    ParseObjectNameTags(scene, object);
    return scene.addedStates[object];
}

} // namespace

TEST(NameTags, Drawing) {
    SceneRecord scene;
    AddNumberedObjects(scene, 0, 1);
    struct Case {
        std::string text;
        int drawOrder;
        bool drawFlat, lodOff;
        float lodFactor;
    };
    for (const Case& c : {
             Case{"", 0, false, false, 1},
             Case{"DRAWLAST DRAWFIRST", -1, false, false, 1},
             Case{"DRAWFIRST DRAWFLATAFTER", 1, true, false, 1},
             Case{"\n\nLOD: 2.5\nDRAW BEFORE", -1, false, false, 2.5f},
             Case{"LOD 3", 0, false, false, 3},
             // The number of another line is none of theirs.
             Case{"NOLODDRAW\nLOD\nINIT: 7", 0, false, true, 1},
             Case{"LOD: 4\nNOLODDRAW", 0, false, true, 4},
             Case{std::string(300, 'x') + "\nDRAWLAST", 1, false, false, 1},
         }) {
        const AddedObjectState& state = Parse(scene, 0, c.text);
        EXPECT_EQ(state.drawOrder, c.drawOrder) << c.text;
        EXPECT_EQ(state.drawFlat, c.drawFlat) << c.text;
        EXPECT_EQ(state.lodOff, c.lodOff) << c.text;
        EXPECT_EQ(state.lodFactor, c.lodFactor) << c.text;
    }
    EXPECT_TRUE(AddedTextHasLine(scene, 0, "DRAWL"));
    EXPECT_FALSE(AddedTextHasLine(scene, 0, "x\nDRAW"));
    for (const auto& [text, kept] :
         {std::pair{"\n\n", ""}, {"a\nb", "a\nb"}, {"a\n\nb", "a\nb\n"}, {"\na", "a\n"}}) {
        Parse(scene, 0, text);
        EXPECT_EQ(scene.addedObjects[0]->objectText, kept);
    }
}

TEST(NameTags, Instances) {
    struct Case {
        std::string text;
        int source;
    };
    for (const Case& c : {
             Case{"IMPOSTOR 2", 2}, Case{"// IMPOSTOR 2", -1}, Case{"IMPOSTOR: 2", 2},
             Case{"IMPOSTORNAME \"added3\"", 3}, Case{"IMPOSTORNAME: \"added3\"", 3},
             Case{"IMPOSTORNAME \"nobody\"", -1}, Case{"IMPOSTOR 2\nNOIMPOSTORBASED", 2},
             Case{"IMPOSTOR 2 NOIMPOSTORBASED", 2}, Case{"IMPOSTOR 2\nNOIMPOSTORBASED: 3", 2},
             Case{"IMPOSTOR 99", -1}, Case{"IMPOSTOR -5", -1}, Case{"IMPOSTOR", -1},
             Case{"IMPOSTOR 0", -1}, // itself
             Case{"IMPOSTOR 1", -1}, // an instance
         }) {
        SceneRecord scene;
        AddNumberedObjects(scene, 0, 4);
        Parse(scene, 1, "IMPOSTOR 2");
        Parse(scene, 0, c.text);
        EXPECT_EQ(scene.addedObjects[0]->impostorIndex, c.source) << c.text;
        // The source of others can't be an instance.
        Parse(scene, 2, "IMPOSTOR 3");
        EXPECT_EQ(scene.addedObjects[2]->impostorIndex, -1);
    }
}

TEST(NameTags, SwappedInstance) {
    SceneRecord scene;
    AddNumberedObjects(scene, 0, 2);
    Parse(scene, 1, "IMPOSTOR 0");
    scene.addedObjects[0]->objectText = "IMPOSTOR 1";
    scene.addedObjects[1]->objectText = "";
    ParseAllNameTags(scene);
    EXPECT_EQ(scene.addedObjects[0]->impostorIndex, 1);
    EXPECT_EQ(scene.addedObjects[1]->impostorIndex, -1);
}

TEST(NameTags, Lights) {
    SceneRecord scene;
    auto object = std::make_unique<Object3D>();
    object->vertices.resize(2);
    SetPosition(object->vertices[0], {0, -1, 0});
    SetPosition(object->vertices[1], {4, 2, 0});
    AddAddedObject(scene, std::move(object));

    const AddedObjectState& state =
        Parse(scene, 0,
              "INIT: SPOTMAP 1 0.5 0.2 BOTTOM RANGE 30 PENUMBRA2\n"
              "INIT: nothing\n"
              "INIT: LIGHT TOP NO SHADOW COORD (1 2 3) 1 0.25 0 RANGE -5 ATT 0.8\n"
              "INIT: LIGHT 1 1 1");
    const AttachedLight& spot = state.attachedLights[0];
    EXPECT_EQ(spot.kind, -666);
    EXPECT_EQ(spot.anchor, 3);
    EXPECT_FLOAT_EQ(spot.position.y, 2.4f);
    EXPECT_EQ(spot.color, (Vec4{1, 0.5f, 0.2f, 1}));
    EXPECT_EQ(spot.range, 30);
    EXPECT_EQ(spot.penumbra, 0.35f);
    EXPECT_EQ(spot.attenuation, 0.5f);
    EXPECT_EQ(spot.spotMapTexture, 1023);

    const AttachedLight& light = state.attachedLights[1];
    EXPECT_EQ(light.kind, 0);
    EXPECT_FALSE(light.castsShadows);
    EXPECT_TRUE(scene.addedObjects[0]->shadowed); // its owner still does
    EXPECT_EQ(light.position.x, 1);
    EXPECT_FLOAT_EQ(light.position.y, 0.6f);
    EXPECT_EQ(light.color, (Vec4{1, 0.25f, 0, 1}));
    EXPECT_EQ(light.range, 5);
    EXPECT_EQ(light.attenuation, 0.8f);

    EXPECT_LT(Parse(scene, 0, "DRAWLAST").attachedLights[0].attenuation, 0);
}

// Tags are read again after edits and with each load.
TEST(NameTags, SourcesKeepTheirInstancesWhenNumbersChange) {
    SceneRecord scene;
    AddNumberedObjects(scene, 0, 12);
    const auto text = [&](int object) -> auto& {
        return scene.addedObjects[object]->objectText;
    };
    text(0) = "LOD 11\nIMPOSTOR 11\nDRAWLAST";
    text(1) = "IMPOSTOR: 5";
    text(2) = "IMPOSTORNAME \"added11\"";
    text(3) = "IMPOSTOR :  11 NOIMPOSTORBASED";
    text(4) = "INIT : [11] DPIVOTZ (THIS)\r\nSLINK ( 11)";
    text(6) = "[5] DLINK (THIS)\nSLINK (THIS)";

    DeleteAddedObject(scene, 5);
    ParseAllNameTags(scene);
    EXPECT_EQ(text(0), "LOD 11\nIMPOSTOR 5\nDRAWLAST");
    EXPECT_EQ(text(4), "INIT : [5] DPIVOTZ (THIS)\r\nSLINK ( 11)") << "vertex 11";
    EXPECT_THAT(text(6), testing::StartsWith("SLINK (THIS)"));
    for (const int object : {0, 1, 2, 3}) {
        EXPECT_EQ(scene.addedObjects[object]->impostorIndex, object == 1 ? -1 : 5) << object;
    }

    ShiftObjectNumbers(scene, 0, 100);
    EXPECT_EQ(text(1), "IMPOSTOR: -1");
    EXPECT_EQ(text(2), "IMPOSTORNAME \"added11\"");
    EXPECT_EQ(text(3), "IMPOSTOR :  105 NOIMPOSTORBASED");
}

// Whoever edits one line must not lose the others.
TEST(NameTags, WritingALightKeepsTheOtherLines) {
    Object3D mesh;
    std::string text =
        "DRAWLAST\nINIT: SPOTLIGHT COORD(1 2 3) 1 0.9 0.8 RANGE 30 NO SHADOW\nNOCOLLIDE";
    std::vector<AttachedLight> lights = ReadLightTags(mesh, text);
    ASSERT_EQ(lights.size(), 1U);
    lights[0].kind = 0;
    lights[0].range = 8;
    WriteLightTag(text, 0, lights[0]);
    EXPECT_EQ(text,
              "DRAWLAST\nINIT : LIGHT COORD(1 2 3) 1.00 0.90 0.80 RANGE 8.00 ATT 0.500 MEDIUMD "
              "PENUMBRA0 NO SHADOW\nNOCOLLIDE");

    AttachedLight map = lights[0];
    map.kind = 666;
    map.anchor = 1;
    map.notSelf = false;
    map.spotMapTexture = 5;
    WriteLightTag(text, 1, map);
    lights = ReadLightTags(mesh, text);
    ASSERT_EQ(lights.size(), 2U);
    EXPECT_EQ(lights[0].range, 8);
    EXPECT_EQ(lights[1].kind, 666);
    EXPECT_EQ(lights[1].anchor, 1);
    EXPECT_FALSE(lights[1].notSelf);
    EXPECT_EQ(lights[1].spotMapTexture, 5);
    EXPECT_THAT(text, testing::EndsWith("\nNOCOLLIDE"));

    std::string none;
    WriteLightTag(none, 0, lights[0]);
    EXPECT_EQ(ReadLightTags(mesh, none).size(), 1U);
}
