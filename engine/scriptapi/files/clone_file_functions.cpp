// The clones of the current scene in a game's own files: their number, and a record for each.

#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/files/file_handles.h"

namespace {

constexpr size_t smallestCloneRecord = 280;

// The one list of a record's fields, for the writer and the reader below. Those that a frame finds
// anew are stored, but not taken back.
template <class Fields>
void VisitStoredFields(Clone& clone, Fields& fields) {
    int room = clone.insider;
    bool found = clone.visible, roomIsStale = clone.insiderDirty;
    fields.Plain(clone.position, clone.rotation, clone.scale, clone.insiderTestPosition);
    fields.Bytes(roomIsStale, found);
    fields.Shorts(clone.source);
    fields.Bytes(clone.kind, clone.castShadow);
    fields.Shorts(clone.keyA, clone.keyB);
    fields.Plain(clone.t1);
    fields.Shorts(clone.sndKeyA, clone.sndKeyB);
    fields.Plain(clone.t2, clone.t);
    fields.Bytes(clone.twoAnimations, clone.paletteMode, clone.onGround);
    fields.Shorts(clone.shader, clone.shadowShader);
    for (const ScriptFunction** function :
         {&clone.shaderFunction, &clone.shadowShaderFunction, &clone.preShader,
          &clone.preShaderShadows, &clone.generateFunction, &clone.method}) {
        fields.Function(*function);
    }
    fields.Plain(clone.matrix);
    fields.Pose(clone.palette);
    fields.Shorts(room, clone.deformablePivot, clone.deformable);
    fields.Bytes(clone.visible, found, clone.drawEnviroOn, found, clone.onlyShadow);
    int32_t testsBox = clone.optimizedOcclusion;
    fields.Plain(clone.forceDraw, clone.vsParams, clone.psParams, clone.values, clone.floatValues,
                 clone.param, testsBox, clone.visibilityRadius, clone.boxOffset, clone.height);
    clone.optimizedOcclusion = testsBox != 0;
}

template <class Value>
std::span<uint8_t> BytesOfValue(Value& value) {
    return {reinterpret_cast<uint8_t*>(&value), sizeof value};
}

struct CloneWriter {
    const ScriptProgram& program;
    MemoryWriteStream stream;

    void Plain(auto&... values) { (WriteBytes(stream, BytesOfValue(values)), ...); }
    void Bytes(auto&... values) { (WriteU8(stream, static_cast<int>(values)), ...); }
    void Shorts(auto&... values) { (WriteInt16(stream, values), ...); }
    void Function(const ScriptFunction* function) {
        const auto found =
            std::ranges::find(program.functions, function, &std::unique_ptr<ScriptFunction>::get);
        WriteInt32(stream,
                   found != program.functions.end() ? found - program.functions.begin() : -1);
    }
    void Pose(std::vector<Mat4>& palette) {
        WriteInt32(stream, palette.empty() ? -1 : std::ssize(palette));
        std::ranges::for_each(palette, [&](Mat4& matrix) { Plain(matrix); });
    }
};

struct CloneReader {
    const ScriptProgram& program;
    MemoryReadStream& stream;

    void Plain(auto&... values) { (ReadBytes(stream, BytesOfValue(values)), ...); }
    template <class... Value>
    void Bytes(Value&... values) {
        ((values = static_cast<Value>(ReadU8(stream))), ...);
    }
    void Shorts(auto&... values) { ((values = static_cast<int16_t>(ReadU16(stream))), ...); }
    void Function(const ScriptFunction*& function) {
        const auto index = static_cast<uint32_t>(ReadInt32(stream));
        function = index < program.functions.size() ? program.functions[index].get() : nullptr;
    }
    void Pose(std::vector<Mat4>& palette) {
        const size_t count = ByteCount(ReadInt32(stream));
        stream.failed |= count > BytesLeft(stream) / sizeof(Mat4);
        palette.resize(stream.failed ? 0 : count);
        std::ranges::for_each(palette, [&](Mat4& matrix) { Plain(matrix); });
    }
};

bool HasSource(const SceneRecord& scene, const Clone& clone) {
    const int sources =
        ShowsAddedObject(clone.kind) ? AddedObjectCount(scene) : WorldObjectCount(scene);
    return clone.source >= 0 && clone.source < sources;
}

int32_t WriteClones(ScriptCall& call) {
    FileOrMemoryStream* file = FindFile(call);
    if (file == nullptr) {
        return -1;
    }
    std::vector<Clone>& clones = CurrentScene(call).clones;
    CloneWriter writer = {call.Program()};
    WriteInt32(writer.stream, std::ssize(clones));
    for (Clone& clone : clones) {
        VisitStoredFields(clone, writer);
    }
    WriteToFile(*file, writer.stream.bytes);
    return 1;
}

// A damaged file leaves the clones as they are.
int32_t ReadClones(ScriptCall& call) {
    FileOrMemoryStream* file = FindFile(call);
    if (file == nullptr) {
        return -1;
    }
    SceneRecord& scene = CurrentScene(call);
    CloneReader reader = {call.Program(), file->reading};
    reader.stream.failed = false;
    const size_t count = static_cast<uint32_t>(ReadInt32(reader.stream));
    if (count > maximumClones || count > BytesLeft(reader.stream) / smallestCloneRecord) {
        return -1;
    }
    std::vector<Clone> clones(count);
    for (Clone& clone : clones) {
        VisitStoredFields(clone, reader);
        reader.stream.failed |= clone.kind > CloneKind::KeyedAddedObject ||
                                clone.paletteMode > ClonePose::PlacedPalette;
        clone.source = HasSource(scene, clone) ? clone.source : -1;
    }
    if (reader.stream.failed) {
        return -1;
    }
    scene.clones = std::move(clones);
    return static_cast<int32_t>(count);
}

constexpr ScriptHandler handlers[] = {
    {"fileWriteClonesData", WriteClones},
    {"fileReadClonesData", ReadClones},
};

} // namespace

void BindFilesCloneFileFunctions(Session& session) {
    BindHandlers(session, handlers);
}
