#include "editor/viewport/face_painting.h"

#include <gtest/gtest.h>

// A triangle over half of the picture. The others name a free slot, none, or aren't marked.
TEST(FacePainting, PaintsMarkedFacesAndKeepsWhatWasThere) {
    constexpr int size = 8;
    SceneTextures textures;
    SceneTextureSlot& slot = textures.textureSlots[2];
    ASSERT_TRUE(CreateImage(slot.picture.Edit(), size, size));
    FillImageAlpha(slot.picture.Edit(), 50);
    slot.used = true;
    const std::vector<uint8_t> old = slot.picture->pixels;

    Object3D object;
    object.vertices.resize(4);
    object.vertices[1].u = 1;
    object.vertices[2].v = 1;
    object.vertices[3].u = object.vertices[3].v = -1e30f; // far outside
    object.faces.resize(5);
    for (const auto& [face, texture, mark] :
         {std::array{0, 2, 1}, {1, 3, 1}, {2, 1023, 1}, {3, 2, 0}}) {
        object.faces[face].n1 = 1;
        object.faces[face].n2 = face == 0 ? 2 : 3;
        object.faces[face].nt = static_cast<int16_t>(texture);
        object.faces[face].mark = static_cast<int16_t>(mark);
    }
    object.faces[4].nt = -1;

    const std::vector<PaintedRegion> regions = PaintSelectedFaces(object, textures, {1, 0.5f, 0});
    const auto red = [&](int x, int y) { return slot.picture->pixels[4 * (y * size + x)]; };
    EXPECT_EQ(red(0, 0), 255);
    EXPECT_EQ(red(6, 0), 255);
    EXPECT_EQ(red(1, 5), 255);
    EXPECT_EQ(red(6, 6), 0);
    EXPECT_EQ(slot.picture->pixels[1], 127);
    EXPECT_EQ(slot.picture->pixels[3], 50);
    ASSERT_EQ(regions.size(), 1u);
    EXPECT_EQ(regions[0].slot, 2);
    EXPECT_EQ(regions[0].before.pixels, old);

    object.faces[0].n2 = 3;
    PaintSelectedFaces(object, textures, {0, 0, 0});
}
