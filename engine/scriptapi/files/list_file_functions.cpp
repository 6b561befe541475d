// The arrays of lists in a game's own files. All numbers are i32.
//
//     arrays | for each: lists | for each: values | the values

#include "engine/game/linked_lists.h"
#include "engine/scriptapi/files/file_handles.h"

namespace {

// Of things that take four bytes at least.
size_t ReadCount(MemoryReadStream& stream, size_t most) {
    const size_t count = static_cast<uint32_t>(ReadInt32(stream));
    stream.failed |= count > std::min(most, BytesLeft(stream) / sizeof(int32_t));
    return stream.failed ? 0 : count;
}

int32_t WriteLists(ScriptCall& call) {
    FileOrMemoryStream* file = FindFile(call);
    if (file == nullptr) {
        return -1;
    }
    MemoryWriteStream stream;
    WriteInt32(stream, linkedListArrayCount);
    for (const std::vector<IntList>& array : RunShare<LinkedListArrays>(call).arrays) {
        WriteInt32(stream, std::ssize(array));
        for (const IntList& list : array) {
            WriteInt32(stream, std::ssize(list));
            for (const int32_t value : list) {
                WriteInt32(stream, value);
            }
        }
    }
    WriteToFile(*file, stream.bytes);
    return static_cast<int32_t>(stream.bytes.size());
}

// A damaged file leaves the lists as they are.
int32_t ReadLists(ScriptCall& call) {
    FileOrMemoryStream* file = FindFile(call);
    if (file == nullptr) {
        return -1;
    }
    MemoryReadStream& stream = file->reading;
    stream.failed = false;
    std::vector<std::vector<IntList>> arrays(ReadCount(stream, linkedListArrayCount));
    for (std::vector<IntList>& array : arrays) {
        array.resize(ReadCount(stream, mostListsOfArray));
        for (IntList& list : array) {
            list.resize(ReadCount(stream, mostValuesOfList));
            std::ranges::generate(list, [&] { return ReadInt32(stream); });
        }
    }
    if (stream.failed) {
        return -1;
    }
    std::ranges::move(arrays, RunShare<LinkedListArrays>(call).arrays.begin());
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"fileWriteLinkedLists", WriteLists},
    {"fileReadLinkedLists", ReadLists},
};

} // namespace

void BindFilesListFileFunctions(Session& session) {
    BindHandlers(session, handlers);
}
