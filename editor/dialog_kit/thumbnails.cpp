#include "editor/dialog_kit/thumbnails.h"

#include <algorithm>

#include "engine/image/picture_files.h"
#include "engine/io/memory_stream.h"
#include "platform/basics/hash.h"
#include "platform/files/file_streams.h"
#include "platform/files/growing_files.h"
#include "platform/files/path_names.h"

namespace {

constexpr size_t storedPathSize = 512;
constexpr size_t rootSize = storedPathSize + 3 * sizeof(int32_t);
constexpr size_t stampSize = 2 * sizeof(int64_t);
constexpr int pixelBytes = thumbnailSize * thumbnailSize * 3;
constexpr int recordSize = pixelBytes + 4 * static_cast<int>(sizeof(int32_t));

MemoryReadStream Open(const std::string& folder, const char* name) {
    return {.data = ReadWholeFile(JoinPath(folder, name)).value_or(std::vector<uint8_t>())};
}

int64_t ReadInt64(MemoryReadStream& stream) {
    const uint64_t low = ReadLittleEndian<4>(stream);
    return static_cast<int64_t>(low | uint64_t{ReadLittleEndian<4>(stream)} << 32);
}

// Another number makes all thumbnails anew: for when files are shown in another way than before.
uint64_t HashOfRecord(std::span<const uint8_t> record) {
    constexpr uint64_t version = 1;
    return HashBytes(record) + version;
}

uint8_t BrightnessOf(const uint8_t* pixel) {
    return static_cast<uint8_t>(0.6f * pixel[1] + 0.3f * pixel[0] + 0.1f * pixel[2]);
}

} // namespace

Thumbnail MakeThumbnail(const ImageBuffer& picture) {
    if (picture.pixels.empty()) {
        return {};
    }
    constexpr int fraction = 1024; // of a source column
    Thumbnail thumbnail = {picture.width, picture.height, {}};
    thumbnail.rgb.reserve(pixelBytes);
    const int64_t step = int64_t{picture.width - 1} * fraction / thumbnailSize;
    for (int y = 0; y < thumbnailSize; y++) {
        const int64_t row = int64_t{y} * (picture.height - 1) / thumbnailSize;
        for (int x = 0; x < thumbnailSize; x++) {
            const size_t index = row * picture.width + x * step / fraction;
            if (picture.grey) {
                thumbnail.rgb.insert(thumbnail.rgb.end(), 3, picture.pixels[index]);
                continue;
            }
            const uint8_t* pixel = &picture.pixels[4 * index];
            const int behind = (x / 4 + y / 4) % 2 != 0 ? 160 : 80;
            for (int i = 0; i < 3; i++) {
                thumbnail.rgb.push_back(
                    picture.hasAlpha
                        ? static_cast<uint8_t>(behind + (pixel[i] - behind) * pixel[3] / 255)
                        : pixel[i]);
            }
        }
    }
    return thumbnail;
}

ThumbnailDatabase::ThumbnailDatabase(std::string folder, bool grey)
    : folder(std::move(folder)), grey(grey) {
    LoadThumbnailIndex();
}

void ThumbnailDatabase::LoadThumbnailIndex() {
    MemoryReadStream counts = Open(folder, "roots.nb");
    const int count = ReadInt32(counts);
    const int records = ReadInt32(counts);
    MemoryReadStream list = Open(folder, "roots.list"), stamps = Open(folder, "roots.stamps");
    if (counts.failed || count <= 0 || BytesLeft(list) / rootSize < static_cast<size_t>(count) ||
        BytesLeft(stamps) / stampSize < static_cast<size_t>(count)) {
        return;
    }
    thumbnailRecordCount = records;
    for (int i = 0; i < count; i++) {
        std::vector<uint8_t> path(storedPathSize);
        ReadBytes(list, path);
        ThumbnailRoot root;
        root.fileSize = ReadInt32(list);
        const int length = ReadInt32(list);
        root.recordIndex = ReadInt32(list);
        root.changeTime = ReadInt64(stamps);
        root.recordHash = static_cast<uint64_t>(ReadInt64(stamps));
        if (length <= 0 || length >= static_cast<int>(storedPathSize)) {
            continue;
        }
        root.path.assign(path.begin(), path.begin() + length);
        places[root.path] = static_cast<int>(thumbnailRoots.size());
        thumbnailRoots.push_back(std::move(root));
    }
}

Thumbnail ThumbnailDatabase::ReadRecord(const ThumbnailRoot& root) const {
    FileReader file(JoinPath(folder, "thumbnails.db"));
    std::vector<uint8_t> bytes(recordSize);
    if (!file.IsOpen() ||
        !file.ReadAt(int64_t{recordSize} * root.recordIndex, bytes.data(), bytes.size()) ||
        HashOfRecord(bytes) != root.recordHash) {
        return {};
    }
    MemoryReadStream record = {.data = std::move(bytes)};
    const int width = ReadInt32(record), height = ReadInt32(record);
    Thumbnail thumbnail;
    thumbnail.sourceWidth = ReadInt32(record);
    thumbnail.sourceHeight = ReadInt32(record);
    if (width == thumbnailSize && height == thumbnailSize) {
        thumbnail.rgb = ReadBytesAlloc(record, pixelBytes);
    }
    return thumbnail;
}

void ThumbnailDatabase::Store(ThumbnailRoot root, const Thumbnail& thumbnail) {
    MemoryWriteStream record;
    for (const int number :
         {thumbnailSize, thumbnailSize, thumbnail.sourceWidth, thumbnail.sourceHeight}) {
        WriteInt32(record, number);
    }
    WriteBytes(record, thumbnail.rgb);
    const std::optional<int64_t> place =
        AppendToFile(JoinPath(folder, "thumbnails.db"), record.bytes);
    if (!place || *place % recordSize != 0) {
        return; // a full disk or a file that was cut: it is only a cache
    }
    root.recordIndex = static_cast<int>(*place / recordSize);
    root.recordHash = HashOfRecord(record.bytes);

    const std::lock_guard hold(lock);
    thumbnailRecordCount = std::max(thumbnailRecordCount, root.recordIndex + 1);
    const auto [found, isNew] =
        places.try_emplace(root.path, static_cast<int>(thumbnailRoots.size()));
    if (isNew) {
        thumbnailRoots.push_back(std::move(root));
    } else {
        thumbnailRoots[found->second] = std::move(root);
    }
    hasChanges = true;
}

Thumbnail ThumbnailDatabase::Find(const std::string& path) {
    ThumbnailRoot root = {.path = path,
                          .fileSize = static_cast<int>(FileSize(path).value_or(0)),
                          .changeTime = FileChangeTime(path).value_or(0)};
    ThumbnailRoot stored;
    {
        const std::lock_guard hold(lock);
        if (const auto place = places.find(path); place != places.end()) {
            stored = thumbnailRoots[place->second];
        }
    }
    if (!stored.path.empty() && stored.fileSize == root.fileSize &&
        stored.changeTime == root.changeTime) {
        Thumbnail thumbnail = ReadRecord(stored);
        if (!thumbnail.rgb.empty()) {
            return thumbnail;
        }
    }
    ImageBuffer picture;
    if (!(grey ? LoadHeightsByExtension(path, picture) : LoadImageByExtension(path, picture))) {
        return {};
    }
    Thumbnail thumbnail = MakeThumbnail(picture);
    if (grey) {
        for (size_t i = 0; i < thumbnail.rgb.size(); i += 3) {
            std::fill_n(&thumbnail.rgb[i], 3, BrightnessOf(&thumbnail.rgb[i]));
        }
    }
    if (path.size() < storedPathSize) {
        Store(std::move(root), thumbnail);
    }
    return thumbnail;
}

void ThumbnailDatabase::SaveThumbnailIndex() {
    const std::lock_guard hold(lock);
    if (!hasChanges) {
        return;
    }
    MemoryWriteStream counts, list, stamps;
    WriteInt32(counts, std::ssize(thumbnailRoots));
    WriteInt32(counts, thumbnailRecordCount);
    for (const ThumbnailRoot& root : thumbnailRoots) {
        std::vector<uint8_t> path(root.path.begin(), root.path.end());
        path.resize(storedPathSize);
        WriteBytes(list, path);
        WriteInt32(list, root.fileSize);
        WriteInt32(list, std::ssize(root.path));
        WriteInt32(list, root.recordIndex);
        WriteInt64(stamps, root.changeTime);
        WriteInt64(stamps, static_cast<int64_t>(root.recordHash));
    }
    const auto save = [&](const char* name, const MemoryWriteStream& stream) {
        return SaveWholeFile(JoinPath(folder, name), stream.bytes, Durability::Scratch);
    };
    hasChanges =
        !(save("roots.list", list) && save("roots.stamps", stamps) && save("roots.nb", counts));
}

PreviewMaker ThumbnailMaker(std::shared_ptr<ThumbnailDatabase> database) {
    return [database = std::move(database)](const std::string& path, int) {
        const Thumbnail thumbnail = database->Find(path);
        FilePreview preview;
        if (thumbnail.rgb.empty()) {
            return preview;
        }
        preview.picture = {thumbnailSize, thumbnailSize, {}};
        for (size_t i = 0; i < thumbnail.rgb.size(); i += 3) {
            const uint8_t* pixel = &thumbnail.rgb[i];
            preview.picture.pixels.insert(preview.picture.pixels.end(),
                                          {pixel[0], pixel[1], pixel[2], 255});
        }
        return preview;
    };
}
