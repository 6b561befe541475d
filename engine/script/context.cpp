#include "engine/script/context.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>
#include <functional>

#include "engine/script/arithmetic.h"
#include "engine/script/call.h"
#include "engine/script/frames.h"
#include "engine/script/gate.h"
#include "engine/script/parallel.h"
#include "engine/script/text_words.h"

namespace {

constexpr int32_t roomInOwnTexts = 256; // behind a literal that a function may lengthen
constexpr size_t mostKeptCopyBytes = size_t{1} << 24; // for later runs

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

// As the user counts it: without the line of the brace that the program stands in.
int LineOf(const ScriptFrame& frame, const ScriptInstruction* next) {
    const std::vector<ScriptLine>& lines = frame.function->lines;
    return lines.empty() ? 0 : lines[FindLine(*frame.function, next)].line - 1;
}

// Empty: the statement stands in the script itself.
std::string IncludedPlace(const ScriptFrame& frame) {
    const ScriptFunction& function = *frame.function;
    const ScriptLine line =
        function.lines.empty() ? ScriptLine() : function.lines[FindLine(function, frame.next)];
    return line.includedText < 0
               ? ""
               : " In file \"" + function.program->includedTexts[line.includedText] + "\" line " +
                     std::to_string(line.includedLine) + ".";
}

// Empty: it belongs to the project's own script.
std::string SecondaryFileOf(const ScriptFunction& function) {
    const std::string& file = function.program->secondaryFile;
    return file.empty() ? "" : " SECONDARY FILE [" + file + "]";
}

// What an argument of an earlier call points at may be gone.
bool IsAlive(const ScriptProgram& program, const ScriptCell* argument) {
    const auto* const start = static_cast<const char*>(argument[0].pointer);
    const ScriptTag tag = argument[1].tag;
    const bool isVariable =
        tag.kind == ScriptKind::String && tag.place == ScriptTextPlace::Variable;
    const int64_t bytes = isVariable ? sizeof(ScriptCell) : tag.size;
    const auto holds = [&](const ScriptData& data) {
        const auto* const first = reinterpret_cast<const char*>(data.cells.data());
        const auto* const end = first + data.cells.size() * sizeof(ScriptCell);
        return std::less_equal<>()(first, start) && std::less<>()(start, end) &&
               bytes <= end - start;
    };
    const auto isIn = [&](const auto& function) {
        return function != nullptr &&
               (holds(function->data) ||
                std::ranges::any_of(function->texts,
                                    [&](const std::string& text) { return text.data() == start; }));
    };
    return start != nullptr &&
           (holds(program.data) || isIn(program.OPEN) || isIn(program.LOOP) ||
            isIn(program.CLOSE) || std::ranges::any_of(program.functions, isIn));
}

// A parameter that gets no argument stays as it was, in functions that remember it. False: it is
// not known.
bool BindKeptArgument(const ScriptFunction& function, size_t parameter, ScriptCell* cells) {
    if (function.keptArguments.empty()) {
        return false;
    }
    const ScriptCell* const kept = &function.keptArguments[argumentCells * parameter];
    const ScriptKind kind = function.parameters[parameter].kind;
    if ((kind == ScriptKind::String || kind == ScriptKind::Structure) &&
        !IsAlive(*function.program, kept)) {
        return false;
    }
    std::copy_n(kept, argumentCells, cells);
    return true;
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
           std::span<const ScriptArgument> arguments, bool wantsWhole) {
    if (context.runDepth == maximumRunDepth) {
        ReportTooDeep(context, function);
        return 0;
    }
    const ScriptVisit visit(context, function);
    if (context.runDepth > 0 && context.failed) {
        return 0; // the script that got the error calls nothing more
    }
    if (function.isEntry) {
        ClearScriptError(context);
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
            ScriptCell* const place = cells + argumentCells * i;
            // Parallel functions don't keep arguments either, as others write them meanwhile.
            if (i < count || context.isParallel || !BindKeptArgument(function, i, place)) {
                BindArgument(context, function.parameters[i], i < count ? &arguments[i] : nullptr,
                             place);
            }
        }
    }
    const ScriptRunScope scope(context);
    if (context.runDepth++ == 0) {
        context.state.heap.AddReader(context.textReader);
    }
    double result = 0;
    if (function.callMode == ScriptCallMode::Script) {
        context.wantsWhole = wantsWhole;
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
        if (context.copyBytes > mostKeptCopyBytes) {
            context.privateData.clear();
            context.ownedTexts.clear();
            context.copyBytes = 0;
        }
    }
    return result;
}

// ---- The copies that calls have. Only the first call that gets so far needs new memory.

bool CountCopyBytes(ScriptContext& context, size_t bytes) {
    const bool fits = context.copyBytes + bytes <= maximumCopyBytes;
    context.copyBytes += fits ? bytes : 0;
    return fits;
}

[[gnu::cold, gnu::noinline]] bool MakeRoomForText(ScriptContext& context, size_t room) {
    if (context.ownedTextCount == context.ownedTexts.size()) {
        context.ownedTexts.push_back(std::make_unique<OwnedText>());
    }
    OwnedText& text = *context.ownedTexts[context.ownedTextCount];
    if (!CountCopyBytes(context, room - text.room)) {
        return false;
    }
    text.buffer.bytes = std::make_unique_for_overwrite<char[]>(room);
    text.room = room;
    return true;
}

// The caller fills its buffer, the padding included. Null: the copies take too much memory.
OwnedText* AddOwnedText(ScriptContext& context, int32_t size) {
    const size_t index = context.ownedTextCount, room = PaddedTextSize(size);
    if ((index == context.ownedTexts.size() || context.ownedTexts[index]->room < room) &&
        !MakeRoomForText(context, room)) {
        return nullptr;
    }
    OwnedText& text = *context.ownedTexts[index];
    text.variable.buffer = nullptr;
    text.buffer.size = size;
    context.ownedTextCount++;
    return &text;
}

[[gnu::cold, gnu::noinline]] bool MakeRoomForData(ScriptContext& context, size_t cells) {
    if (context.privateDataCount == context.privateData.size()) {
        context.privateData.push_back(std::make_unique<ScriptData>());
    }
    ScriptData& data = *context.privateData[context.privateDataCount];
    if (!CountCopyBytes(context, (cells - data.cells.size()) * sizeof(ScriptCell))) {
        return false;
    }
    data.cells = std::vector<ScriptCell>(cells);
    return true;
}

// The count is a multiple of 8, and not 0. Without the C library a short call of itself takes a
// tenth less time.
void CopyBytes(void* target, const void* source, size_t count) {
    const auto copyEnds = [&](size_t bytes) {
        std::memcpy(target, source, bytes);
        std::memcpy(static_cast<char*>(target) + count - bytes,
                    static_cast<const char*>(source) + count - bytes, bytes);
    };
    if (count < 16) {
        copyEnds(8);
    } else if (count <= 32) {
        copyEnds(16);
    } else {
        std::memcpy(target, source, count);
    }
}

// These two return false when the copies take too much memory.
bool CopyData(ScriptContext& context, const ScriptFunction& function, const ScriptData& from,
              ScriptData& to) {
    CopyBytes(to.cells.data(), from.cells.data(), function.data.cells.size() * sizeof(ScriptCell));
    for (const int cell : function.textCells) {
        const ScriptBuffer* text = from.cells[cell].buffer;
        if (text == nullptr) {
            continue;
        }
        OwnedText* owned = AddOwnedText(context, text->size);
        if (owned == nullptr) {
            return false;
        }
        CopyBytes(owned->buffer.bytes.get(), text->bytes.get(), PaddedTextSize(text->size));
        to.cells[cell].buffer = &owned->buffer;
    }
    return true;
}

[[gnu::noinline]] bool SetDeclaredData(ScriptContext& context, const ScriptFunction& function,
                                       ScriptData& data) {
    std::fill_n(data.cells.data(), function.data.cells.size(), ScriptCell{});
    for (const ScriptVariable& variable : function.variables) {
        if (variable.kind == ScriptKind::String && variable.elementCount >= 0) {
            OwnedText* owned = AddOwnedText(context, variable.elementCount);
            if (owned == nullptr) {
                return false;
            }
            FillText(owned->buffer.bytes.get(), PaddedTextSize(variable.elementCount),
                     {reinterpret_cast<const char*>(variable.initialData.data()),
                      variable.initialData.size()});
            data.cells[static_cast<size_t>(variable.place) / sizeof(ScriptCell)].buffer =
                &owned->buffer;
        } else if (!IsFrameScalar(variable.kind)) {
            ResetVariable(*function.program, variable, data);
        }
    }
    return true;
}

// Null: the copies take too much memory.
ScriptData* AddPrivateData(ScriptContext& context, const ScriptFunction& function) {
    const size_t index = context.privateDataCount, cells = function.data.cells.size();
    if ((index == context.privateData.size() || context.privateData[index]->cells.size() < cells) &&
        !MakeRoomForData(context, cells)) {
        return nullptr;
    }
    ScriptData& copy = *context.privateData[index];
    const ScriptFrame* outer = context.frame;
    while (outer->function != &function && outer->function != nullptr) {
        outer--;
    }
    if (outer->function == nullptr ? !SetDeclaredData(context, function, copy)
                                   : !CopyData(context, function, *outer->data, copy)) {
        return nullptr;
    }
    context.privateDataCount++;
    return &copy;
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
    return ToScriptInt(Run(context, function, arguments, true));
}

float RunScriptFunctionFloat(ScriptContext& context, const ScriptFunction& function,
                             std::span<const ScriptArgument> arguments) {
    return static_cast<float>(Run(context, function, arguments, false));
}

void KeepArguments(ScriptContext& context, const ScriptFunction& function,
                   std::span<const ScriptArgument> arguments) {
    if (context.isParallel || function.callMode != ScriptCallMode::Script) {
        return;
    }
    function.keptArguments.resize(argumentCells * function.parameters.size());
    for (size_t i = 0; i < std::min(arguments.size(), function.parameters.size()); i++) {
        BindArgument(context, function.parameters[i], &arguments[i],
                     &function.keptArguments[argumentCells * i]);
    }
}

void ReportScriptError(ScriptContext& context, std::string message, std::string_view function) {
    if (context.failed) {
        return;
    }
    context.failed = true;
    context.scriptErrorMessage = std::move(message);
    context.scriptErrorFunction = context.scriptErrorOrigin = function;
    if (context.RunningFunction() != nullptr) { // else it pauses between two runs
        context.state.hasBrokenRun = true;
        context.scriptErrorMessage += IncludedPlace(*context.frame);
        context.scriptErrorLine = LineOf(*context.frame, context.frame->next);
        context.scriptErrorProgram = context.RunningFunction()->program;
    }
}

void ClearScriptError(ScriptContext& context) {
    context.failed = false;
    context.scriptErrorMessage.clear();
    context.scriptErrorFunction.clear();
    context.scriptErrorOrigin.clear();
    context.scriptErrorLine = -1;
    context.scriptErrorProgram = nullptr;
}

ScriptError ErrorOf(const ScriptContext& context) {
    return {context.scriptErrorMessage, context.scriptErrorOrigin, context.scriptErrorLine,
            context.scriptErrorProgram};
}

// ---- What the interpreter does rarely

[[gnu::flatten]] bool TakeFunctionData(ScriptContext& context, ScriptFrame& frame) {
    const ScriptFunction& function = *frame.function;
    const bool isInUse = function.data.inUse.load(std::memory_order_relaxed) ||
                         function.data.inUse.exchange(true, std::memory_order_acquire);
    frame.ownedTexts = context.ownedTextCount;
    frame.data = isInUse ? AddPrivateData(context, function) : &function.data;
    if (frame.data == nullptr) {
        context.ownedTextCount = frame.ownedTexts;
        return false;
    }
    frame.cells[function.dataCell].pointer = frame.data->cells.data();
    return true;
}

void CleanUpFrame(ScriptContext& context, const ScriptFrame& frame) {
    if (frame.data == &frame.function->data) {
        frame.data->inUse.store(false, std::memory_order_release);
    } else if (frame.data != nullptr) {
        for (const int cell : frame.function->textCells) {
            context.state.heap.Release(frame.data->cells[cell].buffer);
        }
        context.privateDataCount--;
    }
    while (context.ownedTextCount > frame.ownedTexts) {
        context.state.heap.Release(context.ownedTexts[--context.ownedTextCount]->variable.buffer);
    }
}

[[gnu::flatten]] bool OwnText(ScriptContext& context, ScriptCell* argument) {
    if (argument[1].tag.place != ScriptTextPlace::Literal) {
        return true;
    }
    const ScriptText text = TextOfArgument(argument);
    OwnedText* owned = AddOwnedText(context, text.size + roomInOwnTexts);
    if (owned == nullptr) {
        context.frame->next = context.frame->function->code.data();
        ReportTooDeep(context, *context.frame->function);
        return false;
    }
    FillText(owned->buffer.bytes.get(), PaddedTextSize(owned->buffer.size),
             {text.data, static_cast<size_t>(text.size)});
    owned->variable.buffer = &owned->buffer;
    argument[0].pointer = &owned->variable;
    argument[1].tag.place = ScriptTextPlace::Variable;
    return true;
}

void ReportTooDeep(ScriptContext& context, const ScriptFunction& function) {
    ReportScriptError(context, "Too many functions call each other.", function.name);
}

float StatementFraction(const ScriptFrame& frame) {
    const size_t count = frame.function->lines.size();
    return count == 0 ? 1
                      : static_cast<float>(FindLine(*frame.function, frame.next) + 1) /
                            static_cast<float>(count);
}

bool ContinueLoop(ScriptContext& context) {
    context.roundsUntilPoll = context.isParallel ? parallelRoundsBetweenPolls : roundsBetweenPolls;
    context.roundsLeft -= context.roundsUntilPoll;
    CollectTexts(context);
    return AttendToOthers(context);
}

namespace {

bool Tolerate(ScriptContext& context, const ScriptInstruction& instruction,
              std::string_view message) {
    context.frame->next = &instruction + 1;
    const ScriptFunction& function = *context.frame->function;
    if (context.state.badIndexIsError) {
        ReportScriptError(context, std::string(message), function.name);
        return false;
    }
    const auto position = static_cast<size_t>(&instruction - function.code.data());
    if (std::atomic_ref(function.isErrorLogged[position]).exchange(1) == 0) {
        const int line = LineOf(*context.frame, context.frame->next);
        PrintScriptDebug(context.state,
                         function.name + "[" + std::to_string(line) + "]: " + std::string(message) +
                             IncludedPlace(*context.frame) + SecondaryFileOf(function));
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
        PrintScriptDebug(context.state, function.name + "[" + std::to_string(statement) + "]: " +
                                            context.scriptErrorMessage + SecondaryFileOf(function));
    }
}
