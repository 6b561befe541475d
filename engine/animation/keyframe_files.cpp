#include "engine/animation/keyframe_files.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <optional>
#include <utility>

#include "engine/animation/animation_claims.h"
#include "engine/animation/standing_objects.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"
#include "platform/files/files.h"

namespace {

// ---- Writing

void WriteLine(std::string& text, std::string_view tag, std::string_view value) {
    text += '<';
    text += tag;
    text += '>';
    text += value;
    text += "</";
    text += tag;
    text += ">\n";
}

void WriteInt(std::string& text, std::string_view tag, int value) {
    WriteLine(text, tag, std::to_string(value));
}

void WriteNumbers(std::string& text, std::string_view tag, std::initializer_list<float> numbers) {
    std::string value;
    for (const float number : numbers) {
        value += value.empty() ? "" : " ";
        value += FormatFixed(std::isfinite(number) ? number : 0, 5);
    }
    WriteLine(text, tag, value);
}

void WriteVec3(std::string& text, std::string_view tag, const Vec3& v) {
    WriteNumbers(text, tag, {v.x, v.y, v.z});
}

void WriteKey(std::string& text, const WorldObjectKey& key) {
    WriteVec3(text, "POSITION", key.position);
    WriteVec3(text, "ROTATION", key.rotation);
    WriteNumbers(text, "MORPHKEY", {key.bonesKey});
}

void WriteKey(std::string& text, const AddedObjectKey& key) {
    const Quat& q = key.orientation;
    WriteVec3(text, "POSITION", key.position);
    WriteVec3(text, "ROTATION", key.rotation);
    WriteNumbers(text, "QUATERNION", {q.w, q.x, q.y, q.z});
    WriteNumbers(text, "MORPHKEY", {key.morphKey});
}

template <typename Key>
void WriteObject(std::string& text, const ObjectTrack<Key>& object) {
    WriteVec3(text, "STARTPOSITION", object.start.position);
    WriteVec3(text, "STARTROTATION", object.start.rotation);
    for (size_t i = 0; i < object.keys.size(); i++) {
        WriteInt(text, "KEY", static_cast<int>(i));
        WriteKey(text, object.keys[i]);
    }
}

// ---- Reading

// Once something is missing, all that follows reads as zeros.
class ValueReader {
public:
    explicit ValueReader(std::string_view text) : text(text) {}

    bool Failed() const { return failed; }
    // Fails when so many lines can't follow: ask before sizing anything by their number.
    bool HasRoomFor(int lineCount) {
        constexpr size_t shortestLine = 4;
        failed |= lineCount < 0 ||
                  static_cast<size_t>(lineCount) > (text.size() - position) / shortestLine;
        return !failed;
    }

    void SkipLine() { TakeValue(); }
    int ReadInt() {
        std::string_view value = TakeValue();
        const std::optional<int> number = TakeInt(value);
        failed |= !number;
        return failed ? 0 : *number;
    }
    float ReadFloat() {
        std::string_view value = TakeValue();
        return TakeNumber(value);
    }
    Vec3 ReadVec3() {
        std::string_view value = TakeValue();
        Vec3 v;
        for (float* number : {&v.x, &v.y, &v.z}) {
            *number = TakeNumber(value);
        }
        return v;
    }
    Quat ReadQuat() {
        std::string_view value = TakeValue();
        Quat q;
        for (float* number : {&q.w, &q.x, &q.y, &q.z}) {
            *number = TakeNumber(value);
        }
        return q;
    }

private:
    // What stands between the tags of the next line.
    std::string_view TakeValue() {
        const std::string_view line = NextTextLine(text, position).value_or("");
        const size_t start = line.find('>') + 1; // 0: there is none
        const size_t end = line.find('<', start);
        if (start == 0 || end == std::string_view::npos) {
            failed = true;
            return {};
        }
        return line.substr(start, end - start);
    }
    float TakeNumber(std::string_view& value) {
        const float number = static_cast<float>(TakeDouble(value).value_or(NAN));
        failed |= !std::isfinite(number);
        return failed ? 0 : number;
    }

    std::string_view text;
    size_t position = 0;
    bool failed = false;
};

void ReadKey(ValueReader& reader, WorldObjectKey& key) {
    key.position = reader.ReadVec3();
    key.rotation = reader.ReadVec3();
    key.bonesKey = reader.ReadFloat();
}

void ReadKey(ValueReader& reader, AddedObjectKey& key) {
    key.position = reader.ReadVec3();
    key.rotation = reader.ReadVec3();
    key.orientation = reader.ReadQuat();
    key.morphKey = reader.ReadFloat();
}

template <typename Key>
ObjectTrack<Key> ReadObject(ValueReader& reader, int keyCount) {
    ObjectTrack<Key> object;
    object.start.position = reader.ReadVec3();
    object.start.rotation = reader.ReadVec3();
    if (!reader.HasRoomFor(keyCount)) {
        return object;
    }
    object.keys.resize(keyCount);
    for (Key& key : object.keys) {
        reader.SkipLine(); // its number
        ReadKey(reader, key);
        if (reader.Failed()) {
            break;
        }
    }
    return object;
}

// Of a scene with fewer objects only as many are kept.
template <typename Key>
void ReadObjects(ValueReader& reader, std::vector<ObjectTrack<Key>>& objects, int count,
                 int keyCount, size_t sceneCount) {
    for (int i = 0; i < count && !reader.Failed(); i++) {
        reader.SkipLine(); // its number
        ObjectTrack<Key> object = ReadObject<Key>(reader, keyCount);
        if (objects.size() < sceneCount) {
            objects.push_back(std::move(object));
        }
    }
}

// The file doesn't know the last ones: they stay where they started in the old track.
template <typename Key>
void AddMissingObjects(std::vector<ObjectTrack<Key>>& objects,
                       const std::vector<ObjectTrack<Key>>& oldObjects, size_t keyCount) {
    for (size_t i = objects.size(); i < oldObjects.size(); i++) {
        const ObjectPlace& start = oldObjects[i].start;
        objects.push_back({start, std::vector<Key>(keyCount, KeyAt<Key>(start))});
    }
}

} // namespace

// ---- The whole animation

std::string WriteAnimationPath(const KeyframeTrack& track) {
    assert(HasKeysForAll(track)); // or the file couldn't be read again
    const int last = AnimationKeyCount(track);
    std::string text;
    WriteInt(text, "KEY", track.currentKey);
    WriteInt(text, "FRAME", last);
    WriteInt(text, "NBFRAMES", last);
    WriteInt(text, "SPEED", track.animationSpeed);
    for (int key = 0; key <= last; key++) {
        WriteInt(text, "TAG", StaticKeyFlag(track, key));
    }
    WriteInt(text, "NBWORLD", static_cast<int>(track.worldObjects.size()));
    WriteInt(text, "NBADDED", static_cast<int>(track.addedObjects.size()));
    WriteVec3(text, "STARTCAMERA", track.startCamera.eye);
    WriteVec3(text, "STARTTARGET", track.startCamera.target);
    WriteVec3(text, "STARTDECAL", track.startCamera.decal);
    WriteNumbers(text, "STARTZOOM", {track.startCamera.zoom});
    for (size_t i = 0; i < track.cameraKeys.size(); i++) {
        const CameraKey& key = track.cameraKeys[i];
        WriteInt(text, "KEY", static_cast<int>(i));
        WriteVec3(text, "CAMERA", key.eye);
        WriteVec3(text, "TARGET", key.target);
        WriteVec3(text, "DECAL", key.decal);
        WriteNumbers(text, "ZOOM", {key.zoom});
    }
    for (size_t i = 0; i < track.worldObjects.size(); i++) {
        WriteInt(text, "WORLDOBJECT", static_cast<int>(i));
        WriteObject(text, track.worldObjects[i]);
    }
    for (size_t i = 0; i < track.addedObjects.size(); i++) {
        WriteInt(text, "ADDEDOBJECT", static_cast<int>(i));
        WriteObject(text, track.addedObjects[i]);
    }
    text += "END\n";
    return text;
}

bool ReadAnimationPath(KeyframeTrack& track, const AnimatedScene& scene, std::string_view text) {
    ValueReader reader(text);
    KeyframeTrack read;
    const int currentKey = reader.ReadInt();
    reader.SkipLine();
    const int last = reader.ReadInt();
    read.animationSpeed = reader.ReadInt();
    if (last < 0 || last >= maximumAnimationKeys || !reader.HasRoomFor(last + 1)) {
        return false;
    }
    read.currentKey = std::clamp(currentKey, 0, last);
    for (int key = 0; key <= last; key++) {
        const int flag = reader.ReadInt();
        if (static_cast<size_t>(key) < read.staticKeyFlags.size()) {
            read.staticKeyFlags[key] = static_cast<uint8_t>(flag);
        }
    }
    const int worldCount = reader.ReadInt();
    const int addedCount = reader.ReadInt();
    const auto readCamera = [&](CameraKey& key) {
        key.eye = reader.ReadVec3();
        key.target = reader.ReadVec3();
        key.decal = reader.ReadVec3();
        key.zoom = reader.ReadFloat();
    };
    readCamera(read.startCamera);
    read.cameraKeys.resize(last + 1);
    for (CameraKey& key : read.cameraKeys) {
        reader.SkipLine(); // its number
        readCamera(key);
    }
    ReadObjects(reader, read.worldObjects, worldCount, last + 1, scene.worldObjects.size());
    ReadObjects(reader, read.addedObjects, addedCount, last + 1, scene.addedObjects.size());
    if (reader.Failed()) {
        return false;
    }

    FollowObjects(track, scene);
    AddMissingObjects(read.worldObjects, track.worldObjects, read.cameraKeys.size());
    AddMissingObjects(read.addedObjects, track.addedObjects, read.cameraKeys.size());
    track = std::move(read);
    NoteShownPlaces(track, scene);
    return true;
}

bool ExportAnimationPathXml(KeyframeTrack track, const AnimatedScene& scene,
                            std::string_view path) {
    KeepArrangement(track, scene);
    return HasKeys(track) && SaveTextFile(path, WriteAnimationPath(track));
}

AnimationFileResult ImportAnimationPathXml(KeyframeTrack& track, const AnimatedScene& scene,
                                           std::string_view path) {
    const std::optional<std::string> text = ReadTextFile(path);
    if (!text) {
        return AnimationFileResult::NoFile;
    }
    return ReadAnimationPath(track, scene, *text) ? AnimationFileResult::Done
                                                  : AnimationFileResult::Damaged;
}

// ---- One added object

std::string WriteObjectPath(const KeyframeTrack& track, int object) {
    std::string text;
    WriteInt(text, "KEY", track.currentKey);
    WriteInt(text, "NBFRAMES", AnimationKeyCount(track));
    WriteInt(text, "ADDEDOBJECT", object);
    WriteObject(text, track.addedObjects[object]);
    text += "END\n";
    return text;
}

bool ReadObjectPath(KeyframeTrack& track, int object, std::string_view text) {
    ValueReader reader(text);
    reader.SkipLine();
    const int last = reader.ReadInt();
    reader.SkipLine();
    if (last < 0 || last >= maximumAnimationKeys) {
        return false;
    }
    const ObjectTrack<AddedObjectKey> read = ReadObject<AddedObjectKey>(reader, last + 1);
    if (reader.Failed() || read.keys.empty()) {
        return false;
    }
    ObjectTrack<AddedObjectKey>& target = track.addedObjects[object];
    target.start = read.start;
    const size_t first = std::max(track.currentKey, 0);
    for (size_t i = 0; i < read.keys.size() && first + i < target.keys.size(); i++) {
        target.keys[first + i] = read.keys[i];
    }
    return true;
}

bool ExportObjectPathXml(KeyframeTrack track, const AnimatedScene& scene, int object,
                         std::string_view path) {
    KeepArrangement(track, scene);
    return FindObjectKey(track.addedObjects, object, 0) != nullptr &&
           SaveTextFile(path, WriteObjectPath(track, object));
}

AnimationFileResult ImportObjectPathXml(KeyframeTrack& track, const AnimatedScene& scene,
                                        int object, std::string_view path) {
    FollowObjects(track, scene);
    if (FindObjectKey(track.addedObjects, object, 0) == nullptr) {
        return AnimationFileResult::NoObject;
    }
    const std::optional<std::string> text = ReadTextFile(path);
    if (!text) {
        return AnimationFileResult::NoFile;
    }
    return ReadObjectPath(track, object, *text) ? AnimationFileResult::Done
                                                : AnimationFileResult::Damaged;
}
