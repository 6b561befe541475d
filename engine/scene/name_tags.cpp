#include "engine/scene/name_tags.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <utility>

#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/link_tags.h"
#include "engine/scene/scene_project.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/convert.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

constexpr std::string_view allDigits = "0123456789";
constexpr float lightDistance = 0.4f; // from the object, of lights above and below it
constexpr std::array<float, 6> penumbras = {0.042f, 0.17f, 0.35f, 0.55f, 0.75f, 0.95f};

bool Has(std::string_view text, std::string_view word) {
    return text.find(word) != std::string_view::npos;
}

std::string_view Behind(std::string_view text, std::string_view word) {
    const size_t found = text.find(word);
    return found != std::string_view::npos ? text.substr(found + word.size()) : "";
}

// A line, cut at its first colon.
struct TagLine {
    std::string_view whole, key, value;
    bool hasValue = false;
};

template <typename Use>
void ForEachTag(std::string_view text, Use use) {
    size_t position = 0;
    while (const std::optional<std::string_view> line = NextTextLine(text, position)) {
        const size_t colon = line->find(':');
        const bool hasValue = colon != std::string_view::npos;
        use(TagLine{*line, line->substr(0, colon), hasValue ? line->substr(colon + 1) : "",
                    hasValue});
    }
}

// ---- Words about drawing. Of several in a line the last one in this table counts.

struct DrawWord {
    std::string_view word;
    void (*apply)(AddedObjectState& object);
};

void DrawLast(AddedObjectState& object) {
    object.drawOrder = 1;
}
void DrawFirst(AddedObjectState& object) {
    object.drawOrder = -1;
}
void DrawFlat(AddedObjectState& object) {
    object.drawFlat = true;
}
void DrawFlatAfter(AddedObjectState& object) {
    object.drawFlat = true;
    object.drawOrder = 1;
}
void NoCollide(AddedObjectState& object) {
    object.noCollide = true;
}
void NoLodDraw(AddedObjectState& object) {
    object.lodOff = true;
}
void OnlyShadow(AddedObjectState& object) {
    object.onlyShadow = true;
}

constexpr DrawWord drawWords[] = {
    {"DRAWLAST", DrawLast},     {"DRAWAFTER", DrawLast},     {"NOCOLLIDE", NoCollide},
    {"NOLODDRAW", NoLodDraw},   {"DRAWFIRST", DrawFirst},    {"DRAWBEFORE", DrawFirst},
    {"DRAWFLAT", DrawFlat},     {"ONLYSHADOW", OnlyShadow},  {"DRAWFLATAFTER", DrawFlatAfter},
    {"DRAW LAST", DrawLast},    {"DRAW AFTER", DrawLast},    {"NO COLLIDE", NoCollide},
    {"NO LOD DRAW", NoLodDraw}, {"DRAW FIRST", DrawFirst},   {"DRAW BEFORE", DrawFirst},
    {"DRAW FLAT", DrawFlat},    {"ONLY SHADOW", OnlyShadow}, {"DRAW FLAT AFTER", DrawFlatAfter},
};

// ---- Numbers

// The first whole number without its sign.
std::string_view FirstDigits(std::string_view text) {
    text = text.substr(std::min(text.find_first_of(allDigits), text.size()));
    return text.substr(0, text.find_first_not_of(allDigits));
}

// From the first digit behind the word on: signs in front of it are skipped.
float NumberBehind(std::string_view text, std::string_view word, float valueIfNone) {
    const std::string_view rest = Behind(text, word);
    return ParseFloat(rest.substr(std::min(rest.find_first_of(allDigits), rest.size())),
                      valueIfNone);
}

Vec3 ThreeNumbers(std::string_view text) {
    text = text.substr(std::min(text.find_first_of("0123456789-."), text.size()));
    Vec3 numbers;
    for (float* number : {&numbers.x, &numbers.y, &numbers.z}) {
        const std::optional<double> value = TakeDouble(text);
        if (!value) {
            break;
        }
        *number = static_cast<float>(*value);
    }
    return numbers;
}

// ---- Instances

std::string_view InDoubleQuotes(std::string_view text) {
    const std::string_view quoted = Behind(text, "\"");
    const size_t end = quoted.find('"');
    return end != std::string_view::npos ? quoted.substr(0, end) : "";
}

// The part of the line that begins with the number of its object's source; empty: it has none.
std::string_view SourceNumberText(const TagLine& line) {
    if (Has(line.whole, "IMPOSTORNAME") || !Has(line.key, "IMPOSTOR") ||
        line.key.starts_with("NOIMPOSTORBASED")) {
        return {};
    }
    if (line.hasValue) {
        return line.value;
    }
    return line.key.starts_with("IMPOSTOR") ? Behind(line.key, "IMPOSTOR") : "";
}

bool NamesSource(const TagLine& line) {
    return Has(line.whole, "IMPOSTORNAME") || !SourceNumberText(line).empty();
}

bool NamesLinkedObject(std::string_view line) {
    return std::ranges::any_of(ReadLinkTags(line), &LinkTag::toObject);
}

void RenumberObjects(std::string& text, bool withSources,
                     const std::function<void(int&)>& renumber) {
    if (!(withSources && Has(text, "IMPOSTOR")) && !Has(text, "[")) {
        return;
    }
    std::vector<TextReplacement> replacements;
    ForEachTag(text, [&](const TagLine& line) {
        const bool isLink = NamesLinkedObject(line.whole);
        const std::string_view rest = isLink        ? TextInsideBrackets(line.whole).value_or("")
                                      : withSources ? SourceNumberText(line)
                                                    : "";
        const int object = ParseInt(rest, -1);
        int newObject = object;
        if (object >= 0 && object < maximumSceneObjects) {
            renumber(newObject);
        }
        if (newObject < 0 && object >= 0 && isLink) { // it would end all links behind it
            replacements.push_back({line.whole, ""});
        } else if (newObject != object) {
            replacements.push_back({FirstDigits(rest), std::to_string(newObject)});
        }
    });
    ReplaceParts(text, replacements);
}

// What instances ask about all added objects. Found once for a scene full of them, whose tags
// would else take time by the square of their number.
struct PossibleSources {
    std::unordered_map<std::string_view, int> byName; // the last object of each
    std::vector<bool> hasInstances;

    explicit PossibleSources(const SceneObjects& scene) : hasInstances(scene.addedObjects.size()) {
        for (int i = 0; i < AddedObjectCount(scene); i++) {
            byName[scene.addedObjects[i]->name] = i;
            if (const int source = SourceOfInstance(scene, i); source >= 0) {
                hasInstances[source] = true;
            }
        }
    }
};

// -1: the text names none that exists, or one of the two would be part of a chain.
int FindSource(const SceneObjects& scene, int object, std::optional<PossibleSources>& sources) {
    const std::string_view text = scene.addedObjects[object]->objectText;
    if (!Has(text, "IMPOSTOR")) {
        return -1;
    }
    if (!sources) {
        sources.emplace(scene);
    }
    int source = -1;
    ForEachTag(text, [&](const TagLine& line) {
        if (Has(line.whole, "IMPOSTORNAME")) {
            const std::string_view name = InDoubleQuotes(line.whole);
            const auto found = sources->byName.find(name);
            source = name.empty() || found == sources->byName.end() ? -1 : found->second;
        } else {
            source = ParseInt(SourceNumberText(line), source);
        }
    });
    if (!IsAddedObject(scene, source) || source == object ||
        scene.addedObjects[source]->impostorIndex >= 0 || sources->hasInstances[object]) {
        return -1;
    }
    sources->hasInstances[source] = true;
    return source;
}

// ---- Lights

// Where the light stands in the space of the mesh.
Vec3 AnchorOf(const Object3D& mesh, std::string_view value) {
    Vec3 place;
    if (mesh.vertices.empty()) {
        return place;
    }
    if (Has(value, " TOP")) {
        place = {0, VertexBounds(mesh).min.y - lightDistance, 0};
    }
    if (Has(value, " CENTER")) {
        ObjectVertexCentroid(mesh, place);
    }
    if (Has(value, " BOTTOM")) {
        place = {0, VertexBounds(mesh).max.y + lightDistance, 0};
    }
    return place;
}

// The value without light words leaves no light.
AttachedLight ReadLight(const Object3D& mesh, std::string_view value, bool isFirst) {
    AttachedLight light;
    const bool isSpotMap = Has(value, "SPOTMAP");
    const bool isSpotLight = !isSpotMap && Has(value, "SPOTLIGHT");
    if (!isSpotMap && !isSpotLight && !Has(value, "LIGHT")) {
        return light;
    }
    light.kind = isSpotMap ? 666 : isSpotLight ? 1 : 0;
    if (Has(value, " BOTTOM")) {
        light.kind = -light.kind;
    }
    light.notSelf = !Has(value, isSpotMap || isSpotLight ? "SELF" : "SELFLIGHT");
    light.castsShadows = !Has(value, " NO SHADOW");
    light.anchor = Has(value, "BOTTOM") ? 3 : Has(value, "CENTER") ? 2 : Has(value, "TOP") ? 1 : 0;
    light.position = AnchorOf(mesh, value);
    if (!isSpotMap && Has(value, " COORD")) {
        light.position += ThreeNumbers(TextInsideParentheses(value).value_or(""));
        value = Has(value, ")") ? Behind(value, ")") : value;
    }

    const Vec3 color = ThreeNumbers(value);
    light.color = {color.x, color.y, color.z, 1};
    light.range = NumberBehind(value, " RANGE", light.range);
    light.attenuation = 0.5f;
    if (isSpotMap) {
        light.scale = NumberBehind(value, " RAD", NumberBehind(value, " SCALE", 1));
        light.spotMapTexture = TruncateToInt(NumberBehind(value, " NT", noTexture));
    } else {
        light.attenuation = NumberBehind(value, " ATT", light.attenuation);
    }
    light.detail = Has(value, " LOWD")      ? 2
                   : Has(value, " MEDIUMD") ? 1
                   : Has(value, " HIGHD")   ? 0
                                            : 1;
    if (isFirst && !isSpotMap && Has(value, " DISTANT")) {
        light.detail += 8;
    }
    for (int i = 0; i < static_cast<int>(penumbras.size()); i++) {
        if (Has(value, " PENUMBRA" + std::to_string(i))) {
            light.penumbra = penumbras[i];
            light.penumbraClass = i;
        }
    }
    return light;
}

bool DescribesLight(const TagLine& line) {
    return line.hasValue && Has(line.key, "INIT") &&
           (Has(line.value, "LIGHT") || Has(line.value, "SPOTMAP"));
}

// Words of a light's line that AttachedLight doesn't hold apart from others.
std::string OffsetWords(std::string_view value) {
    const size_t start = value.find(" COORD"), end = value.find(')');
    return start != value.npos && end != value.npos && start < end
               ? std::string(value.substr(start + 1, end - start)) + " "
               : "";
}

// With so many decimals, and more where a small number would lose a hundredth of itself.
std::string ShortNumber(float value, int decimals) {
    constexpr int mostDecimals = 9;
    std::string text = FormatFixed(value, decimals);
    while (decimals < mostDecimals &&
           std::abs(ParseFloat(text) - value) > 0.01f * std::abs(value)) {
        text = FormatFixed(value, ++decimals);
    }
    return text;
}

std::string LightTag(const AttachedLight& light, std::string_view oldValue) {
    constexpr std::array anchors = {"", "TOP ", "CENTER ", "BOTTOM "};
    constexpr std::array details = {"HIGHD ", "MEDIUMD ", "LOWD "};
    constexpr int spotMapKind = 666, distantBit = 8;
    const int kind = std::abs(light.kind);
    const bool isSpotMap = kind == spotMapKind;
    std::string text = Joined("INIT : ", light.notSelf ? "" : "SELF",
                              isSpotMap   ? "SPOTMAP "
                              : kind == 1 ? "SPOTLIGHT "
                                          : "LIGHT ",
                              anchors[std::clamp(light.anchor, 0, 3)]);
    if (!isSpotMap) {
        text += OffsetWords(oldValue);
    }
    text += Joined(FormatFixed(light.color.x, 2), " ", FormatFixed(light.color.y, 2), " ",
                   FormatFixed(light.color.z, 2), " RANGE ", ShortNumber(light.range, 2), " ATT ",
                   ShortNumber(light.attenuation, 3), " ");
    if (isSpotMap) {
        text += Joined("NT ", light.spotMapTexture, " RAD ", ShortNumber(light.scale, 3), " ");
    }
    text += Joined(details[std::clamp(light.detail & ~distantBit, 0, 2)], "PENUMBRA",
                   light.penumbraClass);
    for (const char* word : {" NO SHADOW", " DISTANT", " NOTTHIS", " NOT THIS"}) {
        text += Has(oldValue, word) ? word : "";
    }
    return text;
}

// Where some were removed, the last line ends in a line feed, too.
std::string RemoveEmptyLines(std::string_view text) {
    std::string kept;
    size_t position = 0;
    while (const std::optional<std::string_view> line = NextTextLine(text, position)) {
        if (!line->empty()) {
            kept += *line;
            kept += '\n';
        }
    }
    return kept.size() > text.size() ? std::string(text) : kept;
}

std::string JoinLines(const std::vector<std::string>& lines) {
    std::string text;
    for (const std::string& line : lines) {
        text += (&line == lines.data() ? "" : "\n") + line;
    }
    return text;
}

void AddLight(AddedObjectState& state, const Object3D& mesh, std::string_view value) {
    for (AttachedLight& light : state.attachedLights) {
        if (light.attenuation >= 0) {
            continue;
        }
        const bool isFirst = &light == state.attachedLights.data();
        light = ReadLight(mesh, value, isFirst);
        if (isFirst && (Has(value, " NOTTHIS") || Has(value, " NOT THIS"))) {
            state.notThis = true;
        }
        return;
    }
}

void ParseTags(SceneRecord& scene, int object, std::optional<PossibleSources>& sources) {
    Object3D& mesh = *scene.addedObjects[object];
    AddedObjectState& state = scene.addedStates[object];
    static_cast<TaggedAddedState&>(state) = {};
    mesh.impostorIndex = -1;
    mesh.objectText = RemoveEmptyLines(mesh.objectText);
    const std::string_view text = mesh.objectText;

    mesh.impostorIndex = FindSource(scene, object, sources);
    const bool hasOwnLights = mesh.impostorIndex < 0 || Has(text, "NOIMPOSTORBASED");
    const Object3D& litMesh = hasOwnLights ? mesh : *scene.addedObjects[mesh.impostorIndex];
    ForEachTag(text, [&](const TagLine& line) {
        for (const DrawWord& word : drawWords) {
            if (Has(line.key, word.word)) {
                word.apply(state);
            }
        }
        if (Has(line.key, "LOD")) {
            state.lodFactor = NumberBehind(line.whole, "LOD", state.lodFactor);
        }
        if (line.hasValue && Has(line.key, "INIT")) {
            AddLight(state, litMesh, line.value);
        }
    });
}

} // namespace

void ParseObjectNameTags(SceneRecord& scene, int object) {
    if (IsAddedObject(scene, object)) {
        std::optional<PossibleSources> sources;
        ParseTags(scene, object, sources);
    }
}

void ParseAllNameTags(SceneRecord& scene) {
    for (const auto& object : scene.addedObjects) {
        object->impostorIndex = -1;
    }
    std::optional<PossibleSources> sources;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        ParseTags(scene, i, sources);
    }
}

void RenumberSourceTags(std::string& text, const std::function<void(int&)>& renumber) {
    RenumberObjects(text, true, renumber);
}

void RenumberLinkedObjects(std::string& text, const std::function<void(int&)>& renumber) {
    RenumberObjects(text, false, renumber);
}

void RenumberLampTextures(std::string& text, const std::function<void(int&)>& renumber) {
    std::vector<TextReplacement> replacements;
    ForEachTag(text, [&](const TagLine& line) {
        if (!DescribesLight(line) || !Has(line.value, "SPOTMAP")) {
            return;
        }
        const std::string_view digits = FirstDigits(Behind(line.value, " NT"));
        const int texture = ParseInt(digits, -1);
        int newTexture = texture;
        if (texture >= 0) {
            renumber(newTexture);
        }
        if (newTexture != texture) {
            replacements.push_back({digits, std::to_string(newTexture)});
        }
    });
    ReplaceParts(text, replacements);
}

std::string SourceNameInText(std::string_view text) {
    std::string name;
    ForEachTag(text, [&](const TagLine& line) {
        if (Has(line.whole, "IMPOSTORNAME")) {
            name = InDoubleQuotes(line.whole);
        }
    });
    return name;
}

bool AddedTextHasLine(const SceneObjects& scene, int object, std::string_view text) {
    return IsAddedObject(scene, object) && !scene.addedObjects[object]->objectText.empty() &&
           !Has(text, "\n") && Has(scene.addedObjects[object]->objectText, text);
}

TextSubjects SubjectsOfText(std::string_view text) {
    TextSubjects subjects;
    ForEachTag(text, [&](const TagLine& line) {
        if (DescribesLight(line)) {
            subjects.lamps++;
        } else if (!ReadLinkTags(line.whole).empty()) {
            subjects.links++;
        } else if (!line.whole.empty() && !NamesSource(line)) {
            subjects.others++;
        }
    });
    return subjects;
}

std::vector<AttachedLight> ReadLightTags(const Object3D& mesh, std::string_view text) {
    std::vector<AttachedLight> lights;
    ForEachTag(text, [&](const TagLine& line) {
        if (DescribesLight(line)) {
            lights.push_back(ReadLight(mesh, line.value, lights.empty()));
        }
    });
    return lights;
}

void WriteLightTag(std::string& text, int number, const AttachedLight& light) {
    std::vector<std::string> lines;
    int lightCount = 0;
    size_t behindLights = 0;
    bool isWritten = false;
    ForEachTag(text, [&](const TagLine& line) {
        lines.emplace_back(line.whole);
        if (DescribesLight(line)) {
            behindLights = lines.size();
            if (lightCount++ == number) {
                lines.back() = LightTag(light, line.value);
                isWritten = true;
            }
        }
    });
    if (!isWritten) {
        lines.insert(lines.begin() + static_cast<ptrdiff_t>(behindLights), LightTag(light, ""));
    }
    text = JoinLines(lines);
}

void WriteSourceTag(std::string& text, std::string_view tag) {
    std::vector<std::string> lines;
    bool isWritten = false;
    ForEachTag(text, [&](const TagLine& line) {
        if (!NamesSource(line)) {
            lines.emplace_back(line.whole);
        } else if (!std::exchange(isWritten, true)) {
            lines.emplace_back(tag);
        }
    });
    if (!isWritten) {
        lines.emplace_back(tag);
    }
    text = JoinLines(lines);
}

std::string TextWithoutSource(const std::string& text) {
    std::string kept;
    bool isNamed = false;
    ForEachTag(text, [&](const TagLine& line) {
        if (NamesSource(line)) {
            isNamed = true;
        } else {
            kept += line.whole;
            kept += '\n';
        }
    });
    return isNamed ? kept : text;
}

std::string TextWithoutOthers(const std::string& text) {
    std::string alone = TextWithoutSource(text);
    RenumberLinkedObjects(alone, [](int& object) { object = -1; });
    return alone;
}
