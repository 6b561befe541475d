#include <gmock/gmock.h>

#include "engine/image/jp2.h"
#include "engine/image/png.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_loading.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "engine/scriptapi/textures/slot_jobs.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;
using Bytes = std::vector<uint8_t>;

// Frames of 2 x 2 pixels, red by this much. Indices below 128 stand in the file as they are.
Bytes MakeGif(const std::vector<uint8_t>& reds, const std::vector<uint8_t>& delays) {
    Bytes file = {'G', 'I', 'F', '8', '9', 'a', 2, 0, 2, 0, 0xF6, 0, 0};
    for (uint8_t i = 0; i < 128; i++) {
        file.insert(file.end(), {i, 0, 0});
    }
    for (size_t i = 0; i < reds.size(); i++) {
        const uint8_t red = reds[i];
        file.insert(file.end(), {0x21, 0xF9, 4, 4, delays[i], 0, 0, 0});
        file.insert(file.end(),
                    {0x2C, 0, 0, 0, 0, 2, 0, 2, 0, 0, 7, 6, 0x80, red, red, red, red, 0x81, 0});
    }
    file.push_back(0x3B);
    return file;
}

ImageBuffer Plain(int side, uint8_t red) {
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, side, side));
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        picture.pixels[i] = red;
    }
    FillImageAlpha(picture, 255);
    return picture;
}

// The header counts wrongly.
Bytes MakeVideo(const std::vector<uint8_t>& reds) {
    Bytes file = {1, 2, 3, 4, 5, 99, 0, 0, 0};
    for (const uint8_t red : reds) {
        const Bytes frame = EncodeJp2Memory(Plain(16, red), 100);
        for (int i = 0; i < 4; i++) {
            file.push_back(static_cast<uint8_t>(frame.size() >> (8 * i)));
        }
        file.insert(file.end(), frame.begin(), frame.end());
    }
    return file;
}

struct SlotPictures : testing::Test {
    void Save(std::string_view name, const Bytes& bytes) const {
        EXPECT_TRUE(SaveWholeFile(JoinPath(game.folder.Path(), name), bytes));
    }
    // Lets the jobs end, and the next frame place what they made.
    void Wait() {
        FinishSlotJobs(game.scene);
        game.Frames();
    }
    int RedOf(int slot) const { return game.scene.textureSlots[slot].picture.Held()->pixels.at(0); }

    TestGame game;
};

} // namespace

TEST_F(SlotPictures, GifFramesFollowTheClock) {
    Save("a.gif", MakeGif({10, 20, 30}, {5, 20, 10}));
    EXPECT_THAT(game.Run(R"(
        pixel a; pixel b; pixel c; pixel d;
        LOGall(loadGIF(0, "a.gif"), loadGIF(0, "a.gif"));
        LOGall(numframeGIF(0, 5), numframeGIF(0, 16), numframeGIF(0, 22), numframeGIF(1, 0));
        LOGall(frameGIF(0, 1, 1), peekR(1, 9, 9), peekA(1, 9, 9));
        LOGall(frameAlphaDarkGIF(0, 1, 2), peekA(1, 0, 0));
        LOGall(frameGIFAlpha(0, 1, 0, 1.7), peekA(1, 0, 0), frameGIFAlpha(0, 1, 0, -0.2), peekA(1, 0, 0));
        LOGall(frameGIF(0, 1, 3), peekG(1, 0, 0), frameGIF(0, 40, 0), frameGIF(31, 1, 0));
        frameClear(1); a.x = 64; b.x = 127; b.y = 64; a.y = 0;
        c.x = 64; c.y = 64; d.x = 127; d.y = 0;
        LOGall(frameGIFMap(0, 1, 2, a, d, b, c, 0), peekR(1, 90, 30), peekR(1, 60, 30));
        b.x = 1; b.y = 1; c.x = 0; c.y = 1; d.x = 1; d.y = 0; a.x = 0;
        LOGall(frameGIFMapFloats(0, 1, 2, a, d, b, c, 0), peekR(1, 60, 30));
        freeAllGIFs();
        LOGerror(loadGIF(0, "none.gif"));)"),
                ElementsAre("3 -1", "1 2 0 -1", "20 20 255", "10 9", "5 255 5 0", "0 255 -1 -1",
                            "10 29 0", "10 29", "-1: Error reading file."));
}

// The first frame comes at once, others when they are decoded, and once more from the cache.
TEST_F(SlotPictures, VideosAreDecodedBesideTheGame) {
    Save("a.vid", MakeVideo({50, 100, 150}));
    game.Compile(R"(
        int wanted = 0;
        void OPEN() { LOGi(loadVideo(2, "a.vid")); }
        void LOOP() { frameVideo(2, 1, wanted); wanted--; })");
    game.Start();
    EXPECT_THAT(game.logged, ElementsAre("3"));
    game.Frames(); // frame 0
    EXPECT_NEAR(RedOf(1), 50, 3);
    game.Frames(); // -1: the last one
    FinishSlotJobs(game.scene);
    EXPECT_NEAR(RedOf(1), 150, 3);
    EXPECT_EQ(game.scene.textureSlots[1].picture.Held()->pixels.size(), 4u * 128 * 128);
}

// Pictures land in slots of their size, and nowhere else.
TEST_F(SlotPictures, LoadedPicturesNeedASlotOfTheirSize) {
    Save("fits.png", EncodePngRgba(Plain(128, 77), 0));
    Save("small.png", EncodePngRgba(Plain(64, 99), 0));
    Save("photo.jpg", {0xFF, 0xD8});
    game.Compile(R"(
        void OPEN() {
            loadImageTexture(1, "FITS.PNG"); loadImageTexture(0, "small.png");
            loadImageTexture(40, "fits.png"); loadImageTexture(1, "none.png");
            loadImageTexture(1, "photo.jpg"); loadImageTexture(0, "small.png");
        })");
    game.Start();
    Wait();
    EXPECT_EQ(RedOf(1), 77);
    EXPECT_EQ(RedOf(0), 255);
    EXPECT_FALSE(game.scene.textureSlots[40].used);
    EXPECT_THAT(game.debugLines,
                UnorderedElementsAre("There is no picture none.png.",
                                     "photo.jpg is no PNG or JPEG 2000 picture.",
                                     "small.png has 64 x 64 pixels, but its slot 128 x 128."));
}

TEST_F(SlotPictures, GreyPicturesFillTextures) {
    ImageBuffer grey;
    ASSERT_TRUE(CreateImage(grey, 128, 128, true));
    std::ranges::fill(grey.pixels, uint8_t{90});
    Save("grey.png", EncodePngGrey(grey));
    game.Compile(R"(
        void OPEN() {
            loadImageTexture(1, "grey.png");
            loadImage(0, "grey.png"); floodTextureImage(0, 0); LOGall(peekB(0, 9, 9), peekA(0, 9, 9));
        })");
    game.Start();
    Wait();
    EXPECT_EQ(RedOf(1), 90);
    EXPECT_THAT(game.logged, ElementsAre("90 255"));
}

// A large texture shows its preview, until its pixels are wanted and read again.
TEST_F(SlotPictures, DetailsAreReadBesideTheGame) {
    constexpr int side = 600;
    SceneRecord& scene = game.scene;
    ASSERT_TRUE(SetTextureSlotPixels(scene, 1, Plain(side, 70).pixels, side, side));
    SceneTextureSlot& slot = scene.textureSlots[1];
    slot.detailsMode = 1;
    slot.detailsState = 0;
    MakeSlotPreview(slot);
    slot.encodedData = EncodeStoredPicture(*slot.picture.Held());
    slot.picture = ImageBuffer{{}, side, side};
    scene.slotExtras[1].pixelsChanged = false;

    game.Compile(R"(
        vector far; vector near; int frame;
        void OPEN() {
            far.x = 900;
            LOGall(processAddedTexturesDetails(far, 5), getTexturesDetails(1), getTexturesDetails(9));
            LOGall(processAddedTexturesDetails(near, 5), getTexturesDetails(1));
            LOGall(setTexturesDetails(1, 1), pollAddedTexturesDetails() <= 1);
        }
        void LOOP() {
            if (frame == 1) LOGall(pollAddedTexturesDetails() <= 1, getTexturesDetails(1), peekR(1, 599, 599));
            if (frame == 1) LOGall(setAddedTexturesDetails(0, 0), getTexturesDetails(1));
            frame++;
        })");
    game.Start();
    Wait();
    game.Frames();
    EXPECT_THAT(game.logged, ElementsAre("0 0 -1", "1 0", "0 1", "1 1 70", "1 0"));
}
