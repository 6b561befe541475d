#include "engine/formats/fbx/fbx_import.h"

#include <gmock/gmock.h>

#include "engine/formats/fbx/fbx_curves.h"
#include "engine/formats/model/tests/model_fixtures.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// A unit of these files is a metre.
std::string File(const std::string& objects, const std::string& connections,
                 const std::string& takes = "") {
    return "; FBX: {\nFBXHeaderExtension: { FBXVersion: 7400 }\n"
           "GlobalSettings: { Properties70: { P: \"UnitScaleFactor\", \"double\", \"\", \"\",100 } "
           "}\n"
           "Objects: {\n" +
           objects + "}\n" + takes + "Connections: {\n" + connections + "}";
}

ModelResult Import(const std::string& file) {
    const std::vector<uint8_t> bytes(file.begin(), file.end());
    return ImportFbx({bytes, "model.fbx", {}});
}

std::string Model(int id, const std::string& name, const std::string& type,
                  const std::string& rows = "") {
    return "Model: " + std::to_string(id) + ", \"Model::" + name + "\", \"" + type +
           "\" { Properties70: {" + rows + "} }\n";
}

std::string Row(const std::string& name, const std::string& values) {
    return " P: \"" + name + "\", \"\", \"\", \"\"," + values + "\n";
}

std::string Link(int child, int parent, const std::string& property = "") {
    return "C: \"OO\"," + std::to_string(child) + "," + std::to_string(parent) +
           (property.empty() ? "" : ",\"" + property + "\"") + "\n";
}

// Two squares side by side, with the id 1.
std::string Squares(const std::string& layers = "",
                    const std::string& corners = "0,1,4,-4,1,2,5,-5") {
    return "Geometry: 1, \"Geometry::\", \"Mesh\" {\n"
           "Vertices: *18 { a: 0,0,0, 1,0,0, 2,0,0,\n0,1,0, 1,1,0, 2,1,0 }\n"
           "PolygonVertexIndex: *8 { a: " +
           corners + " }\n" + layers + "}\n";
}

std::string Cluster(int id, const std::string& points, const std::string& weights) {
    return "Deformer: " + std::to_string(id) + ", \"\", \"Cluster\" { Indexes: " + points +
           "\nWeights: " + weights + " }\n";
}

TEST(FbxImport, PlaceOfAPoint) {
    struct Case {
        const char* name;
        std::string parent, own;
        Vec3 expected; // of the point (1, 0, 0), in the file's axes
        std::string grandparent = {};
    };
    const std::string quarterTurn = Row("Lcl Rotation", "0,0,90");
    const std::string wide = Row("Lcl Scaling", "3,1,1");
    const Case cases[] = {
        {"parent", Row("Lcl Translation", "1,2,3") + quarterTurn, "", {1, 3, 3}},
        {"pivot", "", quarterTurn + Row("RotationPivot", "2,0,0"), {2, -1, 0}},
        {"pre-rotation", "", quarterTurn + Row("PreRotation", "90,0,0"), {0, 0, 1}},
        {"post-rotation", "", Row("PostRotation", "0,0,90"), {0, -1, 0}},
        {"rotation space for limits",
         "",
         Row("Lcl Rotation", "0,0,90") + Row("PreRotation", "90,0,0") +
             Row("RotationSpaceForLimitOnly", "1"),
         {0, 1, 0}},
        {"order", "", Row("Lcl Rotation", "90,0,90") + Row("RotationOrder", "5"), {0, 0, 1}},
        {"geometric",
         Row("GeometricScaling", "5,5,5"),
         Row("GeometricScaling", "2,1,1"),
         {2, 0, 0}},
        {"whole scaling", wide, quarterTurn, {0, 1, 0}},
        {"scaling along own axes", wide, quarterTurn + Row("InheritType", "0"), {0, 3, 0}},
        {"no scaling", wide, Row("Lcl Translation", "1,0,0") + Row("InheritType", "2"), {4, 0, 0}},
        {"no scaling of the parent alone",
         "",
         quarterTurn + Row("InheritType", "2"),
         {0, 1, 0},
         wide},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const ModelResult result =
            Import(File(Squares() + Model(2, "child", "Mesh", c.own) +
                            Model(3, "", "Null", c.parent) + Model(4, "", "Null", c.grandparent),
                        Link(1, 2) + Link(2, 3) + Link(3, 4) + Link(4, 0)));
        ExpectNear(PlacedVertices(result.scene.nodes.at(0))[1],
                   {c.expected.x, -c.expected.y, -c.expected.z});
    }
}

// Floats are half a unit apart there, and the file counts in centimetres.
TEST(FbxImport, NeighboursOnMapsKeepTheirDistance) {
    std::string objects = Squares() + Model(4, "group", "Null") +
                          Model(2, "a", "Mesh", Row("Lcl Translation", "45781230,0,542834070")) +
                          Model(3, "b", "Mesh", Row("Lcl Translation", "45781270,0,542834090"));
    for (const int parent : {0, 4}) {
        std::string file =
            File(objects, Link(1, 2) + Link(1, 3) + Link(2, parent) + Link(3, parent) + Link(4, 0));
        const ModelResult result = Import(file.replace(file.find(",100 }"), 5, ",1 "));
        ASSERT_EQ(result.scene.nodes.size(), 2u);
        const Object3D &a = *result.scene.nodes[0].object, &b = *result.scene.nodes[1].object;
        const Vec3 between = {b.x - a.x, b.y - a.y, b.z - a.z};
        ExpectNear(between + Position(b.vertices[0]) - Position(a.vertices[0]), {0.4f, 0, -0.2f});
        EXPECT_NEAR(a.z + double{a.vertices[0].z}, -5428340.7, 1e-3);
    }
}

TEST(FbxImport, PointsWithMapCoordinatesStayExact) {
    std::string file = File(Squares() + Model(2, "a", "Mesh"), Link(1, 2));
    const std::string_view points = "0,0,0, 1,0,0, 2,0,0,\n0,1,0, 1,1,0, 2,1,0";
    file.replace(file.find(points), points.size(),
                 "5428340.7,0,0, 5428340.8,0,0, 5428341,0,0,\n"
                 "5428340.7,1,0, 5428340.8,1,0, 5428341,1,0");
    const ModelResult result = Import(file);
    const Object3D& object = *result.scene.nodes.at(0).object;
    EXPECT_NEAR(object.x + double{object.vertices[0].x}, 5428340.7, 1e-3);
    EXPECT_NEAR(object.vertices[1].x - object.vertices[0].x, 0.1f, 1e-3f);
}

TEST(FbxImport, InstancesHaveOwnNamesAndMirroredOnesKeepTheirOutside) {
    const ModelResult result =
        Import(File(Squares() + Model(2, "a", "Mesh") + Model(3, "a0", "Mesh") +
                        Model(4, "a", "Mesh", Row("Lcl Scaling", "-1,1,1")),
                    Link(1, 2) + Link(1, 3) + Link(1, 4)));
    ASSERT_EQ(result.scene.nodes.size(), 3u);
    EXPECT_EQ(result.scene.nodes[2].name, "a1");
    for (const ModelNode& node : result.scene.nodes) {
        ExpectNear(node.object->faces[0].normal, {0, 0, -1});
    }
    EXPECT_EQ(Import(File(Squares(), "")).scene.nodes.at(0).name, "Object 0");
}

// Two polygons with a hard edge between them.
TEST(FbxImport, NormalsTurnWithModelsAndBones) {
    const std::string squares = Squares(
        "LayerElementNormal: 0 { MappingInformationType: \"ByPolygonVertex\"\n"
        "ReferenceInformationType: \"IndexToDirect\"\n"
        "Normals: .6,0,.8,0,0,1 NormalsIndex: 0,0,0,0,1,1,1,1 }\n");
    const std::string turn = Row("Lcl Rotation", "0,0,90");
    const ModelResult byModel = Import(File(squares + Model(2, "a", "Mesh", turn), Link(1, 2)));
    const ModelResult byBone =
        Import(File(squares + Model(2, "a", "Mesh") + Model(4, "bone", "LimbNode", turn) +
                        "Deformer: 5, \"\", \"Skin\"\n" + Cluster(6, "0,1,2,3,4,5", "1,1,1,1,1,1"),
                    Link(1, 2) + Link(5, 1) + Link(6, 5) + Link(4, 6)));
    for (const ModelResult* result : {&byModel, &byBone}) {
        const std::vector<ObjectVertex>& vertices = result->scene.nodes.at(0).object->vertices;
        ASSERT_EQ(vertices.size(), 8u);
        ExpectNear(vertices[0].normal, {0, -0.6f, -0.8f});
        ExpectNear(vertices[2].normal, {0, 0, -1});
    }
}

TEST(FbxImport, MaterialsGoByPolygonAndPicturesComeOnce) {
    const std::string layers =
        "LayerElementMaterial: 0 { MappingInformationType: \"ByPolygon\" Materials: 2,0 }\n"
        "LayerElementUV: 0 { MappingInformationType: \"ByVertice\" UV: 0,0,.5,0,1,0,0,1,.5,1,1,1 }";
    const ModelResult result = Import(File(
        Squares(layers) + Model(2, "a", "Mesh") +
            "Material: 10 Material: 11 Material: 12\n"
            "Texture: 20 { FileName: \"C:\\a{b}.png\" Properties70: {" +
            Row("Scaling", "4,1,1") +
            "} }\n"
            "Texture: 21 { FileName: \"unused.png\" } Texture: 22 { FileName: \"../leaf.png\" }\n"
            "Video: 30 { Filename: \"../leaf.png\" Content: , \"AQID\",\n\"BA==\" }\n",
        Link(1, 2) + Link(10, 2) + Link(11, 2) + Link(12, 2) + Link(20, 10, "DiffuseColor") +
            Link(21, 10, "TransparencyFactor") + Link(21, 11, "DiffuseColor") +
            Link(22, 12, "TransparencyFactor")));
    const ModelScene& scene = result.scene;
    ASSERT_EQ(scene.textures.size(), 2u);
    EXPECT_EQ(scene.textures[0].path, "C:\\a{b}.png");
    EXPECT_THAT(scene.textures[1].embedded, ElementsAre(1, 2, 3, 4));
    const Object3D& object = *scene.nodes[0].object;
    for (int i = 0; i < 4; i++) {
        EXPECT_EQ(object.faces[i].nt, i < 2 ? 1 : 0);
    }
    EXPECT_EQ(object.vertices[2].u, 4);
    EXPECT_EQ(object.vertices[2].v, 1);
}

TEST(FbxImport, HolesAndLowerLevelsOfDetailAreNotShown) {
    const std::string layers =
        "LayerElementHole: 0 { Hole: 1,0 }\n"
        "LayerElementMaterial: 0 { Materials: 0,1 }\n";
    // The model itself says that it is a group of levels, or what is joined to it does.
    for (const std::string type : {"LodGroup", "Null"}) {
        const ModelResult result = Import(
            File(Squares(layers) + Model(2, "fine", "Mesh") + Model(3, "", type) +
                     Model(4, "", "Null") + Model(5, "coarse", "Mesh") + Model(6, "", "Null") +
                     "NodeAttribute: 7, \"NodeAttribute::\", \"LodGroup\" { }\n"
                     "Material: 10 Material: 11 Texture: 20 { FileName: \"a.png\" }\n",
                 Link(1, 2) + Link(1, 5) + Link(5, 4) + Link(6, 3) + Link(2, 3) + Link(4, 3) +
                     (type == "Null" ? Link(7, 3) : "") + Link(10, 2) + Link(11, 2) +
                     Link(20, 11, "3dsMax|main|baseColorMap")));
        ASSERT_EQ(result.scene.nodes.size(), 2u);
        EXPECT_FALSE(result.scene.nodes[0].isAlternative);
        EXPECT_TRUE(result.scene.nodes[1].isAlternative);
        EXPECT_THAT(result.remarks, ElementsAre(HasSubstr("levels of detail")));
        const Object3D& object = *result.scene.nodes[0].object;
        ASSERT_EQ(object.faces.size(), 2u);
        EXPECT_EQ(PlacedVertices(result.scene.nodes[0])[object.faces[0].n0].x, 1);
        EXPECT_EQ(result.scene.textures.at(0).id, object.faces[0].nt);
    }
}

// Some programs write the highest byte of each number first.
TEST(FbxImport, BothByteOrders) {
    for (const bool bigEndian : {false, true}) {
        std::string file = std::string(fbxBinaryMagic) + "  " + '\0' + '\x1a' + char(bigEndian);
        const auto add = [&](auto number) {
            const auto bytes = std::bit_cast<std::array<char, sizeof(number)>>(number);
            file.append(bytes.begin(), bytes.end());
            if (bigEndian) {
                std::reverse(file.end() - sizeof(number), file.end());
            }
        };
        add(7100);
        const size_t start = file.size();
        constexpr int valuesLength = 5 + 13 + 2 * 8, nodeLength = 13 + 1 + valuesLength;
        for (const int field : {static_cast<int>(start) + nodeLength, 2, valuesLength}) {
            add(field);
        }
        file += "\1aI";
        add(258);
        file += 'd';
        for (const int field : {2, 0, 16}) {
            add(field);
        }
        add(0.5);
        add(-3.0);
        file += std::string(13, '\0');
        const std::optional<FbxNode> document = ReadFbxBinary(BytesOfText(file));
        ASSERT_TRUE(document);
        const FbxNode& node = FbxChild(*document, "a");
        EXPECT_EQ(FbxValueAt(node, 0).integer, 258);
        std::string_view values = node.values;
        TakeFbxValue(values, node.encoding);
        EXPECT_THAT(ReadFbxArray<double>({node.name, values, node.encoding, {}}),
                    testing::Optional(ElementsAre(0.5, -3)));
    }
}

TEST(FbxImport, PictureChoosesItsSetOfMapCoordinates) {
    const auto layer = [](const std::string& name, const std::string& map) {
        return "LayerElementUV: 0 { Name: \"" + name +
               "\" MappingInformationType: \"AllSame\" UV: " + map + " }\n";
    };
    const ModelResult result =
        Import(File(Squares(layer("light", "1,1") + layer("paint", "2,1")) + Model(2, "a", "Mesh") +
                        "Material: 10 Texture: 20 { FileName: \"a.png\" Properties70: {" +
                        Row("UVSet", "\"paint\"") + "} }\n",
                    Link(1, 2) + Link(10, 2) + Link(20, 10, "DiffuseColor")));
    EXPECT_EQ(result.scene.nodes.at(0).object->vertices[0].u, 2);
    EXPECT_THAT(result.remarks, ElementsAre(HasSubstr("further sets of map coordinates")));
}

TEST(FbxImport, SecondInstanceOfASkinKeepsItsPlaceAndLossesAreNamed) {
    const ModelResult result = Import(File(
        Squares("LayerElementColor: 0 { Colors: 1,0,0,1 }") + Model(2, "a", "Mesh") +
            Model(3, "b", "Mesh", Row("Lcl Translation", "7,0,0")) + Model(4, "bone", "LimbNode") +
            "Deformer: 5, \"\", \"Skin\" { SkinningType: \"DualQuaternion\" }\n" +
            Cluster(6, "0,1,2,3,4,5", "1,1,1,1,1,1"),
        Link(1, 2) + Link(1, 3) + Link(5, 1) + Link(6, 5) + Link(4, 6)));
    ASSERT_EQ(result.scene.nodes.size(), 2u);
    ExpectNear(PlacedVertices(result.scene.nodes[1])[0], {7, 0, 0});
    EXPECT_THAT(result.remarks, ElementsAre(HasSubstr("colours"), HasSubstr("dual quaternions"),
                                            HasSubstr("further instances")));
}

TEST(FbxImport, Refusals) {
    const std::string model = Model(2, "a", "Mesh");
    const std::pair<std::string, const char*> cases[] = {
        {"solid cube", "no FBX objects"},
        {"FBXHeaderExtension: { FBXVersion: 5800 }", "version 5800"},
        {File(Squares("", "0,1,-7") + model, Link(1, 2)), "points that it lacks"},
        {File(Squares("", "0,1,two") + model, Link(1, 2)), "damaged"},
        {File(Squares() + Model(2, "", "Mesh", Row("Lcl Scaling", "1e300,1,1")), Link(1, 2)),
         "beyond"},
        {File(Model(2, "lamp", "Light"), ""), "neither meshes"},
    };
    for (const auto& [file, reason] : cases) {
        EXPECT_THAT(Import(file).reason, HasSubstr(reason));
    }
    const std::string good = File(Squares() + model + Model(3, "", "Null"),
                                  Link(1, 2) + Link(2, 3) + Link(3, 2)); // each the other's parent
    EXPECT_EQ(Import(good).reason, "");
    for (size_t size = 0; size < good.size(); size++) {
        ASSERT_TRUE(Import(good.substr(0, size)).Refused()) << size;
    }
}

TEST(FbxImport, KeysOfOldTakes) {
    const std::string text =
        "Key: 0,0,L, 46186158000,10,C,s, 92372316000,20,U,s,0,0,a,.3,.3,\n"
        "138558474000,30,C,n, 184744632000,40,U,a,n";
    const FbxKeyList keys = ReadFbxTakeKey(ReadFbxText(BytesOfText(text))->children[0]);
    const std::pair<double, float> values[] = {{-1, 0},          {0.4, 4},  {1.9, 10}, {2, 20},
                                               {2.25, 21.5625f}, {3.1, 40}, {9, 40}};
    for (const auto& [time, value] : values) {
        EXPECT_FLOAT_EQ(EvaluateFbxKeyList(keys, time, -1), value) << time;
    }
}

// The bone sleeps through the first take, and its keys must not move up into it.
TEST(FbxImport, EachTextTakeHas24Keys) {
    const ModelResult result = Import(File(
        Squares() + Model(2, "sheet", "Mesh") + Model(3, "mixamorig:LeftHandIndex1", "LimbNode") +
            Model(4, "idle end", "LimbNode") + "Deformer: 5, \"\", \"Skin\"\n" +
            Cluster(6, "0,1,2,3,4,5", "1,1,1,1,1,1"),
        Link(1, 2) + Link(4, 3) + Link(5, 1) + Link(6, 5) + Link(3, 6),
        "Takes: { Take: \"a\" { LocalTime: 0,100 } Take: \"b\" { LocalTime: 0,46186158000\n"
        "Model: 3 { Channel: \"Transform\" { Channel: \"T\" { Channel: \"X\" {\n"
        "Key: 0,0,L,46186158000,23,L } } } } } }\n"));
    ASSERT_EQ(result.scene.nodes.size(), 1u);
    const ModelNode& node = result.scene.nodes[0];
    ASSERT_EQ(CountBones(*node.skeleton), 1);
    EXPECT_EQ(node.skeleton->bones[0].name, "ig:LeftHandIndex1");
    EXPECT_EQ(node.skeleton->keys.size(), 48u);
    ExpectNear(PlacedVertices(node, 23)[0], {0, 0, 0});
    ExpectNear(PlacedVertices(node, 24 + 5)[0], {5, 0, 0});
}

// One limb with 299 children, more than a bone can have; the later ones weigh more.
TEST(FbxImport, LightestBonesGoBeyondTheLimit) {
    std::string objects = Squares() + Model(2, "sheet", "Mesh") + Model(3, "hub", "LimbNode") +
                          "Deformer: 5, \"\", \"Skin\"\n";
    std::string connections = Link(1, 2) + Link(5, 1);
    for (int i = 1000; i < 1299; i++) {
        objects += Model(i, std::to_string(i), "LimbNode") +
                   Cluster(i + 1000, i == 1000 ? "0" : "1", std::to_string(i));
        connections += Link(i, 3) + Link(i + 1000, 5) + Link(i, i + 1000);
    }
    const ModelResult result = Import(File(objects, connections));
    EXPECT_THAT(result.remarks, ElementsAre("Number of nodes was greater than 128.",
                                            "The skeleton was reduced to 255 bones."));
    const ModelNode& node = result.scene.nodes.at(0);
    const Skeleton& skeleton = *node.skeleton;
    EXPECT_EQ(CollectSkeletonBones(skeleton, 0).size(), skeleton.bones.size());
    EXPECT_LE(CountBones(skeleton), 255);
    EXPECT_EQ(FindBoneByName(skeleton, 0, "1000"), -1);
    EXPECT_GT(FindBoneByName(skeleton, 0, "1298"), 0);
    EXPECT_EQ(skeleton.bones[node.object->vertices[0].bones[0]].name, "hub");
}

TEST(FbxImport, LimbsAloneBecomeBoxes) {
    const ModelResult result = Import(
        File(Model(2, "a", "LimbNode") + Model(3, "b", "LimbNode", Row("Lcl Translation", "0,5,0")),
             Link(3, 2)));
    EXPECT_EQ(result.scene.nodes.at(0).name, "Tree without Object");
    EXPECT_NEAR(MeasureModel(result.scene).volume, 5, 1e-4);
    EXPECT_EQ(result.scene.nodes[0].object->vertices[0].bones[0], 1);
}

} // namespace
