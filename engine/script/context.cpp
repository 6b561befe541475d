#include "engine/script/context.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>

#include "engine/script/arithmetic.h"
#include "engine/script/call.h"
#include "engine/script/frames.h"
#include "engine/script/text_words.h"

namespace {

constexpr int64_t roomInOwnTexts = 256; // behind a literal that a function may lengthen
constexpr int64_t longestLentText = 496;
constexpr size_t mostKeptCells = 512; // of private data, for later calls

// The statement that holds the instruction before this one.
size_t FindLine(const ScriptFunction& function, const ScriptInstruction* next) {
    const auto position = static_cast<int32_t>(next - function.code.data()) - 1;
    const auto behind = std::upper_bound(
        function.lines.begin(), function.lines.end(), position,
        [](int32_t p, const ScriptLine& line) { return p < line.firstInstruction; });
    return behind == function.lines.begin()
               ? 0
               : static_cast<size_t>(behind - function.lines.begin()) - 1;
}

int LineOf(const ScriptFrame& frame, const ScriptInstruction* next) {
    const std::vector<ScriptLine>& lines = frame.function->lines;
    return lines.empty() ? 0 : lines[FindLine(*frame.function, next)].line;
}

// Puts an argument, or what stands for a missing one, into the form that the parameter has.
void BindArgument(ScriptContext& context, const ScriptParameter& parameter,
                  const ScriptArgument* argument, ScriptCell* cells) {
    cells[0] = {};
    cells[1].tag = {0, static_cast<int16_t>(parameter.structIndex), parameter.kind,
                    ScriptTextPlace::Literal};
    const ScriptKind given = argument == nullptr ? ScriptKind::None : argument->cells[1].tag.kind;
    switch (parameter.kind) {
        case ScriptKind::Structure: {
            const int32_t bytes =
                given == ScriptKind::Structure ? StructureBytes(argument->cells) : 0;
            const bool fits = bytes > 0 && bytes >= parameter.byteSize;
            cells[0].pointer =
                fits ? argument->cells[0].pointer : SpareStructure(context, parameter.byteSize);
            cells[1].tag.size = fits ? bytes : parameter.byteSize;
            cells[1].tag.place = ScriptTextPlace::Bytes;
            break;
        }
        case ScriptKind::String:
            if (given == ScriptKind::String) {
                cells[0] = argument->cells[0];
                cells[1] = argument->cells[1];
            }
            break;
        case ScriptKind::Float:
            cells[0].f = given == ScriptKind::Float ? static_cast<float>(argument->cells[0].d) : 0;
            break;
        default:
            cells[0].i = given == ScriptKind::Float ? ToScriptInt(argument->cells[0].d) : 0;
    }
}

// The arguments of a function declared with "...". Returns which are numbers.
uint32_t CopyArguments(std::span<const ScriptArgument> arguments, ScriptCell* cells) {
    uint32_t numbers = 0;
    for (size_t i = 0; i < arguments.size(); i++) {
        std::copy_n(arguments[i].cells, argumentCells, cells + argumentCells * i);
        numbers |= arguments[i].cells[1].tag.kind == ScriptKind::Float ? 1u << i : 0;
    }
    return numbers;
}

double Run(ScriptContext& context, const ScriptFunction& function,
           std::span<const ScriptArgument> arguments) {
    if (context.runDepth == maximumRunDepth) {
        ReportTooDeep(context, function);
        return 0;
    }
    if (context.runDepth > 0 && context.failed) {
        return 0; // the script that got the error calls nothing more
    }
    if (function.isEntry) {
        context.failed = false;
        context.scriptErrorMessage.clear();
        context.scriptErrorFunction.clear();
        context.scriptErrorLine = -1;
    }
    ScriptCell* const cells = context.freeCells;
    const size_t count = std::min<size_t>(arguments.size(), maximumParameters);
    if (cells + argumentCells * maximumParameters >= context.endOfCells) {
        ReportTooDeep(context, function);
        return 0;
    }
    uint32_t numbers = 0;
    if (function.isVariadic) {
        numbers = CopyArguments(arguments.first(count), cells);
    } else {
        for (size_t i = 0; i < function.parameters.size(); i++) {
            BindArgument(context, function.parameters[i], i < count ? &arguments[i] : nullptr,
                         cells + argumentCells * i);
        }
    }
    if (context.runDepth++ == 0) {
        context.state.heap.AddReader(context.textReader);
    }
    double result = 0;
    if (function.callMode == ScriptCallMode::Script) {
        result = RunFunction(context, function, cells);
    } else {
        context.freeCells = cells + argumentCells * maximumParameters;
        const size_t passed = function.isVariadic ? count : function.parameters.size();
        ScriptCall call = {context, context.session,          function,
                           cells,   static_cast<int>(passed), numbers};
        result = function.callMode == ScriptCallMode::Float ? function.floatHandler(call)
                                                            : function.intHandler(call);
    }
    context.freeCells = cells;
    if (--context.runDepth == 0) {
        context.state.heap.RemoveReader(context.textReader);
    }
    return result;
}

OwnedText& AddOwnedText(ScriptContext& context) {
    if (context.ownedTextCount == context.ownedTexts.size()) {
        auto& added = context.ownedTexts.emplace_back(std::make_unique<OwnedText>());
        added->buffer = {0, true, 0, std::make_unique<char[]>(PaddedTextSize(longestLentText))};
    }
    OwnedText& text = *context.ownedTexts[context.ownedTextCount++];
    text.variable.buffer = nullptr;
    return text;
}

// The bytes, then zeros up to the size. Short ones need no heap, which is several times slower.
ScriptBuffer* CopyToBuffer(ScriptContext& context, OwnedText& owner, std::string_view bytes,
                           int64_t size) {
    if (size <= longestLentText) {
        owner.buffer.size = static_cast<int32_t>(size);
        FillText(owner.buffer.bytes.get(), PaddedTextSize(size), bytes);
        return &owner.buffer;
    }
    ScriptBuffer* buffer = context.state.heap.Allocate(size);
    if (buffer != nullptr) {
        std::copy(bytes.begin(), bytes.end(), buffer->bytes.get());
    }
    return buffer;
}

void CopyVariable(ScriptContext& context, const ScriptProgram& program,
                  const ScriptVariable& variable, ScriptData& from, ScriptData& to) {
    const size_t cell = static_cast<size_t>(variable.place) / sizeof(ScriptCell);
    if (variable.kind != ScriptKind::String) {
        std::memcpy(&to.cells[cell], &from.cells[cell],
                    static_cast<size_t>(VariableBytes(program.structs, variable)));
    } else if (const ScriptBuffer* text = LoadBuffer(from.cells[cell]); text != nullptr) {
        to.cells[cell].buffer =
            CopyToBuffer(context, AddOwnedText(context),
                         {text->bytes.get(), static_cast<size_t>(text->size)}, text->size);
    }
}

} // namespace

void InitScriptState(ScriptState& state) {
    state.api = MakeGameScriptApi();
    InitScriptNames(state.names, state.api);
}

void CollectTexts(ScriptContext& context) {
    // In a run inside of another, the handler between them may hold a text.
    if (context.state.heap.HasReleased() && context.runDepth == 1) {
        context.state.heap.Pass(context.textReader);
    }
}

ScriptWait::ScriptWait(ScriptContext& context) : context(context) {
    if (context.runDepth == 1) {
        context.state.heap.RemoveReader(context.textReader);
    }
}

ScriptWait::~ScriptWait() {
    if (context.runDepth == 1) {
        context.state.heap.AddReader(context.textReader);
    }
}

void PrintScriptDebug(const ScriptState& state, std::string_view line) {
    if (state.log) {
        state.log(line);
    } else {
        std::fprintf(stderr, "%.*s\n", static_cast<int>(line.size()), line.data());
    }
}

ScriptContext::ScriptContext(ScriptState& state, Session* session)
    : state(state),
      cells(std::make_unique_for_overwrite<ScriptCell[]>(contextCells)),
      frames(std::make_unique_for_overwrite<ScriptFrame[]>(maximumCallDepth + 1)) {
    this->session = session;
    frames[0] = {};
    frame = frames.get();
    lastFrame = frame + maximumCallDepth;
    freeCells = cells.get();
    endOfCells = freeCells + contextCells;
}

ScriptContext::~ScriptContext() = default;

ScriptArgument::ScriptArgument(int32_t value) : ScriptArgument(static_cast<double>(value)) {}
ScriptArgument::ScriptArgument(float value) : ScriptArgument(static_cast<double>(value)) {}

ScriptArgument::ScriptArgument(double value) : cells{} {
    cells[0].d = value;
    cells[1].tag = {0, -1, ScriptKind::Float, ScriptTextPlace::Literal};
}

ScriptArgument::ScriptArgument(float* values, int count) : cells{} {
    cells[0].pointer = values;
    cells[1].tag = {4 * count, -1, ScriptKind::Structure, ScriptTextPlace::Bytes};
}

ScriptArgument::ScriptArgument(std::string_view literal) : cells{} {
    cells[0].pointer = const_cast<char*>(literal.data());
    cells[1].tag = {static_cast<int32_t>(literal.size()), -1, ScriptKind::String,
                    ScriptTextPlace::Literal};
}

ScriptArgument::ScriptArgument(const ScriptCall& call, int argument) : cells{} {
    if (argument < call.count) {
        std::copy_n(call.cells + argumentCells * argument, argumentCells, cells);
        if ((call.numbers >> argument & 1) != 0) {
            cells[1].tag = {0, -1, ScriptKind::Float, ScriptTextPlace::Literal};
        }
    }
}

int32_t RunScriptFunction(ScriptContext& context, const ScriptFunction& function,
                          std::span<const ScriptArgument> arguments) {
    return ToScriptInt(Run(context, function, arguments));
}

float RunScriptFunctionFloat(ScriptContext& context, const ScriptFunction& function,
                             std::span<const ScriptArgument> arguments) {
    return static_cast<float>(Run(context, function, arguments));
}

void ReportScriptError(ScriptContext& context, std::string message, std::string_view function) {
    if (context.failed) {
        return;
    }
    context.failed = true;
    context.scriptErrorMessage = std::move(message);
    context.scriptErrorFunction = function;
    if (context.RunningFunction() != nullptr) {
        context.scriptErrorLine = LineOf(*context.frame, context.frame->next);
    }
}

// ---- What the interpreter does rarely

[[gnu::flatten]] ScriptData* TakeFunctionData(ScriptContext& context,
                                              const ScriptFunction& function) {
    ScriptData& data = function.data;
    if (!data.inUse.load(std::memory_order_relaxed) &&
        !data.inUse.exchange(true, std::memory_order_acquire)) {
        return &data;
    }
    ScriptData* outer = nullptr;
    for (const ScriptFrame* frame = context.frame; frame->function != nullptr && outer == nullptr;
         frame--) {
        outer = frame->function == &function ? frame->data : nullptr;
    }
    if (context.privateCells + data.cells.size() > maximumPrivateCells) {
        return nullptr;
    }
    context.privateCells += data.cells.size();
    if (context.privateDataCount == context.privateData.size()) {
        context.privateData.push_back(std::make_unique<ScriptData>());
    }
    ScriptData& copy = *context.privateData[context.privateDataCount++];
    copy.cells.assign(data.cells.size(), ScriptCell{});
    for (const ScriptVariable& variable : function.variables) {
        if (IsFrameScalar(variable.kind)) {
            continue;
        }
        if (outer == nullptr) {
            ResetVariable(*function.program, variable, copy);
        } else {
            CopyVariable(context, *function.program, variable, *outer, copy);
        }
    }
    return &copy;
}

void CleanUpFrame(ScriptContext& context, const ScriptFrame& frame) {
    if (frame.data == &frame.function->data) {
        frame.data->inUse.store(false, std::memory_order_release);
    } else if (frame.data != nullptr) {
        ReleaseTexts(context.state.heap, frame.function->variables, *frame.data);
        context.privateCells -= frame.data->cells.size();
        context.privateDataCount--;
        if (frame.data->cells.size() > mostKeptCells) {
            frame.data->cells = std::vector<ScriptCell>();
        }
    }
    while (context.ownedTextCount > frame.ownedTexts) {
        context.state.heap.Release(context.ownedTexts[--context.ownedTextCount]->variable.buffer);
    }
}

[[gnu::flatten]] void OwnText(ScriptContext& context, ScriptCell* argument) {
    if (argument[1].tag.place != ScriptTextPlace::Literal) {
        return;
    }
    const std::string_view text = ViewText(TextOfArgument(argument));
    OwnedText& owned = AddOwnedText(context);
    owned.variable.buffer =
        CopyToBuffer(context, owned, text, static_cast<int64_t>(text.size()) + roomInOwnTexts);
    argument[0].pointer = &owned.variable;
    argument[1].tag.place = ScriptTextPlace::Variable;
}

void ReportTooDeep(ScriptContext& context, const ScriptFunction& function) {
    ReportScriptError(context, "Too many functions call each other.", function.name);
}

bool ContinueLoop(ScriptContext& context) {
    context.roundsUntilPoll = context.isParallel ? parallelRoundsBetweenPolls : roundsBetweenPolls;
    context.roundsLeft -= context.roundsUntilPoll;
    CollectTexts(context);
    if (context.stopRequested || context.roundsLeft < 0) {
        ReportScriptError(context, "Stopped.", context.frame->function->name);
        return false;
    }
    return true;
}

namespace {

bool Tolerate(ScriptContext& context, const ScriptInstruction& instruction,
              std::string_view message) {
    context.frame->next = &instruction + 1;
    const std::string& function = context.frame->function->name;
    if (context.state.badIndexIsError) {
        ReportScriptError(context, std::string(message), function);
        return false;
    }
    if (context.lastBadIndex != &instruction) { // once, and again after another one
        context.lastBadIndex = &instruction;
        const int line = LineOf(*context.frame, context.frame->next);
        PrintScriptDebug(context.state,
                         function + "[" + std::to_string(line) + "]: " + std::string(message));
    }
    return true;
}

} // namespace

bool TolerateBadIndex(ScriptContext& context, const ScriptInstruction& instruction) {
    return Tolerate(context, instruction, "Indices are overpassing array boundary.");
}

bool TolerateMissingText(ScriptContext& context, const ScriptInstruction& instruction) {
    return Tolerate(context, instruction, "Pointer is invalid.");
}

void* SpareStructure(ScriptContext& context, int64_t bytes) {
    auto& spare = context.spareStructure;
    const size_t cells = static_cast<size_t>(bytes) / sizeof(ScriptCell) + 1;
    if (spare.empty() || spare.back().size() < cells) {
        spare.emplace_back(std::bit_ceil(cells)); // so that there are few: all of them stay
    }
    std::memset(spare.back().data(), 0, cells * sizeof(ScriptCell));
    return spare.back().data();
}

void StopFunction(ScriptContext& context, const ScriptInstruction* next) {
    const ScriptFunction& function = *context.frame->function;
    context.scriptErrorFunction = function.name;
    // A function whose last statement failed ends like any other.
    const size_t statement = FindLine(function, next) + 1;
    if (statement < function.lines.size()) {
        PrintScriptDebug(context.state, function.name + "[" + std::to_string(statement) +
                                            "]: " + context.scriptErrorMessage);
    }
}
