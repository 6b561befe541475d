#include "engine/edit/lighting/lamps.h"

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/lighting/scene_colours.h"
#include "engine/mesh/face_tags.h"
#include "engine/scene/name_tags.h"

namespace {

using LampsTest = EditTest;

TEST_F(LampsTest, CarriedLampsTakeThePlaceOfOthersAndLeaveTheRest) {
    MakeCurrent(scene, Sample::crate);
    Object3D& crate = Mesh(Sample::crate);
    crate.objectText = "LOD: 2\nINIT : SPOTLIGHT TOP 1.00 1.00 1.00 RANGE 5.00\nDRAWLAST";
    ASSERT_EQ(SetSceneColour(edit, SceneColour::NewLights, {1, 0.5f, 0.25f}).kind,
              OutcomeKind::Done);
    ASSERT_EQ(SetCarriedLamp(edit, {.kind = "LIGHT", .place = "CENTER"}).kind, OutcomeKind::Done);
    EXPECT_EQ(crate.objectText,
              "LOD: 2\nDRAWLAST\nINIT : LIGHT CENTER 1.00 0.50 0.25 RANGE 16.0 MEDIUMD PENUMBRA2");
    ASSERT_EQ(SetCarriedLamp(edit, {"SPOTMAP", "", true, 7}).kind, OutcomeKind::Done);
    const std::vector<AttachedLight> lights = ReadLightTags(crate, crate.objectText);
    ASSERT_EQ(lights.size(), 1U);
    EXPECT_EQ(lights[0].spotMapTexture, 7);
    EXPECT_EQ(lights[0].detail, 2);
    EXPECT_EQ(lights[0].range, 16);

    MakeCurrent(scene, Sample::ball);
    EXPECT_EQ(SetCarriedLamp(edit, {}).kind, OutcomeKind::Refused);
}

TEST_F(LampsTest, HighlightsStandWhereShadeBegins) {
    MakeCurrent(scene, Sample::follower); // a cube
    ResetFaceMarks(Mesh(Sample::follower));
    scene.lightDirection = {0, 1, 0};
    ASSERT_EQ(GenerateHighlight(edit, HighlightLight::Daylight, 2).kind, OutcomeKind::Refused)
        << "the sides are neither lit nor dark";
    scene.lightDirection = {0.3f, 0.9f, 0.2f};
    ASSERT_EQ(GenerateHighlight(edit, HighlightLight::Daylight, 2).kind, OutcomeKind::Done);
    const Object3D& highlight = Mesh(*CurrentObject(scene));
    EXPECT_EQ(highlight.name, "HIGHLIGHT");
    EXPECT_EQ(FaceCount(highlight), 12) << "two on each of the six edges around the cube";

    Mesh(Sample::instance).objectText =
        "IMPOSTOR " + std::to_string(Sample::follower.index); // in place of the crate
    ParseAllNameTags(scene);
    MakeCurrent(scene, Sample::instance);
    ASSERT_EQ(GenerateHighlight(edit, HighlightLight::Daylight, 2).kind, OutcomeKind::Done);
    EXPECT_EQ(FaceCount(Mesh(*CurrentObject(scene))), 12);
}

TEST_F(LampsTest, TheEyeLooksAlongTheSun) {
    ASSERT_EQ(SetDaylightVector(edit, {0, -0.5f, 0.866f}).kind, OutcomeKind::Done);
    ASSERT_EQ(LookAlongDaylight(edit).kind, OutcomeKind::Done);
    EXPECT_NEAR(scene.orbitAngles.pitch, 341, 1);
    EXPECT_EQ(scene.orbitAngles.yaw, 0);
    ASSERT_EQ(SetDaylightVector(edit, {0, 0, -1}).kind, OutcomeKind::Done);
    ASSERT_EQ(LookAlongDaylight(edit).kind, OutcomeKind::Done);
    EXPECT_EQ(std::abs(scene.orbitAngles.yaw), 2048);
}

} // namespace
