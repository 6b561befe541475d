#include "engine/mesh/object_swap.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>

#include "engine/mesh/object3d.h"
#include "platform/files/files.h"
#include "platform/files/program_folders.h"

namespace {

// A strip of triangles with everything that the stored form leaves out.
Object3D MakeStrip(int faceCount) {
    Object3D object;
    AllocateVerticesAndFaces(object, faceCount + 2, faceCount);
    for (int i = 0; i < VertexCount(object); i++) {
        object.vertices[i].x = static_cast<float>(i);
        object.vertices[i].calcPosition = {1, 2, 3};
        object.vertices[i].bones = {7, 0, 0, 0};
        object.vertices[i].tag = -1;
    }
    for (int i = 0; i < faceCount; i++) {
        SetFaceIndices(object.faces[i], i, i + 1, i + 2);
        object.faces[i].neighbour = {i - 1, -1, -1};
        object.faces[i].closing = 5;
    }
    object.hasNeighbours = true;
    object.keys = {{"smile", std::vector<KeyVertex>(faceCount + 2)}};
    object.keys[0].vertices[1].position = {4, 5, 6};
    object.secondLightSlots[2] = 9;
    return object;
}

void ExpectWhole(const Object3D& object) {
    ASSERT_EQ(FaceCount(object), 1000);
    ASSERT_EQ(VertexCount(object), 1002);
    EXPECT_EQ(object.vertices[1001].x, 1001);
    EXPECT_EQ(object.vertices[1001].calcPosition, (Vec3{1, 2, 3}));
    EXPECT_EQ(object.vertices[1001].bones[0], 7);
    EXPECT_EQ(object.vertices[1001].tag, -1);
    EXPECT_EQ(object.faces[999].neighbour[0], 998);
    EXPECT_EQ(object.faces[999].closing, 5);
    EXPECT_TRUE(object.hasNeighbours);
    EXPECT_EQ(object.secondLightSlots[2], 9);
    ASSERT_EQ(KeyCount(object), 1);
    EXPECT_EQ(object.keys[0].name, "smile");
    EXPECT_EQ(object.keys[0].vertices.at(1).position, (Vec3{4, 5, 6}));
    ASSERT_TRUE(object.lod);
    EXPECT_EQ(FaceCount(*object.lod), 10);
}

class ObjectSwap : public testing::Test {
protected:
    ObjectSwap() { swapFolder = folder.Path(); }
    ~ObjectSwap() override {
        DisableObjectSwap();
        swapFolder.clear();
    }
    size_t FileCount() const { return ListFolder(folder.Path())->size(); }

    TemporaryFolder folder{testing::TempDir()};
};

} // namespace

TEST_F(ObjectSwap, BringsBackEverything) {
    struct Case {
        size_t (*swapOut)(Object3D&);
        bool toFile;
    };
    for (const Case& c : {Case{SwapObjectOut, false}, Case{SwapObjectOutPlain, false},
                          Case{SwapObjectOut, true}, Case{SwapObjectOutPlain, true}}) {
        Object3D object = MakeStrip(1000);
        object.lod = std::make_unique<Object3D>(MakeStrip(10));
        if (c.toFile) {
            ResetObjectSwapCounter();
        }
        EXPECT_GT(c.swapOut(object), 0u);
        EXPECT_EQ(object.vertices.capacity() + object.faces.capacity(), 0u);
        EXPECT_EQ(c.swapOut(object), 0u);
        EXPECT_TRUE(object.swapped);
        EXPECT_EQ(FaceCount(object), 0);
        EXPECT_EQ(FileCount(), c.toFile ? 2u : 0u);

        // Where objects go from now on has no effect on those that are out.
        DisableObjectSwap();
        const auto copy = CopyWholeObject(object);
        EXPECT_TRUE(EnsureObjectLoaded(object));
        ExpectWhole(object);
        EXPECT_TRUE(EnsureObjectLoaded(*copy));
        ExpectWhole(*copy);
        EXPECT_EQ(FileCount(), 0u);
    }
}

TEST_F(ObjectSwap, FilesOfAnEarlierRunAreKept) {
    Object3D first = MakeStrip(3);
    Object3D second = MakeStrip(4);
    for (Object3D* object : {&first, &second}) {
        ResetObjectSwapCounter();
        EXPECT_GT(SwapObjectOut(*object), 0u);
    }
    EXPECT_TRUE(EnsureObjectLoaded(first));
    EXPECT_EQ(FaceCount(first), 3);
    second = Object3D();
    EXPECT_EQ(FileCount(), 0u);
}

TEST_F(ObjectSwap, FullDiskLosesNothing) {
    Object3D object = MakeStrip(1000);
    object.lod = std::make_unique<Object3D>(MakeStrip(10));
    ResetObjectSwapCounter();

    rlimit normal;
    getrlimit(RLIMIT_FSIZE, &normal);
    const auto normalHandler = signal(SIGXFSZ, SIG_IGN);
    const rlimit full = {1000, normal.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const size_t written = SwapObjectOut(object);
    setrlimit(RLIMIT_FSIZE, &normal);
    signal(SIGXFSZ, normalHandler);

    EXPECT_EQ(written, 0u);
    EXPECT_FALSE(object.swapped);
    ExpectWhole(object);
    EXPECT_EQ(FileCount(), 0u);
}

TEST_F(ObjectSwap, MissingFileIsReported) {
    Object3D object = MakeStrip(3);
    ResetObjectSwapCounter();
    EXPECT_GT(SwapObjectOut(object), 0u);
    EXPECT_TRUE(DeleteFileAt(folder.Path() + "/" + ListFolder(folder.Path())->front().name));
    EXPECT_FALSE(EnsureObjectLoaded(object));
    EXPECT_TRUE(object.swapped);
    EXPECT_EQ(KeyCount(object), 1);
}

TEST_F(ObjectSwap, ObjectWithoutFacesStays) {
    Object3D object;
    object.vertices.resize(3);
    EXPECT_EQ(SwapObjectOut(object), 0u);
    EXPECT_EQ(VertexCount(object), 3);
}
