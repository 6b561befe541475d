#include "engine/formats/model/tests/model_fixtures.h"
#include "engine/formats/others/asc_files.h"
#include "engine/formats/others/directx_files.h"
#include "engine/formats/others/obj_files.h"
#include "engine/formats/others/ply_files.h"

namespace {

ModelResult ReadObj(std::string_view text, std::vector<ModelFile> sideFiles = {}) {
    return ReadObjFile(SourceOf(BytesOfText(text), "model.obj", sideFiles));
}

const std::string triangle = "v 0 0 0\nv 1 0 0\nv 0 1 0\n";

} // namespace

TEST(Obj, ObjectsAndFaces) {
    struct Case {
        const char* name;
        std::string text;
        std::vector<std::string> names; // none: refused
        int faces;
    };
    for (const Case& c : {
             Case{"five corners",
                  triangle + "v -1 1 0\nv -1 0.5 0\nf 1 2 3 \\\n 4 5",
                  {"OBJECT0"},
                  3},
             Case{
                 "named",
                 "o Body.001\n" + triangle + "f -3 -2 -1\no A b!\n" + triangle + "f 1//1 5//1 6//1",
                 {"Body0", "Ab1"},
                 2},
             Case{"mixed", triangle + "f 1 2 3\n" + triangle + "f 4 5 6 # two", {"OBJECT0"}, 2},
             Case{"blocks",
                  triangle + "f 1 2 3\n" + triangle + triangle + "f 4 5 6",
                  {"OBJECT0", "OBJECT1"},
                  2},
             Case{"points", triangle, {"OBJECT0"}, 0},
             Case{"beyond the last", triangle + "f 1 2 10", {}, 0},
             Case{"before the first", triangle + "f 1 2 -4", {}, 0},
         }) {
        SCOPED_TRACE(c.name);
        const ModelResult result = ReadObj(c.text);
        std::vector<std::string> names;
        for (const ModelNode& node : result.scene.nodes) {
            names.push_back(node.name);
        }
        EXPECT_EQ(names, c.names);
        EXPECT_EQ(MeasureModel(result.scene).faces, c.faces);
        EXPECT_EQ(result.reason.starts_with("Error on .obj file."), c.names.empty());
    }
}

TEST(Obj, PositionCommentMovesTheObjects) {
    const std::string text = "# position 1,2,3\n" + triangle + "f 1 2 3";
    ExpectNear(MeasureModel(ReadObj(text).scene).low, {1, -3, -3});
    ExpectNear(MeasureModel(ReadObjFile(SourceOf(BytesOfText(text)), false).scene).low, {0, -1, 0});
}

// Two faces meet at a right angle.
TEST(Obj, NormalsTellSharpEdgesFromSmoothOnes) {
    const std::string points = triangle +
                               "v 0 0 -1\nvn 0 0 1\nvn -1 0 0\nvn -0.7071 0 0.7071\n"
                               "vn 0 0 -1\nvn 0.8 0 0.6\n";
    struct Case {
        const char* name;
        std::string faces;
        size_t vertices;
        Vec3 normal; // of the first one
    };
    const float half = std::sqrt(0.5f);
    for (const Case& c : {
             Case{"sharp", "f 1//1 2//1 3//1\nf 1//2 3//2 4//2", 6, {0, 0, -1}},
             Case{"smooth", "f 1//3 2//1 3//3\nf 1/9/3 3//3 4//2", 4, {-half, 0, -half}},
             Case{"neither face's", "f 1//5 2//5 3//5", 3, {0.8f, 0, -0.6f}},
             Case{"behind the face", "f 1//4 2//4 3//4", 3, {0, 0, -1}},
             Case{"missing", "f 1//8 2//8 3//8", 3, {0, 0, -1}},
         }) {
        SCOPED_TRACE(c.name);
        const ModelResult result = ReadObj(points + c.faces);
        const std::vector<ObjectVertex>& vertices = result.scene.nodes.at(0).object->vertices;
        EXPECT_EQ(vertices.size(), c.vertices);
        ExpectNear(vertices[0].normal, c.normal);
    }
}

// Two faces meet at a right angle, without normals.
TEST(Obj, SmoothingGroupsCountWithoutNormals) {
    const std::string points = triangle + "v 0 0 -1\n";
    struct Case {
        const char* name;
        std::string faces;
        size_t vertices;
    };
    for (const Case& c :
         {Case{"two groups", "s 1\nf 1 2 3\ns 2\nf 1 3 4", 6},
          Case{"one group", "s 1\nf 1 2 3\nf 1 3 4", 4}, Case{"off", "s off\nf 1 2 3\nf 1 3 4", 6},
          Case{"nothing is said", "f 1 2 3\nf 1 3 4", 4}}) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(ReadObj(points + c.faces).scene.nodes.at(0).object->vertices.size(), c.vertices);
    }
}

TEST(Obj, Materials) {
    const ModelResult result =
        ReadObj("mtllib gone.mtl\r\nmtllib sub/a.mtl\r\n" + triangle +
                    "usemtl red\r\nf 1 2 3\nusemtl café noir\nf 1 2 3\nusemtl unknown\nf 1 2 3",
                {TextFile("sub/a.mtl",
                          "Kd 1 1 1\nnewmtl caf\xE9 noir\r\nmap_Kd -bm 0.5 -clamp on 2 wood.jpg\r\n"
                          "Kd 0 0 1\nnewmtl red\nKd 1 0 0")});
    const std::vector<ObjectFace>& faces = result.scene.nodes.at(0).object->faces;
    EXPECT_EQ((std::vector<int>{faces[0].nt, faces[1].nt, faces[2].nt}), (std::vector{1, 0, -1}));
    EXPECT_EQ(result.scene.textures.at(0).path, "sub/2 wood.jpg");
    const std::vector<uint8_t>& pixels = result.scene.textures.at(1).picture.pixels;
    EXPECT_EQ(std::vector(pixels.begin(), pixels.begin() + 4),
              (std::vector<uint8_t>{255, 0, 0, 255}));
    EXPECT_EQ(result.remarks.size(), 2u);
}

// A grey of 124 on Blender's screen.
TEST(Obj, ColoursOfBlenderAreLight) {
    for (const auto& [comment, grey] : {std::pair("# Blender 3.4.1 MTL File: 'a.blend'", 124),
                                        {"# Blender3D MTL File: a.blend", 51},
                                        {"# Made by hand", 51}}) {
        SCOPED_TRACE(comment);
        const ModelResult result = ReadObj(
            "mtllib a.mtl\n" + triangle + "usemtl grey\nf 1 2 3",
            {TextFile("a.mtl", std::string(comment) + "\nnewmtl grey\nKd 0.202 0.202 0.202")});
        EXPECT_EQ(result.scene.textures.at(0).picture.pixels.at(0), grey);
    }
}

TEST(Ply, BigEndianWithEveryKindOfProperty) {
    using namespace std::string_literals;
    const std::string file =
        "ply\r\nformat binary_big_endian 1.0\r\ncomment TextureFile skin.png\r\nelement camera "
        "1\r\n"
        "property list uint8 short view\r\nelement vertex 4\r\nproperty short x\r\n"
        "property uint8 quality\r\nproperty char y\r\nelement face 1\r\n"
        "property list uchar ushort vertex_indices\r\nproperty uchar flags\r\nend_header\r\n"
        "\1\7\7"
        "\0\0\7\0"
        "\1\0\7\0"
        "\1\0\7\xFF"
        "\0\0\7\xFF"
        "\4\0\0\0\1\0\2\0\3\7"s;
    const ModelResult result = ReadPlyFile(SourceOf(BytesOfText(file)));
    EXPECT_EQ(MeasureModel(result.scene).area, 256);
    ExpectNear(MeasureModel(result.scene).high, {256, 1, 0});
    EXPECT_EQ(result.scene.textures.at(0).path, "skin.png");
    EXPECT_EQ(result.remarks.size(), 1u);
}

// Scanners and old tools write more numbers for a face than they announce.
TEST(Ply, LinesOfATextMayHoldMoreThanTheirHeader) {
    const ModelResult result = ReadPlyFile(SourceOf(BytesOfText(
        "ply\nformat ascii 1.0\nelement vertex 4\nproperty float x\nproperty float y\n"
        "property float z\nelement face 2\nproperty list uchar int vertex_indices\nend_header\n"
        "0 0 0\n1 0 0\n1 1 0\n0 1 0\n3 0 1 2 255 0 0\n3 0 2 3 255 0 0")));
    EXPECT_EQ(MeasureModel(result.scene).area, 1);
}

TEST(ColouredVertices, MeshesSayThatTheyLoseThem) {
    const std::string ply =
        "ply\nformat ascii 1.0\nelement vertex 3\nproperty float x\nproperty float y\n"
        "property float z\nproperty uchar red\nproperty uchar green\nproperty uchar blue\n";
    const std::string face = "element face 1\nproperty list uchar int vertex_indices\nend_header\n";
    struct Case {
        const char* name;
        std::string ply, obj;
        size_t remarks;
    };
    for (const Case& c :
         {Case{"mesh", ply + face + "0 0 0 255 0 0\n1 0 0 255 0 0\n0 1 0 255 0 0\n3 0 1 2",
               "v 0 0 0 1 0 0\nv 1 0 0 1 0 0\nv 0 1 0 1 0 0\nf 1 2 3", 1},
          Case{"white mesh",
               ply + face + "0 0 0 255 255 255\n1 0 0 255 255 255\n0 1 0 255 255 255\n3 0 1 2",
               "v 0 0 0 1 1 1\nv 1 0 0 1 1 1\nv 0 1 0 1 1 1\nf 1 2 3", 0},
          Case{"cloud", ply + "end_header\n0 0 0 255 0 0\n1 0 0 255 0 0\n0 1 0 255 0 0",
               "v 0 0 0 1 0 0\nv 1 0 0 1 0 0\nv 0 1 0 1 0 0", 0}}) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(ReadPlyFile(SourceOf(BytesOfText(c.ply))).remarks.size(), c.remarks);
        EXPECT_EQ(ReadObj(c.obj).remarks.size(), c.remarks);
    }
}

TEST(Asc, PointList) {
    const ModelScene scene = ReadAscFile(SourceOf(BytesOfText("1 2 3 255 0 0\n4 5 6\n"))).scene;
    EXPECT_EQ(scene.nodes.at(0).name, "ASC Point Cloud");
    const std::vector<ObjectVertex>& points = scene.nodes[0].object->vertices;
    ExpectNear(Position(points.at(0)), {1, -3, 2});
    EXPECT_EQ(VertexColour(points[0]), (Vec4{1, 0, 0, 1}));
    EXPECT_EQ(VertexColour(points.at(1)), (Vec4{1, 1, 1, 1}));
}

TEST(Asc, GridsOfHeightsAreRefused) {
    const ModelResult grid = ReadAscFile(SourceOf(BytesOfText("ncols 2\nnrows 1\n5.5 6.5\n")));
    EXPECT_TRUE(grid.reason.starts_with("This is a grid of heights")) << grid.reason;
}

// Floats are half a metre apart at such places.
TEST(PointClouds, ScansOfLandKeepTheirShapeAndPlace) {
    const std::string ply =
        "ply\nformat ascii 1.0\nelement vertex 2\nproperty double x\n"
        "property double y\nproperty double z\nend_header\n"
        "450000.25 121.5 -5400000.25\n450001.5 122 -5400000.125\n";
    const std::string asc = "450000.25 5400000.25 121.5\n450001.5 5400000.125 122\n";
    const std::string obj =
        "v 450000.25 121.5 -5400000.25\nv 450001.5 122 -5400000.125\nv 450001 123 -5400000\n";
    const std::string offset =
        "# position 450000.25,121.5,-5400000.25\nv 0 0 0\nv 1.25 0.5 0.125\n";
    const ModelScene scenes[] = {ReadPlyFile(SourceOf(BytesOfText(ply))).scene,
                                 ReadAscFile(SourceOf(BytesOfText(asc))).scene,
                                 ReadObjFile(SourceOf(BytesOfText(obj))).scene,
                                 ReadObjFile(SourceOf(BytesOfText(obj + "f 1 2 3\n"))).scene,
                                 ReadObjFile(SourceOf(BytesOfText(offset))).scene};
    for (const ModelScene& scene : scenes) {
        const ModelNode& node = scene.nodes.at(0);
        const std::vector<ObjectVertex>& points = node.object->vertices;
        ExpectNear(node.position, {450000, 0, 5400000});
        ExpectNear(Position(points.at(0)), {0.25f, -121.5f, 0.25f});
        ExpectNear(Position(points.at(1)), {1.5f, -122, 0.125f});
    }
}

TEST(DirectX, FramesQuadsAndMaterialsByName) {
    const ModelResult result = ImportDirectXText(SourceOf(BytesOfText(R"(xof 0303txt 0032
        template Vector { <3d82ab5e-62da-11cf-ab39-0020af71e433> FLOAT x; }
        Material 01_wood { 1;1;1;1;; 0; TextureFilename { "a {wood}.png"; } }
        Frame outer { FrameTransformMatrix { 2,0,0,0, 0,2,0,0, 0,0,2,0, 0,0,0,1;; } // a comment }
          Frame inner { FrameTransformMatrix { 1,0,0,0, 0,1,0,0, 0,0,1,0, 0,0,5,1;; }
            Mesh{ 4; 0;0;0;, 1;0;0;, 1;1;0;, 0;1;0;; 2; 4;0,1,2,3;, 3;0,1,2;;
              MeshMaterialList { 2; 2; 0, 1;; Material { 1;1;1;1;; } { 01_wood } } } } })")));
    const ModelNode& node = result.scene.nodes.at(0);
    EXPECT_EQ(node.name, "OBJ_0");
    ExpectNear(MeasureModel(result.scene).high, {2, 0, 10});
    const std::vector<ObjectFace>& faces = node.object->faces;
    EXPECT_EQ((std::vector<int>{faces[0].nt, faces[1].nt, faces[2].nt}), (std::vector{-1, -1, 0}));
    EXPECT_EQ(result.scene.textures.at(0).path, "a {wood}.png");
}

// Some programs turn the faces of what they mirror, and some don't: the normals tell.
TEST(DirectX, MirroredMeshesKeepTheirOutside) {
    const std::string out = "0;0;-1;, 0;-1;0;, -1;0;0;, 0.577;0.577;0.577;;",
                      in = "0;0;1;, 0;1;0;, 1;0;0;, -0.577;-0.577;-0.577;;",
                      outFaces = "3;0,2,1;, 3;0,1,3;, 3;0,3,2;, 3;1,2,3;;",
                      inFaces = "3;0,1,2;, 3;0,3,1;, 3;0,2,3;, 3;1,3,2;;";
    struct Case {
        const char* name;
        std::string depth, faces, normals;
        float volume;
    };
    for (const Case& c : {Case{"mirrored", "-1", outFaces, out, 1},
                          Case{"mirrored and turned", "-1", inFaces, out, 1},
                          Case{"mirrored sky box", "-1", inFaces, in, -1},
                          Case{"sky box with normals outside", "1", inFaces, out, -1}}) {
        SCOPED_TRACE(c.name);
        const std::string text =
            "xof 0303txt 0032\nFrame Root { FrameTransformMatrix { 1,0,0,0, 0,1,0,0, 0,0," +
            c.depth + ",0, 0,0,0,1;; } Mesh { 4; 0;0;0;, 1;0;0;, 0;1;0;, 0;0;1;; 4; " + c.faces +
            " MeshNormals { 4; " + c.normals + " 4; 3;0,0,0;, 3;1,1,1;, 3;2,2,2;, 3;3,3,3;; } } }";
        const ModelResult result = ImportDirectXText(SourceOf(BytesOfText(text)));
        EXPECT_NEAR(MeasureModel(result.scene).volume, c.volume / 6, 1e-5);
    }
}

// A knee that bends by a right angle in half a second. The file was saved beside the place where
// the skin was bound.
std::string BendingLeg(const std::string& skin, const std::string& keys) {
    return R"(xof 0303txt 0032
        Frame hip { FrameTransformMatrix { 1,0,0,0, 0,1,0,0, 0,0,1,0, 10,0,0,1;; }
          Frame knee { FrameTransformMatrix { 1,0,0,0, 0,1,0,0, 0,0,1,0, 0,2,0,1;; }
            Mesh{ 3; 0;0;0;, 1;0;0;, 0;4;0;; 1; 3;0,2,1;;
              MeshNormals { 2; 0;0;-1;, 0.6;0;-0.8;; 1; 3;0,1,0;; } )" +
           skin + R"( } } }
        AnimationSet bend { Animation { { knee } AnimationKey { 0; 2;
          0;4; 1,0,0,0;;, 2400;4; )" +
           keys + " } } }";
}

TEST(DirectX, SkinsAndFramesMoveAsInTheFile) {
    const std::string turned = "0.70710678,0,0,-0.70710678;;;",
                      identity = "1,0,0,0, 0,1,0,0, 0,0,1,0, ";
    const std::string skin = "SkinWeights { \"hip\"; 2; 0, 1; 1, 1; " + identity +
                             "0,0,0,1;; } SkinWeights { \"knee\"; 1; 2; 1; " + identity +
                             "0,-2,0,1;; }";
    struct Case {
        const char* name;
        std::string skin;
        std::array<Vec3, 2> straight, bent; // the last two vertices
    };
    for (const Case& c :
         {Case{"skin", skin, {{{11, 0, 0}, {10, -4, 0}}}, {{{11, 0, 0}, {8, -2, 0}}}},
          Case{"rigid", "", {{{11, -2, 0}, {10, -6, 0}}}, {{{10, -3, 0}, {6, -2, 0}}}}}) {
        SCOPED_TRACE(c.name);
        const std::string text = BendingLeg(c.skin, turned);
        const ModelResult result = ImportDirectXText(SourceOf(BytesOfText(text)));
        ASSERT_EQ(result.scene.nodes.size(), 1u) << result.reason;
        EXPECT_EQ(result.remarks.size(), 0u);
        const ModelNode& node = result.scene.nodes[0];
        ASSERT_NE(node.skeleton, nullptr);
        EXPECT_EQ(node.skeleton->takes, (std::vector<AnimationTake>{{"bend", 0, 2, 0.5f}}));
        for (size_t i = 0; i < 2; i++) {
            ExpectNear(PlacedVertices(node, 0).at(i + 1), c.straight[i]);
            ExpectNear(PlacedVertices(node, 1).at(i + 1), c.bent[i]);
        }
        ExpectNear(node.object->vertices[2].normal, {0.6f, 0, -0.8f});
        ReadEveryShortenedCopy(BytesOfText(text), ImportDirectXText);
    }
}

TEST(DirectX, DamagedSkinsAndAnimationsAreLeftOut) {
    for (const auto& [skin, keys] : {
             std::pair{"SkinWeights { \"toe\"; 0; 1,0,0,0, 0,1,0,0, 0,0,1,0, 0,0,0,1;; }",
                       "1,0,0,0"},
             {"SkinWeights { \"hip\"; 9; 0; 1;; }", "1,0,0,0"},
             {"SkinWeights { \"hip\"; -1; }", "1,0,0,0"},
             {"", "1,0,0"},
         }) {
        SCOPED_TRACE(skin);
        const std::string text = BendingLeg(skin, keys);
        const ModelResult result = ImportDirectXText(SourceOf(BytesOfText(text)));
        ASSERT_EQ(result.scene.nodes.size(), 1u);
        EXPECT_EQ(result.scene.nodes[0].skeleton, nullptr);
        EXPECT_EQ(result.remarks.size(), 1u);
    }
}
