#include "engine/formats/collada/collada_files.h"
#include "engine/formats/model/tests/model_fixtures.h"

namespace {

std::string Document(const std::string& nodes) {
    return R"(<COLLADA><asset><unit meter="0.5"/><up_axis>Z_UP</up_axis></asset>
<library_images><image id="image"><init_from>file:///C:/art/my%20wood.png</init_from></image></library_images>
<library_effects><effect id="effect"><profile_COMMON>
  <newparam sid="surface"><surface><init_from>image</init_from></surface></newparam>
  <newparam sid="sampler"><sampler2D><source>surface</source></sampler2D></newparam>
  <technique><phong><diffuse><texture texture="sampler"/></diffuse></phong></technique>
</profile_COMMON></effect></library_effects>
<library_materials><material id="plain"/><material id="wood"><instance_effect url="#effect"/></material></library_materials>
<library_geometries><geometry id="shape" name="Shape"><mesh>
  <source id="points"><float_array>0 0 0 2 0 0 2 0 2 0 0 2</float_array>
    <technique_common><accessor stride="3"/></technique_common></source>
  <source id="normals"><float_array>0 -1 0 0.6 -0.8 0</float_array>
    <technique_common><accessor stride="3"/></technique_common></source>
  <vertices><input semantic="POSITION" source="#points"/></vertices>
  <polylist material="skin"><input semantic="VERTEX"/>
    <input semantic="NORMAL" source="#normals" offset="1"/><vcount>4</vcount><p>0 0 1 0 2 1 3 0</p></polylist>
</mesh></geometry></library_geometries>
<library_controllers><controller id="bound"><skin source="#shape">
  <source id="names"><Name_array>hip knee</Name_array></source>
  <source id="weights"><float_array>0.3 0.7</float_array></source>
  <joints><input semantic="JOINT" source="#names"/></joints>
  <vertex_weights><input semantic="WEIGHT" source="#weights" offset="1"/>
    <vcount>2 1 1 1</vcount><v>0 0 1 1 0 0 0 0 0 0</v></vertex_weights>
</skin></controller></library_controllers>
<library_visual_scenes><visual_scene>)" +
           nodes + "</visual_scene></library_visual_scenes></COLLADA>";
}

ModelResult Read(const std::string& nodes) {
    return ReadColladaFile(SourceOf(BytesOfText(Document(nodes))));
}

} // namespace

TEST(Collada, InstancesHaveTheirPlacesAndMaterials) {
    const ModelScene scene = Read(R"(
        <node id="one"><instance_geometry url="#shape"><bind_material><technique_common>
          <instance_material symbol="skin" target="#wood"/></technique_common></bind_material></instance_geometry></node>
        <node><translate>10 0 0</translate><rotate>0 0 1 90</rotate><instance_node url="#one"/></node>)")
                                 .scene;
    ASSERT_EQ(scene.nodes.size(), 2u);
    EXPECT_EQ(scene.nodes[1].name, "Shape");
    ExpectNear(Position(scene.nodes[1].object->vertices[2]), {5, -1, 1});
    ExpectNear(scene.nodes[0].object->vertices[1].normal, {0, 0, -1});
    ExpectNear(scene.nodes[0].object->vertices[2].normal, {0.6f, 0, -0.8f});
    EXPECT_EQ(ModelSceneFindTexture(scene, scene.nodes[1].object->faces[0].nt)->path,
              "/C:/art/my wood.png");
}

TEST(Collada, PartsKeepTheirWayOnMaps) {
    const std::string byNodes = Document(R"(<node><translate>900000.4 10000000 0</translate>
        <node><translate>0.5 0.1 0</translate><instance_geometry url="#shape"/></node></node>)");
    std::string byPoints = Document(R"(<node><instance_geometry url="#shape"/></node>)");
    const std::string_view points = "0 0 0 2 0 0 2 0 2 0 0 2";
    byPoints.replace(byPoints.find(points), points.size(),
                     "900000.9 10000000.1 0 900002.9 10000000.1 0 "
                     "900002.9 10000000.1 2 900000.9 10000000.1 2");
    for (const std::string& text : {byNodes, byPoints}) {
        const ModelScene scene = ReadColladaFile(SourceOf(BytesOfText(text))).scene;
        const Object3D& object = *scene.nodes.at(0).object;
        const Vec3 place = {object.x, object.y, object.z};
        EXPECT_LT(Vec3Length(place - Vec3{450000, 0, 5000000}), 2);
        ExpectNear(Position(object.vertices[0]) + (place - Vec3{450000, 0, 5000000}),
                   {0.45f, 0, 0.05f});
    }
}

// The polygon runs against its normals, as programs write it that turn the faces of what they
// mirror. The other instance shows it as it runs.
TEST(Collada, MirroredInstanceTurnsToItsNormals) {
    std::string text = Document(R"(
        <node><scale>1 -1 1</scale><instance_geometry url="#shape"/></node>
        <node><instance_geometry url="#shape"/></node>)");
    const std::string polygon = "<p>0 0 1 0 2 1 3 0</p>";
    text.replace(text.find(polygon), polygon.size(), "<p>3 0 2 1 1 0 0 0</p>");
    const ModelScene scene = ReadColladaFile(SourceOf(BytesOfText(text))).scene;
    ASSERT_EQ(scene.nodes.size(), 2u);
    for (const ModelNode& node : scene.nodes) {
        const auto [a, b, c] = FaceCorners(*node.object, node.object->faces[0]);
        EXPECT_GT(Cross(c - a, b - a).z, 0) << node.name;
    }
}

TEST(Collada, SkinsBecomeOneObjectInTheScenesPose) {
    const std::string nodes = R"(<node><instance_controller url="#bound"/></node>
        <node sid="hip" name="Hip"><node sid="knee" name="Knee"><translate>0 0 -2</translate></node></node>)";
    const ModelScene scene = Read(nodes).scene;
    const ModelNode& tree = scene.nodes.at(0);
    EXPECT_EQ(tree.name, "TREE");
    const ObjectVertex& vertex = tree.object->vertices[0];
    const Bone& heaviest = tree.skeleton->bones.at(vertex.bones[0]);
    EXPECT_EQ(heaviest.name, "Knee");
    EXPECT_EQ(heaviest.parent, tree.skeleton->root);
    ExpectNear(heaviest.pivot, {0, 1, 0});
    ExpectNear(Position(vertex), {0, 0.7f, 0});
    ExpectNear(tree.object->vertices[2].normal, {0.6f, 0, -0.8f});
    ReadEveryShortenedCopy(BytesOfText(Document(nodes)), ReadColladaFile);
}

TEST(Collada, JointsThatNoSkinNamesAreBonesToo) {
    const ModelScene scene = Read(R"(<node><instance_controller url="#bound"/></node>
        <node sid="hip" type="JOINT"><node name="Thigh" type="JOINT"><node sid="knee" type="JOINT">
        <node name="Toe" type="JOINT"/></node></node></node><node name="Other" type="JOINT"/>)")
                                 .scene;
    const Skeleton& skeleton = *scene.nodes.at(0).skeleton;
    ASSERT_EQ(CountBones(skeleton), 4);
    EXPECT_EQ(skeleton.bones[skeleton.bones[1].parent].name, "Thigh");
}

TEST(Collada, PictureMayBeNamedLikeItsMaterial) {
    std::string text = Document("");
    text.insert(text.find("id=\"plain\""), "name=\"image\" ");
    const ModelScene scene = ReadColladaFile(SourceOf(BytesOfText(text))).scene;
    ASSERT_EQ(scene.textures.size(), 2u);
    EXPECT_EQ(scene.textures[0].path, "/C:/art/my wood.png");
}

TEST(Collada, NodeThatContainsItselfIsRefused) {
    EXPECT_TRUE(Read(R"(<node id="a"><instance_node url="#a"/></node>)").Refused());
}
