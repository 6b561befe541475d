// Drawings as handwritten text.

#include "engine/runtime/recognition/stroke_samples.h"
#include "engine/scriptapi/recognition/patterns.h"

namespace {

// The samples take the place of the first keys.
void BuildSamples(PatternKeys& keys) {
    if (keys.templates.empty()) {
        SymbolTemplates built = BuildSymbolTemplates(keys.probes);
        keys.templates = std::move(built.templates);
        std::ranges::copy(built.signatures, keys.signatures.begin());
    }
}

int32_t ReadText(const ScriptCall& call, std::string_view format) {
    PatternKeys& keys = KeysOf(call);
    BuildSamples(keys);
    const std::vector<StrokeLine> lines = DrawingOf(call, 0);
    const std::string text = RecogniseStrokeText(lines, keys.templates, keys.signatures,
                                                 {format, keys.letterPlausibility, keys.probes});
    if (!lines.empty()) {
        const size_t lastSymbol = FindLastSymbolStart(lines);
        ShowDrawing(call, {lines.begin() + lastSymbol, lines.end()}, StrokeScale::KeepAspect);
    }
    call.SetText(1, text);
    return text.empty() ? 0 : text.back();
}

int32_t ReadCapitals(ScriptCall& call) {
    return ReadText(call, "AZ");
}

int32_t ReadFormatted(ScriptCall& call) {
    return ReadText(call, std::string(call.Text(2)));
}

int32_t SwitchPlausibility(ScriptCall& call) {
    KeysOf(call).letterPlausibility = call.Int(0) != 0;
    return 0;
}

int32_t FindLastSymbol(ScriptCall& call) {
    return FindLastSymbolStart(DrawingOf(call, 0));
}

template <int SymbolLines::*end>
int32_t GetSymbolEnd(ScriptCall& call) {
    const std::vector<SymbolLines> symbols = SplitStrokeSymbols(DrawingOf(call, 0));
    const SymbolLines* symbol = FindElement(call, 1, symbols);
    return symbol != nullptr ? symbol->*end : -1;
}

constexpr ScriptHandler handlers[] = {
    {"patternCompareAlphaNum", ReadCapitals},
    {"patternCompareFormattedAlphaNum", ReadFormatted},
    {"patternAlphaNumProba", SwitchPlausibility},
    {"patternDeleteLastSymbol", FindLastSymbol},
    {"patternAlphaNumSingleStart", GetSymbolEnd<&SymbolLines::begin>},
    {"patternAlphaNumSingleEnd", GetSymbolEnd<&SymbolLines::end>},
};

} // namespace

void BindRecognitionTextPatternFunctions(Session& session) {
    BindHandlers(session, handlers);
}
