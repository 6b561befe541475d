#include "engine/image/slot_pictures.h"

#include <algorithm>

#include "engine/image/picture_limits.h"

namespace {

// What a picture is read from, and how.
struct PictureSource {
    SharedBytes stored; // held, so no other copy can come to lie at its place
    uint8_t alpha = 0;
    int width = 0, height = 0; // of the slot: projects can be opened with smaller pictures

    bool operator==(const PictureSource& other) const {
        return stored.data() == other.stored.data() && stored.size() == other.stored.size() &&
               alpha == other.alpha && width == other.width && height == other.height;
    }
};

struct FetchedPicture {
    PictureSource source;
    CopyOnWrite<ImageBuffer> picture; // without pixels: the copy is damaged
    int64_t lastFrame = 0;
};

// Any thread uses them.
struct FetchedPictures {
    std::mutex mutex;
    std::vector<FetchedPicture> pictures; // the last used one first
    int64_t frame = 0;
};

FetchedPictures& Fetched() {
    static FetchedPictures fetched;
    return fetched;
}

// Makes the picture the first one. False: it isn't there.
bool FindFetched(std::vector<FetchedPicture>& pictures, const PictureSource& source) {
    const auto found = std::ranges::find(pictures, source, &FetchedPicture::source);
    if (found == pictures.end()) {
        return false;
    }
    std::rotate(pictures.begin(), found, found + 1);
    return true;
}

// The pictures beyond the limits. Some always stay, however large: readers go back and forth.
std::vector<FetchedPicture> TakeOldest(std::vector<FetchedPicture>& pictures) {
    constexpr size_t fewest = 4, most = 64, mostBytes = size_t{256} << 20;
    size_t kept = 0, bytes = 0;
    for (; kept < std::min(pictures.size(), most); kept++) {
        bytes += pictures[kept].picture->pixels.size();
        if (kept >= fewest && bytes > mostBytes) {
            break;
        }
    }
    const auto first = pictures.begin() + static_cast<std::ptrdiff_t>(kept);
    std::vector<FetchedPicture> oldest(std::move_iterator(first),
                                       std::move_iterator(pictures.end()));
    pictures.erase(first, pictures.end());
    return oldest;
}

CopyOnWrite<ImageBuffer> PixelsByNumber(const std::vector<SceneTextureSlot>& slots, int slot) {
    return IsTextureSlot(slot) && slots[slot].used ? SlotPixels(slots[slot])
                                                   : CopyOnWrite<ImageBuffer>();
}

} // namespace

CopyOnWrite<ImageBuffer> SlotPixels(const SceneTextureSlot& slot) {
    if (slot.picture.HoldsPixels() || !HasStoredCopy(slot)) {
        return slot.picture.Held();
    }
    const bool isGrey = slot.picture->grey;
    const bool isJp2 = isGrey ? !slot.jp2Data.empty() : slot.encodedData.empty();
    const PictureSource source = {.stored = isJp2 ? slot.jp2Data : slot.encodedData,
                                  .alpha = isGrey ? uint8_t{0} : AlphaOfOpacity(slot.opacity),
                                  .width = slot.picture->width,
                                  .height = slot.picture->height};
    FetchedPictures& fetched = Fetched();
    {
        const std::lock_guard guard(fetched.mutex);
        if (FindFetched(fetched.pictures, source)) {
            fetched.pictures[0].lastFrame = fetched.frame;
            return fetched.pictures[0].picture;
        }
    }
    ImageBuffer picture;
    if (!(isGrey ? LoadStoredHeights(slot, picture)
                 : LoadStoredPicture(slot, source.alpha, picture))) {
        picture = {.grey = isGrey};
    }
    ReduceImage(picture, source.width, source.height); // not if the slot's size isn't known yet
    const CopyOnWrite<ImageBuffer> read = std::move(picture);
    std::vector<FetchedPicture> oldest; // freed without the lock
    const std::lock_guard guard(fetched.mutex);
    if (!FindFetched(fetched.pictures, source)) { // else another thread was quicker
        fetched.pictures.insert(fetched.pictures.begin(), {source, read, fetched.frame});
        oldest = TakeOldest(fetched.pictures);
    }
    return read;
}

CopyOnWrite<ImageBuffer> TexturePixels(const SceneTextures& textures, int slot) {
    return PixelsByNumber(textures.textureSlots, slot);
}

CopyOnWrite<ImageBuffer> BumpPixels(const SceneTextures& textures, int slot) {
    return PixelsByNumber(textures.bumpSlots, slot);
}

void ForgetPixels() {
    FetchedPictures& fetched = Fetched();
    std::vector<FetchedPicture> pictures; // freed without the lock
    const std::lock_guard guard(fetched.mutex);
    pictures.swap(fetched.pictures);
}

void ForgetIdlePixels() {
    constexpr int64_t idleFrames = int64_t{60} * 60;
    FetchedPictures& fetched = Fetched();
    const std::lock_guard guard(fetched.mutex);
    fetched.frame++;
    std::erase_if(fetched.pictures, [&](const FetchedPicture& one) {
        return fetched.frame - one.lastFrame > idleFrames;
    });
}

const ImageBuffer& SlotPictures::Hold(HeldPictures& held,
                                      const std::vector<SceneTextureSlot>& slots, int slot) {
    static const ImageBuffer none;
    if (!IsTextureSlot(slot) || !slots[slot].used) {
        return none;
    }
    Held& one = held[slot];
    std::call_once(one.isRead, [&] { one.picture = SlotPixels(slots[slot]); });
    return one.picture->pixels.empty() ? none : *one.picture;
}

const ImageBuffer& SlotPictures::operator[](int slot) {
    return Hold(pictures, textures.textureSlots, slot);
}

const ImageBuffer* SlotPictures::operator()(int slot) {
    const ImageBuffer& picture = (*this)[slot];
    return picture.pixels.empty() ? nullptr : &picture;
}

const ImageBuffer& SlotPictures::Heights(int slot) {
    return Hold(heights, textures.bumpSlots, slot);
}
