// Single pixels and whole pictures of texture slots, and the pictures that a script keeps beside
// them.

#include "engine/game/replaced_pictures.h"
#include "engine/game/run_settings.h"
#include "engine/game/script_images.h"
#include "engine/game/thread_shares.h"
#include "engine/image/jp2.h"
#include "engine/image/png.h"
#include "engine/image/slot_pictures.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_project.h"
#include "engine/scene/texture_pixels.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "engine/scriptapi/arguments/reports.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/textures/slot_jobs.h"
#include "engine/scriptapi/textures/texture_tables.h"
#include "platform/basics/utf8.h"
#include "platform/files/path_names.h"

namespace {

constexpr int channelCount = 4;

std::span<uint8_t> TextBytes(const ScriptCall& call, int argument) {
    const std::span<char> text = NamedText(call, argument);
    return {reinterpret_cast<uint8_t*>(text.data()), text.size()};
}

// ---- Single pixels

template <int channel, bool isBump = false>
int32_t Peek(ScriptCall& call) {
    return std::max(ReadTexturePixel(TextureScene(call), {call.Int(0), isBump}, call.Int(1),
                                     call.Int(2), channel),
                    0);
}

// The values of the channels follow the place.
template <int firstChannel, int count, bool isBump = false>
int32_t Poke(ScriptCall& call) {
    const int x = call.Int(1), y = call.Int(2);
    SceneTextureSlot* slot = isBump ? BumpAt(call, 0) : TextureAt(call, 0);
    if (slot == nullptr) {
        return -1;
    }
    if (x < 0 || y < 0 || x >= slot->picture->width || y >= slot->picture->height) {
        return 0;
    }
    ImageBuffer& picture = PixelsToFill(*slot);
    const size_t pixel = static_cast<size_t>(y) * picture.width + x;
    for (int i = 0; i < count && !picture.pixels.empty(); i++) {
        picture.pixels[isBump ? pixel : channelCount * pixel + firstChannel + i] =
            static_cast<uint8_t>(call.Int(3 + i));
    }
    TextureSlotExtra& extra = TextureScene(call).slotExtras[call.Int(0)];
    (isBump ? extra.heightsChanged : extra.pixelsChanged) = true;
    return 0;
}

// ---- All pixels, from and to a string

template <bool isBump>
size_t SizeFrom(const ScriptCall& call) {
    return ByteCount(call.Int(2), call.Int(3), isBump ? 1 : channelCount);
}

template <bool isBump>
SceneTextureSlot* SlotOf(const ScriptCall& call) {
    return isBump ? BumpAt(call, 0) : TextureAt(call, 0);
}

template <bool isBump>
int32_t GetData(ScriptCall& call) {
    if (const SceneTextureSlot* slot = SlotOf<isBump>(call)) {
        CopyAtMost(TextBytes(call, 1), SlotPixels(*slot)->pixels, SizeFrom<isBump>(call));
    }
    return 0;
}

// Shown when the script says so.
template <bool isBump>
int32_t SetData(ScriptCall& call) {
    const std::span<uint8_t> bytes = TextBytes(call, 1);
    SceneTextureSlot* slot = SlotOf<isBump>(call);
    if (slot != nullptr && !bytes.empty()) {
        CopyAtMost(PixelsToFill(*slot).pixels, bytes, SizeFrom<isBump>(call));
    }
    return 0;
}

template <bool isBump>
int32_t Flood(ScriptCall& call) {
    const std::span<const uint8_t> bytes = TextBytes(call, 1);
    const SceneTextureSlot* slot = SlotOf<isBump>(call);
    const size_t size = SizeFrom<isBump>(call);
    if (slot != nullptr && slot->picture->width == call.Int(2) &&
        slot->picture->height == call.Int(3) && bytes.size() >= size) {
        const auto fill = isBump ? FillBump : FillTexture;
        fill(TextureScene(call), call.Int(0), bytes.first(size));
    }
    return 0;
}

// ---- The script's pictures

ImageBuffer* ImageAt(const ScriptCall& call, int argument) {
    ImageBuffer* image = ElementAt(call, argument, RunShare<ScriptImages>(call).scriptImages);
    return image != nullptr && !image->pixels.empty() ? image : nullptr;
}

ImageBuffer* ImageAt(const ScriptCall& call, int argument, bool isGrey) {
    ImageBuffer* image = ImageAt(call, argument);
    return image != nullptr && image->grey == isGrey ? image : nullptr;
}

template <bool isBump>
int32_t FloodImage(ScriptCall& call) {
    const SceneTextureSlot* slot = SlotOf<isBump>(call);
    const ImageBuffer* image = ImageAt(call, 1);
    if (slot == nullptr || image == nullptr || (isBump && !image->grey)) {
        return 0;
    }
    ImageBuffer stretched = *image;
    if (!isBump && stretched.grey) {
        ExpandGreyImage(stretched);
        FillImageAlpha(stretched, 255);
    }
    ImageResizeNearest(stretched, slot->picture->width, slot->picture->height);
    const auto fill = isBump ? FillBump : FillTexture;
    fill(TextureScene(call), call.Int(0), stretched.pixels);
    return 0;
}

// Without a picture in one of these formats the image stays empty.
void Decode(ImageBuffer& image, std::span<const uint8_t> bytes, std::string_view extension) {
    if (extension == "PNG") {
        static_cast<void>(LoadPngFileBytes(bytes, image));
    } else if (extension == "JP2" || extension == "J2K") {
        static_cast<void>(LoadJp2Memory(bytes, image));
    }
}

int32_t LoadImageFile(ScriptCall& call) {
    ImageBuffer* image = FindElement(call, 0, RunShare<ScriptImages>(call).scriptImages);
    if (image == nullptr) {
        return -1;
    }
    *image = {};
    const GameFile file = LoadPath(call, 1);
    const auto bytes = ReadScriptBytes(file);
    if (!bytes) {
        return call.Fail("Error file " + file.path + " not found.");
    }
    Decode(*image, *bytes, FileExtensionUpper(call.Text(1)));
    if (image->pixels.empty()) {
        ReportOnce(*call.session, ToUtf8(call.Text(1)) + " is no PNG or JPEG 2000 picture.");
    }
    return 0;
}

int32_t LoadImageMemory(ScriptCall& call) {
    ImageBuffer* image = FindElement(call, 0, RunShare<ScriptImages>(call).scriptImages);
    if (image == nullptr || NamedVariable(call, 2).kind == ScriptKind::None) {
        return -1;
    }
    *image = {};
    const std::span<const uint8_t> bytes = TextBytes(call, 2);
    Decode(*image, bytes.first(std::min(bytes.size(), ByteCount(call.Int(3)))), call.Text(1));
    return 0;
}

template <int channel, bool isGrey = false>
int32_t GetImagePixel(ScriptCall& call) {
    const ImageBuffer* image = ImageAt(call, 0, isGrey);
    const int x = call.Int(1), y = call.Int(2);
    if (image == nullptr || x < 0 || y < 0 || x >= image->width || y >= image->height) {
        return 0;
    }
    const size_t pixel = static_cast<size_t>(y) * image->width + x;
    return image->pixels[isGrey ? pixel : pixel * channelCount + channel];
}

int32_t CopyImage(ScriptCall& call) {
    const std::span<uint8_t> target = TextBytes(call, 1);
    if (target.empty()) {
        return -1;
    }
    if (const ImageBuffer* image = ImageAt(call, 0)) {
        CopyAtMost(target, image->pixels);
    }
    return 0;
}

int32_t ShowImage(ScriptCall& call) {
    const ImageBuffer* image = ImageAt(call, 0);
    if (image == nullptr) {
        return 0;
    }
    ImageBuffer shown = *image;
    if (shown.grey) {
        ExpandGreyImage(shown);
        FillImageAlpha(shown, 255);
    }
    KeepDeviceTexture(*call.session, call.Int(1));
    CreateTexture(DeviceOf(call), call.Int(1), shown.width, shown.height, shown.pixels, shown.width,
                  shown.height, 0);
    return 0;
}

int32_t FreeImage(ScriptCall& call) {
    if (ImageBuffer* image = ImageAt(call, 0)) {
        *image = {};
    }
    return 0;
}

int32_t IsColourImage(ScriptCall& call) {
    return ImageAt(call, 0, false) != nullptr;
}

template <int ImageBuffer::*side>
int32_t GetImageSide(ScriptCall& call) {
    const ImageBuffer* image = ImageAt(call, 0);
    return image != nullptr ? image->*side : 0;
}

// ---- The noise

constexpr int noiseSide = 256;

template <int channel>
int32_t GetNoise(ScriptCall& call) {
    const int x = call.Int(0), y = call.Int(1);
    const std::vector<uint8_t>& pixels = RunShare<RandomTexture>(call).randomTexturePixels;
    const bool isInside = x >= 0 && y >= 0 && x < noiseSide && y < noiseSide;
    return isInside ? pixels[channelCount * (y * noiseSide + x) + channel] : 0;
}

int32_t ShowNoise(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    KeepDeviceTexture(*call.session, noiseTexture);
    SetRenderState(device, renderNewTextures, withoutMipmaps);
    CreateTextureSquare(device, noiseTexture, noiseSide,
                        RunShare<RandomTexture>(call).randomTexturePixels, noiseSide, 0);
    SetRenderState(device, renderNewTextures, withMipmaps); // of later textures
    return 0;
}

// ---- What getMappingInfos has found

constexpr float ofByte = 1 / 255.0f;

template <int channel>
int32_t GetFoundColour(ScriptCall& call) {
    return ThreadShare<MappingInfos>(call).mappingInfoColor[channel];
}

float GetFoundAlpha(ScriptCall& call) {
    return static_cast<float>(ThreadShare<MappingInfos>(call).mappingInfoColor[3]) * ofByte;
}

int32_t GetFoundColours(ScriptCall& call) {
    const auto& colour = ThreadShare<MappingInfos>(call).mappingInfoColor;
    const auto share = [&colour](int i) { return static_cast<float>(colour[i]) * ofByte; };
    call.SetVector(0, {share(0), share(1), share(2)});
    return 0;
}

int32_t GetFoundPlace(ScriptCall& call) {
    const Vec2 place = ThreadShare<MappingInfos>(call).mappingInfoCoord;
    call.SetVector(0, {place.x, place.y, 0});
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"peekR", Peek<0>},
    {"peekG", Peek<1>},
    {"peekB", Peek<2>},
    {"peekA", Peek<3>},
    {"peekBump", Peek<0, true>},
    {"pokeR", Poke<0, 1>},
    {"pokeG", Poke<1, 1>},
    {"pokeB", Poke<2, 1>},
    {"pokeA", Poke<3, 1>},
    {"pokeRGB", Poke<0, 3>},
    {"pokeRGBA", Poke<0, 4>},
    {"pokeBump", Poke<0, 1, true>},
    {"getDataTexture", GetData<false>},
    {"getDataBump", GetData<true>},
    {"setDataTexture", SetData<false>},
    {"setDataBump", SetData<true>},
    {"floodTexture", Flood<false>},
    {"floodBump", Flood<true>},
    {"floodTextureImage", FloodImage<false>},
    {"floodBumpImage", FloodImage<true>},
    {"loadImage", LoadImageFile},
    {"loadImageMem", LoadImageMemory},
    {"getImageR", GetImagePixel<0>},
    {"getImageG", GetImagePixel<1>},
    {"getImageB", GetImagePixel<2>},
    {"getImageA", GetImagePixel<3>},
    {"getImageGray", GetImagePixel<0, true>},
    {"copyImage", CopyImage},
    {"textureImage", ShowImage, Gate::Device},
    {"freeImage", FreeImage},
    {"typeImage", IsColourImage},
    {"valueImageW", GetImageSide<&ImageBuffer::width>},
    {"valueImageH", GetImageSide<&ImageBuffer::height>},
    {"randomTexture1", GetNoise<0>},
    {"randomTexture2", GetNoise<1>},
    {"randomTextureUpdate", ShowNoise, Gate::Device},
    {"getValueMIR", GetFoundColour<0>},
    {"getValueMIG", GetFoundColour<1>},
    {"getValueMIB", GetFoundColour<2>},
    {"getValueMIA", GetFoundColour<3>},
    {"getValueMIAlpha", GetFoundAlpha},
    {"getValueMIColor", GetFoundColours},
    {"getValueMICoord", GetFoundPlace},
};

} // namespace

void BindTexturesTexturePixelFunctions(Session& session) {
    BindHandlers(session, handlers);
}
