#pragma once

// Small pictures of picture files, kept from one run to the next.
//
// The folder holds, in little-endian numbers:
//   roots.nb       i32 count of files | i32 count of records
//   roots.list     for each file: char path[512] | i32 its size | i32 length of the path | i32
//   record roots.stamps   for each file: i64 when it was changed | u64 hash of its record
//   thumbnails.db  records: i32 width | i32 height | i32 file's width | i32 file's height | RGB
//   pixels
// Old records stay where they are; a damaged or missing one is made anew.

#include <cstdint>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "editor/dialog_kit/file_browser.h"
#include "engine/image/image_buffer.h"

constexpr int thumbnailSize = 72; // both sides, whatever the picture's shape

struct Thumbnail {
    int sourceWidth = 0, sourceHeight = 0;
    std::vector<uint8_t> rgb; // empty: the file is no picture that can be read
};
Thumbnail MakeThumbnail(const ImageBuffer& picture);

struct ThumbnailRoot {
    std::string path;
    int fileSize = 0;
    int recordIndex = 0;
    int64_t changeTime = 0;
    uint64_t recordHash = 0;
};

// Its functions may be called by several threads at once.
class ThumbnailDatabase {
public:
    // Grey: of the heights that the files would give.
    explicit ThumbnailDatabase(std::string folder, bool grey = false);

    // From the folder if the file is as it was then; else it is read, and its thumbnail stored.
    Thumbnail Find(const std::string& path);
    // The lists of files; the pictures themselves are there already.
    void SaveThumbnailIndex();

private:
    void LoadThumbnailIndex();
    Thumbnail ReadRecord(const ThumbnailRoot& root) const;
    void Store(ThumbnailRoot root, const Thumbnail& thumbnail);

    const std::string folder;
    const bool grey;
    std::mutex lock; // of all below
    std::vector<ThumbnailRoot> thumbnailRoots;
    std::unordered_map<std::string, int> places; // of the paths in thumbnailRoots
    int thumbnailRecordCount = 0;
    bool hasChanges = false;
};

// For FileQuestion::thumbnail.
PreviewMaker ThumbnailMaker(std::shared_ptr<ThumbnailDatabase> database);
