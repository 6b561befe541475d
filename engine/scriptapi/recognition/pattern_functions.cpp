// Drawings, and keys to compare them with.

#include "engine/runtime/recognition/stroke_samples.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/recognition/patterns.h"
#include "platform/basics/convert.h"
#include "platform/basics/text_numbers.h"
#include "platform/files/files.h"

namespace {

// ---- The drawing: two arrays of vectors. Only their names are kept, since arrays come and go.

struct RegisteredDrawing {
    std::string starts, ends;
};

std::span<const float> VectorsOf(const ScriptCall& call, const std::string& name) {
    const auto value = call.FindScriptVariable(name);
    return value ? FloatsOf(call, *value) : std::span<float>();
}

int32_t RegisterDrawing(ScriptCall& call) {
    RegisteredDrawing& drawing = RunShare<RegisteredDrawing>(call);
    for (const auto [argument, name] : {std::pair{0, &drawing.starts}, {1, &drawing.ends}}) {
        if (!NamedFloats(call, argument).empty()) {
            *name = call.Text(argument);
        }
    }
    return 0;
}

} // namespace

std::vector<StrokeLine> DrawingOf(const ScriptCall& call, int countArgument) {
    const RegisteredDrawing& drawing = RunShare<RegisteredDrawing>(call);
    const std::span<const float> starts = VectorsOf(call, drawing.starts);
    const std::span<const float> ends = VectorsOf(call, drawing.ends);
    const size_t held = std::min({starts.size() / 3, ends.size() / 3, size_t{maximumStrokeLines}});
    std::vector<StrokeLine> lines(std::min<size_t>(std::max(call.Int(countArgument), 0), held));
    for (size_t i = 0; i < lines.size(); i++) {
        const float *start = &starts[3 * i], *end = &ends[3 * i];
        lines[i] = {{start[0], start[1], start[2]}, {end[0], end[1], end[2]}};
    }
    return lines;
}

void ShowDrawing(const ScriptCall& call, std::vector<StrokeLine> lines, StrokeScale scale) {
    NormaliseStrokes(lines, scale);
    auto& shown = ThreadShare<StrokeBuffer>(call).strokeBuffer;
    shown.clear();
    for (const StrokeLine& line : lines) {
        shown.push_back({line.start, line.end});
    }
}

namespace {

// ---- Keys

CrossingSignature MeasureDrawing(const ScriptCall& call) {
    const std::vector<StrokeLine> lines = DrawingOf(call, 1);
    ShowDrawing(call, lines, StrokeScale::Stretched);
    return StrokeCrossingSignature(lines, KeysOf(call).probes, StrokeScale::Stretched);
}

int32_t CalculateKey(ScriptCall& call) {
    const RegisteredDrawing& drawing = RunShare<RegisteredDrawing>(call);
    if (drawing.starts.empty() || drawing.ends.empty()) {
        return 0;
    }
    if (CrossingSignature* key = FindElement(call, 0, KeysOf(call).signatures)) {
        *key = MeasureDrawing(call);
    }
    return 0;
}

int32_t CompareWithKey(ScriptCall& call) {
    const CrossingSignature* key = FindElement(call, 0, KeysOf(call).signatures);
    return key != nullptr ? TruncateToInt(SignatureDistance(MeasureDrawing(call), *key)) : -1;
}

int32_t LoadDigitKeys(ScriptCall& call) {
    PatternKeys& keys = KeysOf(call);
    for (int i = 0; i < digitSampleCount; i++) {
        keys.signatures[i] =
            StrokeCrossingSignature(DigitSample(i), keys.probes, StrokeScale::Stretched);
        keys.affects[i] = static_cast<int16_t>(DigitOfSample(i));
    }
    keys.templates.clear();
    return digitSampleCount;
}

int32_t SetAffect(ScriptCall& call) {
    if (int16_t* affect = FindElement(call, 0, KeysOf(call).affects)) {
        *affect = static_cast<int16_t>(call.Int(1));
    }
    return 0;
}

int32_t GetAffect(ScriptCall& call) {
    const int16_t* affect = FindElement(call, 0, KeysOf(call).affects);
    return affect != nullptr ? *affect : -1;
}

int32_t DescribeKey(ScriptCall& call) {
    if (const CrossingSignature* key = FindElement(call, 0, KeysOf(call).signatures)) {
        std::string text = std::to_string((*key)[0]);
        for (int i = 1; i < 5; i++) {
            text += " " + std::to_string((*key)[i]);
        }
        call.SetText(1, text);
    }
    return 0;
}

int32_t SetProbeCount(ScriptCall& call) {
    PatternKeys& keys = KeysOf(call);
    keys.probes = std::clamp(call.Int(0), 1, maximumPatternProbes);
    keys.templates.clear();
    return 0;
}

int32_t CountCrossings(ScriptCall& call) {
    return CountStrokeCrossings(DrawingOf(call, 0));
}

// ---- The drawing as source text of a key: a file for it, and a line in two lists

bool AppendLine(const ScriptCall& call, std::string_view name, const std::string& line) {
    const std::string path = ScriptPathOf(call, name).path;
    return !path.empty() && SaveTextFile(path, ReadTextFile(path).value_or("") + line);
}

std::string RowOf(const StrokeLine& line) {
    std::string row;
    for (const float value : {line.start.x, line.start.y, line.end.x, line.end.y}) {
        row += (row.empty() ? "{" : ",") + FormatFixed(value, 3);
    }
    return row + "}";
}

int32_t SaveDrawing(ScriptCall& call) {
    std::vector<StrokeLine> lines = DrawingOf(call, 0);
    ShowDrawing(call, lines, StrokeScale::KeepAspect);
    NormaliseStrokes(lines, StrokeScale::KeepAspect);
    const std::string number = std::to_string(call.Int(1));
    const std::string count = std::to_string(lines.size());
    std::string text = "int basedata_" + number + "[2]={ " + std::to_string(call.Int(2)) + ", " +
                       count + " };\nfloat vects_" + number + "[" + count + "][4]={\n";
    for (size_t i = 0; i < lines.size(); i++) {
        text += RowOf(lines[i]) + (i + 1 < lines.size() ? ",\n" : "\n");
    }
    const std::string name = "file_" + number + ".h";
    const std::string path = ScriptPathOf(call, name).path;
    const bool saved = !path.empty() && SaveTextFile(path, text + "};\n") &&
                       AppendLine(call, "fileheader.h", "\t\t#include \"numbs/" + name + "\"\n") &&
                       AppendLine(call, "fileheaderproc.h",
                                  "\t\tregisterkey(" + number + ",basedata_" + number + ",vects_" +
                                      number + ");\n");
    return saved ? 0 : -1;
}

constexpr ScriptHandler handlers[] = {
    {"patternRegister", RegisterDrawing},
    {"patternCalculate", CalculateKey},
    {"patternCompare", CompareWithKey},
    {"patternSetNumbers", LoadDigitKeys},
    {"patternSetAffect", SetAffect},
    {"patternGetAffect", GetAffect},
    {"patternGet", DescribeKey},
    {"patternSetting", SetProbeCount},
    {"patternHasIntersections", CountCrossings},
    {"patternSaveShape", SaveDrawing},
};

} // namespace

void BindRecognitionPatternFunctions(Session& session) {
    BindHandlers(session, handlers);
}
