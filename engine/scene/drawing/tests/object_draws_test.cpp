#include "engine/scene/drawing/object_draws.h"

#include "engine/mesh/face_tags.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_buffers.h"
#include "engine/shapes/primitives.h"

namespace {

// What an effect needs that makes surfaces red.
constexpr std::string_view redEffect = R"([VERTEXFORMAT]
	XYZ NORMAL TEX0
[DEFINES]
	MATRIX VIEWPROJ;
	MATRIX WORLD;
[TECHNIQUE] Model3
[PASS0]
[POSITION]
		oPos = iPos *4 WORLD;
		oPos = oPos *4 VIEWPROJ;
[SHADER]
		Out = vec4(1,0,0,1);
[RENDER_STATE]
[END]
)";

// Its second key is twice as large.
void AddKeys(Object3D& mesh) {
    for (const float size : {1.0f, 2.0f}) {
        VertexKey& key = mesh.keys.emplace_back();
        for (const ObjectVertex& vertex : mesh.vertices) {
            key.vertices.push_back({Position(vertex) * size, vertex.normal});
        }
    }
}

// The eye looks along z from the origin, at objects 3 away. The sun shines from there, too, and a
// lamp above.
class ObjectDraws : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        UseMethod(0);
        LookAt({0, 0, 0}, {0, 0, 1});
        MakeTexture(1, {100, 200, 255, 255});
        scene.ambient = {0.2f, 0, 0, 1};
        scene.ambient2 = {0, 0.2f, 0, 1};
        scene.lightDirection = {0, 0, 1};
        scene.lightColor = {0.2f, 0.2f, 0};
        AddLamp({0, -3, 0}, {0, 0.3f, 0.5f}, 0.5f, 30);
        frame.lights = {daylightNumber, 0, -1};
        Mat4RotateEulerDegrees(frame.matrix, 60, 0, 0);
        frame.matrix[14] = 3;
    }

    std::unique_ptr<Object3D> Ring(bool isInward, bool hasKeys) {
        auto ring = std::make_unique<Object3D>();
        CreateTorusMesh(*ring, 0.6f, 0.3f, 24);
        for (ObjectFace& face : ring->faces) {
            face.nt = 0;
            face.nt2 = 1;
        }
        if (hasKeys) {
            AddKeys(*ring);
        }
        return isInward ? std::move(ring) : DuplicateObjectFlipped(*ring);
    }

    int AddRing(bool hasKeys, bool reflects = false) {
        std::unique_ptr<Object3D> ring = Ring(false, hasKeys);
        ring->envMapped = reflects;
        return AddWithBuffer(std::move(ring));
    }

    int AddWithBuffer(std::unique_ptr<Object3D> mesh) {
        const int object = AddAddedObject(scene, std::move(mesh));
        CreateAddedVertexBufferDefault(scene, object);
        return object;
    }

    // World objects with keys or with a bone.
    int AddWorldFigure(bool hasKeys) {
        std::unique_ptr<Object3D> ring = Ring(true, hasKeys);
        ring->status = solidStatus;
        for (ObjectVertex& vertex : ring->vertices) {
            vertex.weights = {1, 0, 0, 0};
        }
        const int object = AddWorldObject(scene, std::move(ring));
        if (hasKeys) {
            CreateWorldBumpVertexBuffer(scene, object);
        } else {
            auto skeleton = std::make_unique<Skeleton>();
            InitBone(*skeleton, -1, 0);
            skeleton->root = 0;
            skeleton->skinned = 1;
            scene.worldSkeletons[object] = std::move(skeleton);
            CreateWorldVertexBuffer(scene, object);
        }
        return object;
    }

    // Of what the function draws for the pass.
    template <typename Draw>
    ImageBuffer PictureOf(Draw draw) {
        ClearTargetBlack(device);
        ScenePass pass(state, scene);
        draw(pass);
        ImageBuffer picture;
        EXPECT_TRUE(ReadTarget(device, CurrentTarget(device), picture));
        return picture;
    }

    ObjectFrame frame;
};

int LargestDifference(const ImageBuffer& a, const ImageBuffer& b) {
    int largest = 0;
    for (size_t i = 0; i < a.pixels.size(); i++) {
        largest = std::max(largest, std::abs(a.pixels[i] - b.pixels[i]));
    }
    return largest;
}

int CountPixels(const ImageBuffer& picture) {
    int count = 0;
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        count += picture.pixels[i] + picture.pixels[i + 1] + picture.pixels[i + 2] > 0 ? 1 : 0;
    }
    return count;
}

} // namespace

// In one go, in a pass for each light, and with the sun in the first of them. All kinds of objects
// look alike unless they reflect.
TEST_F(ObjectDraws, LightsAddUp) {
    const int plain = AddRing(false), keyed = AddRing(true);
    const int mirror = AddRing(false, true), keyedMirror = AddRing(true, true);
    const int skinned = AddWorldFigure(false), solid = AddWorldFigure(true);
    const std::function<bool(ScenePass&)> draws[] = {
        [&](ScenePass& pass) { return DrawAddedObject(pass, scene, plain, frame); },
        [&](ScenePass& pass) { return DrawAddedObject(pass, scene, keyed, frame); },
        [&](ScenePass& pass) { return DrawAddedObject(pass, scene, mirror, frame); },
        [&](ScenePass& pass) { return DrawAddedObject(pass, scene, keyedMirror, frame); },
        [&](ScenePass& pass) { return DrawKeyedAddedObject(pass, scene, keyed, frame, {}); },
        [&](ScenePass& pass) { return DrawKeyedWorldObject(pass, scene, solid, frame, {}); },
        [&](ScenePass& pass) { return DrawSkinnedObject(pass, scene, skinned, frame); }};
    ImageBuffer first;
    for (const auto& draw : draws) {
        const auto drawPasses = [&](ScenePass& pass, bool daylightInAmbient) {
            pass.purpose = DrawPurpose::Ambient;
            pass.daylightInAmbient = daylightInAmbient;
            SetPassStates(pass);
            EXPECT_TRUE(draw(pass));
            for (const int number : {daylightNumber, 0}) {
                const PassLight light = LightOfScene(pass, number);
                pass.purpose = DrawPurpose::Light;
                pass.light = &light;
                SetPassStates(pass);
                EXPECT_TRUE((number != 0 && daylightInAmbient) || draw(pass));
            }
        };
        const ImageBuffer everything = PictureOf([&](ScenePass& pass) {
            SetPassStates(pass);
            EXPECT_TRUE(draw(pass));
        });
        const ImageBuffer separate = PictureOf([&](ScenePass& pass) { drawPasses(pass, false); });
        const ImageBuffer together = PictureOf([&](ScenePass& pass) { drawPasses(pass, true); });
        if (&draw == draws) {
            first = everything;
            EXPECT_GT(CountPixels(everything), 200);
        }
        const bool reflects = &draw == draws + 2 || &draw == draws + 3;
        EXPECT_EQ(LargestDifference(everything, first) > 2, reflects) << &draw - draws;
        EXPECT_LE(LargestDifference(everything, separate), 2) << &draw - draws;
        EXPECT_LE(LargestDifference(everything, together), 2) << &draw - draws;
    }
}

TEST_F(ObjectDraws, ShadowMapsOfAllKindsAreAlike) {
    UseMethod(1);
    const int plain = AddRing(false), keyed = AddRing(true);
    const int skinned = AddWorldFigure(false), solid = AddWorldFigure(true);
    const auto mapOf = [&](auto draw) {
        return PictureOf([&](ScenePass& pass) {
            const PassLight lamp = LightOfScene(pass, 0);
            pass.purpose = DrawPurpose::ShadowMap;
            pass.light = &lamp;
            SetPassStates(pass);
            EXPECT_TRUE(draw(pass));
        });
    };
    const ImageBuffer map =
        mapOf([&](ScenePass& pass) { return DrawAddedObject(pass, scene, plain, frame); });
    EXPECT_GT(CountPixels(map), 200);
    EXPECT_EQ(map.pixels, mapOf([&](ScenePass& pass) {
                              return DrawAddedObject(pass, scene, keyed, frame);
                          }).pixels);
    EXPECT_EQ(map.pixels, mapOf([&](ScenePass& pass) {
                              return DrawSkinnedObject(pass, scene, skinned, frame);
                          }).pixels);
    EXPECT_EQ(map.pixels, mapOf([&](ScenePass& pass) {
                              return DrawKeyedWorldObject(pass, scene, solid, frame, {});
                          }).pixels);
}

TEST_F(ObjectDraws, Poses) {
    const int skinned = AddWorldFigure(false), keyed = AddRing(true);
    const auto sizeOf = [&](auto draw) {
        return CountPixels(PictureOf([&](ScenePass& pass) {
            SetPassStates(pass);
            EXPECT_TRUE(draw(pass));
        }));
    };
    // Bones in the object's space, in the world, and again in the object's.
    Skeleton& skeleton = *scene.worldSkeletons[skinned];
    const auto figureSize = [&](ClonePose pose) {
        return sizeOf(
            [&](ScenePass& pass) { return DrawSkinnedObject(pass, scene, skinned, frame, pose); });
    };
    const int usual = figureSize(ClonePose::Keys);
    skeleton.bones[0].scale = {2, 2, 2};
    const int large = figureSize(ClonePose::Keys);
    EXPECT_GT(large, 2 * usual);
    EXPECT_EQ(figureSize(ClonePose::PlacedPalette), large);
    skeleton.boneMatrices[0] = frame.matrix;
    EXPECT_EQ(figureSize(ClonePose::Palette), usual);

    // Keys that the object doesn't have are its first or last one.
    const auto keyedSize = [&](const MorphPose& pose) {
        return sizeOf(
            [&](ScenePass& pass) { return DrawKeyedAddedObject(pass, scene, keyed, frame, pose); });
    };
    EXPECT_EQ(keyedSize({0, 1, 0}), usual);
    EXPECT_EQ(keyedSize({0, 1, 1}), large);
    EXPECT_EQ(keyedSize({-3, 9, 1}), large);
    scene.addedStates[keyed].morphKey1 = 9;
    EXPECT_EQ(sizeOf([&](ScenePass& pass) { return DrawAddedObject(pass, scene, keyed, frame); }),
              large);
}

// A texture's own effect draws only its faces, and the object keeps the rest.
TEST_F(ObjectDraws, EffectsOfTexturesAndObjects) {
    std::unique_ptr<Object3D> ring = Ring(false, false);
    for (size_t i = 0; i < ring->faces.size() / 2; i++) {
        ring->faces[i].nt = 1;
    }
    const int object = AddWithBuffer(std::move(ring));
    frame.lights = {-1, -1, -1};
    const auto countRed = [&] {
        const ImageBuffer picture = PictureOf([&](ScenePass& pass) {
            SetPassStates(pass);
            DrawAddedObject(pass, scene, object, frame);
        });
        int count = 0;
        for (size_t i = 0; i < picture.pixels.size(); i += 4) {
            count += picture.pixels[i] == 255 ? 1 : 0;
        }
        return std::pair(count, CountPixels(picture));
    };
    const auto contexts = [&] {
        auto result = std::make_unique<ShaderContexts>();
        result->ambient = MakeEffect(redEffect);
        return result;
    };
    const auto [none, all] = countRed();
    EXPECT_EQ(none, 0);
    scene.materialShaderContexts.resize(2);
    scene.materialShaderContexts[1] = contexts();
    const auto [some, allOfTwo] = countRed();
    EXPECT_GT(some, all / 5);
    EXPECT_LT(some, all * 4 / 5);
    EXPECT_EQ(allOfTwo, all);
    scene.addedStates[object].shaderContexts = contexts();
    EXPECT_EQ(countRed(), std::pair(all, all));
    scene.addedStates[object].ambientPass = false;
    EXPECT_EQ(countRed(), std::pair(0, 0));
}

TEST_F(ObjectDraws, LowerDetail) {
    std::unique_ptr<Object3D> ring = Ring(false, false);
    ring->lod = std::make_unique<Object3D>();
    CreateBoxMesh(*ring->lod, 2, 2, 2);
    SetAllFaceTextures(*ring->lod, 0);
    const int object = AddWithBuffer(std::move(ring));
    AddedObjectState& state = scene.addedStates[object];
    struct Case {
        float zfarLOD, lodFactor;
        bool lodOff;
        int redirected;
        bool isBox;
    };
    for (const Case& c : {Case{-1, 1, false, -1, false}, Case{2.5f, 1, false, -1, true},
                          Case{2.5f, 1, true, -1, false}, Case{4, 1, false, -1, false},
                          Case{4, 2, false, -1, true}, Case{-1, 1, false, object, true}}) {
        scene.zfarLOD = c.zfarLOD;
        scene.lodRedirectIndex = c.redirected;
        state.lodFactor = c.lodFactor;
        state.lodOff = c.lodOff;
        const ImageBuffer picture = PictureOf([&](ScenePass& pass) {
            SetPassStates(pass);
            DrawAddedObject(pass, scene, object, frame);
        });
        const size_t middle = 4 * (32 * 64 + 32);
        EXPECT_EQ(picture.pixels[middle] > 0, c.isBox) << c.zfarLOD << c.lodFactor << c.lodOff;
        EXPECT_FALSE(device.selection.bufferRedirect);
    }
}

TEST_F(ObjectDraws, GlassShowsWhatIsBehind) {
    scene.envMapTexture = 1;
    std::unique_ptr<Object3D> ring = Ring(false, false);
    ring->status = 4;
    const int glass = AddWithBuffer(std::move(ring));
    const int behind = AddAddedCube({0, 0, 8}, 12);
    ObjectFrame wall;
    wall.matrix[14] = 12;
    const auto pictureOf = [&](bool hasWall) {
        return PictureOf([&](ScenePass& pass) {
            SetPassStates(pass);
            EXPECT_TRUE(!hasWall || DrawAddedObject(pass, scene, behind, wall));
            EXPECT_TRUE(DrawAddedObject(pass, scene, glass, frame));
            EXPECT_EQ(GetRenderState(device, cachedCull), 1);
        });
    };
    const ImageBuffer alone = pictureOf(false), before = pictureOf(true);
    const size_t onRing = 4 * (32 * 64 + 38);
    EXPECT_GT(alone.pixels[onRing + 2], 60);
    EXPECT_LT(alone.pixels[onRing + 2], 250);
    EXPECT_GT(before.pixels[onRing + 1], alone.pixels[onRing + 1] + 5);
}

TEST_F(ObjectDraws, GlassIsAsBrightAsItsSurroundings) {
    std::unique_ptr<Object3D> ring = Ring(false, false);
    ring->status = 4;
    const int glass = AddWithBuffer(std::move(ring));
    const auto brightness = [&](const Vec4& ambient) {
        scene.ambient = scene.ambient2 = ambient;
        const ImageBuffer picture = PictureOf([&](ScenePass& pass) {
            SetPassStates(pass);
            EXPECT_TRUE(DrawAddedObject(pass, scene, glass, frame));
        });
        return picture.pixels[4 * (32 * 64 + 38) + 1];
    };
    frame.lights = {-1, -1, -1};
    EXPECT_LT(brightness({0.05f, 0.05f, 0.05f, 1}), 15);
    EXPECT_GT(brightness({1, 1, 1, 1}), 60);
}

TEST_F(ObjectDraws, GlassIsSeenInMirrors) {
    std::unique_ptr<Object3D> ring = Ring(false, false);
    ring->status = 4;
    const int glass = AddWithBuffer(std::move(ring));
    frame.matrix[12] = 1.2f;
    const auto isSeenAt = [&](int column) {
        const ImageBuffer picture = PictureOf([&](ScenePass& pass) {
            SetPassStates(pass);
            EXPECT_TRUE(DrawAddedObject(pass, scene, glass, frame));
        });
        return picture.pixels[4 * (32 * 64 + column) + 1] > 10;
    };
    const int here = 50, there = 63 - here;
    EXPECT_TRUE(isSeenAt(here) && !isSeenAt(there));
    Mat4 mirror;
    Mat4Reflect(mirror, 1, 0, 0, 0);
    SetReflectionMatrix(device, mirror);
    EXPECT_TRUE(!isSeenAt(here) && isSeenAt(there));
}

// A picture may have an opacity that the object doesn't use.
TEST_F(ObjectDraws, OpaqueFacesTakeAllLight) {
    device.lights[0].color = {0, 0, 3};
    const auto colourWith = [&](uint8_t opacity, bool isTransparent) {
        MakeTexture(2, {255, 255, 255, opacity});
        std::unique_ptr<Object3D> ring = Ring(false, false);
        for (ObjectFace& face : ring->faces) {
            face.nt = 2;
            face.ref = isTransparent ? 1 : 0;
        }
        const int object = AddWithBuffer(std::move(ring));
        const ImageBuffer picture = PictureOf([&](ScenePass& pass) {
            SetPassStates(pass);
            EXPECT_TRUE(DrawAddedObject(pass, scene, object, frame));
        });
        return picture.pixels[4 * (32 * 64 + 38) + 2]; // the lamp alone is blue
    };
    const int opaque = colourWith(255, false);
    EXPECT_GT(opaque, 40);
    EXPECT_EQ(colourWith(100, false), opaque);
    EXPECT_LT(colourWith(100, true), opaque / 2);
}

TEST_F(ObjectDraws, FlatObjects) {
    const int usual = AddRing(false), first = AddRing(false), last = AddRing(true);
    for (const int object : {first, last}) {
        scene.addedStates[object].drawFlat = true;
    }
    scene.addedStates[last].drawOrder = 1;
    ComputeAddedObjectBounds(scene);
    MakeTexture(2, {7, 8, 9, 255});
    for (DrawRange& range : scene.addedStates[last].buffer->drawRanges) {
        range.texture = 2;
    }
    for (const int object : {usual, first, last}) {
        scene.addedStates[object].matrix = frame.matrix;
    }
    const size_t onRing = 4 * (32 * 64 + 38);
    EXPECT_EQ(PictureOf([](ScenePass& pass) { DrawFlatAddedObjects(pass, false); }).pixels[onRing],
              255);
    EXPECT_EQ(PictureOf([&](ScenePass&) { DrawFlaggedAddedObjects(state, scene); }).pixels[onRing],
              7);
}
