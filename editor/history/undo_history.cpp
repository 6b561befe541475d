#include "editor/history/undo_history.h"

#include <algorithm>
#include <bit>
#include <deque>
#include <functional>
#include <new>
#include <optional>
#include <utility>

#include "editor/history/done_steps.h"
#include "editor/history/selection_lines.h"
#include "editor/state/editor_program.h"
#include "editor/state/updated_scene.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/stored_objects.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/textures/stock_textures.h"
#include "engine/edit/textures/texture_numbers.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/outdated_levels.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/snapshots/scene_snapshot.h"
#include "engine/session/game_run.h"
#include "platform/basics/free_memory.h"
#include "platform/basics/hash.h"
#include "platform/jobs/run_in_memory.h"

namespace {

constexpr int nudgesInOneStep = 8;

// The program's share; see CountDoneSteps.
struct DoneSteps {
    int count = 0;
    int withOwnUndo = 0;
};

// The program's share.
struct OpenedSteps {
    int count = 0;
};

struct UndoSlot {
    int id = 0;
    SceneSnapshot before; // shares with the others all that they have in common
    size_t journalLength = 0;
    ReplayedSelection replayed; // by the journal of this length
    std::vector<Vec3> shapePath;
    Vec3 focusOffset; // of the view; commands that put something there set it back
    RestoreOptions restore = {};
    bool changesProject = true, changesShapePath = true, changesFocusOffset = false;
    std::optional<TextureNumbers> bankTexturesBack = {}; // see BankTexturesBack
    bool hasStockAside = false; // pictures of stored objects, while the step is undone
    bool isCommand = false;     // else a drag, or what a dialog does at once
    size_t ownBytes = 0;        // that go with it
    std::vector<std::pair<ObjectId, uint64_t>> unseenShapes = {}; // see HashUnseenShapes
    int number = 0;
    int press = 0; // that it comes from; see EditorInput
};

// A tab's share.
struct UndoHistory {
    std::deque<UndoSlot> slots; // the newest first
    std::optional<UndoSlot> open;
    SceneSnapshot last;    // that was taken
    LevelLooks levels;     // when the last step began
    int nudgeRunCount = 0; // of the moves of vertices in the newest slot
};

UndoHistory& HistoryOf(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<UndoHistory>();
}

bool IsVertexNudge(const SceneRecord& scene, int id) {
    const bool isMove =
        id == CommandId::MoveXPlus || (id >= CommandId::MoveYPlus && id <= CommandId::MoveXMinus);
    return isMove && scene.vertexSelectMode && !scene.multiSelectMode;
}

void PushUndoHistory(UndoHistory& history, UndoSlot slot, bool isVertexNudge) {
    const bool joinsRun = isVertexNudge && history.nudgeRunCount > 0;
    history.nudgeRunCount = isVertexNudge ? (history.nudgeRunCount + 1) % nudgesInOneStep : 0;
    if (joinsRun) {
        history.slots.front().press = slot.press;
        return;
    }
    history.slots.push_front(std::move(slot));
    if (history.slots.size() > maximumUndoDepth) {
        history.slots.pop_back();
    }
}

void NoteDoneStep(EditorProgram& program, bool changesProject) {
    CurrentSession(program).project.hasChanges |= changesProject;
    program.shares.Get<DoneSteps>().count += changesProject ? 1 : 0;
}

size_t BytesOf(const UndoHistory& history) {
    size_t bytes = 0;
    for (const UndoSlot& slot : history.slots) {
        bytes += slot.ownBytes;
    }
    return bytes;
}

// The oldest steps go until all of them take less. Each tab keeps its last one.
bool DropOldSteps(EditorProgram& program, const std::function<bool(size_t bytes)>& isEnough) {
    bool isAnyGone = false;
    while (true) {
        UndoHistory* largest = nullptr; // of those that can spare one
        size_t all = 0, most = 0;
        for (const auto& tab : program.tabs.tabs) {
            UndoHistory& history = tab->session->editor->shares.Get<UndoHistory>();
            const size_t bytes = BytesOf(history);
            all += bytes;
            if (history.slots.size() > 1 && bytes > most) {
                largest = &history;
                most = bytes;
            }
        }
        if (largest == nullptr || isEnough(all)) {
            return isAnyGone;
        }
        largest->slots.pop_back();
        isAnyGone = true;
    }
}

// After a step of the shown tab.
void LimitUndoMemory(EditorProgram& program) {
    UndoHistory& shown = HistoryOf(program);
    shown.slots.front().ownBytes = OwnBytes(shown.slots.front().before, shown.last);
    const size_t limit = program.shares.Get<UndoMemory>().limit;
    DropOldSteps(program, [limit](size_t bytes) { return bytes <= limit; });
}

// When memory has run out. False: there are none to spare.
bool DropHalfOfTheSteps(EditorProgram& program) {
    size_t atFirst = 0;
    return DropOldSteps(program, [&atFirst](size_t bytes) {
        atFirst = std::max(atFirst, bytes);
        return bytes <= atFirst / 2;
    });
}

Workbench& BenchOf(EditorProgram& program) {
    return *CurrentSession(program).workbench;
}

// A held key or stepper goes on with the step that it has made.
bool JoinsLastStep(const UndoHistory& history, const UndoSlot& slot) {
    return slot.press != 0 && !history.slots.empty() && history.slots.front().id == slot.id &&
           history.slots.front().press == slot.press;
}

// What was saved since holds what it has changed.
UndoSlot TakeLastStep(EditorProgram& program) {
    UndoHistory& history = HistoryOf(program);
    UndoSlot slot = std::move(history.slots.front());
    history.slots.pop_front();
    CurrentSession(program).project.hasChanges |= slot.changesProject;
    return slot;
}

// Of the open step.
std::optional<TextureNumbers> TakeBankTexturesBack(EditorProgram& program) {
    return std::exchange(BenchOf(program).shares.Get<BankTexturesBack>().numbers, std::nullopt);
}

void RestoreShapePath(Workbench& bench, const std::vector<Vec3>& path) {
    bench.shapePath = path;
    bench.shapePathSelection.resize(path.size());
}

// Stored objects keep the pictures whose slots get free again, or are taken back.
void KeepPicturesOfStock(EditorProgram& program, UndoSlot& slot) {
    SceneRecord& scene = CurrentScene(program);
    const SceneSnapshot& left = slot.restore.left;
    TextureFlags freed = {}, shown = {};
    for (int i = 0; i < textureSlotCount; i++) {
        const int old = slot.bankTexturesBack ? (*slot.bankTexturesBack)[i] : i;
        const bool cameLater = left.contents != nullptr && !HoldsTexture(left, i);
        freed[i] = scene.textureSlots[i].used &&
                   (cameLater || (IsTextureSlot(old) && !HoldsTexture(slot.before, old)));
    }
    if (std::ranges::find(freed, true) == freed.end()) {
        return;
    }
    MarkStoredTextures(*BenchOf(program).banks, shown);
    for (int i = 0; i < textureSlotCount; i++) {
        slot.hasStockAside |= freed[i] && shown[i];
    }
    PutStockTexturesAside(scene, BenchOf(program), freed);
}

// What is computed from the scene is left to the caller. Can be called again if memory runs out
// before the end of the caller's work.
void GoBackTo(EditorProgram& program, UndoSlot& slot) {
    SceneRecord& scene = CurrentScene(program);
    KeepPicturesOfStock(program, slot);
    RestoreSnapshot(scene, slot.before, slot.restore);
    if (slot.changesShapePath) {
        RestoreShapePath(BenchOf(program), slot.shapePath);
    }
    if (slot.bankTexturesBack) {
        RenumberBanks(*BenchOf(program).banks, *slot.bankTexturesBack);
        slot.bankTexturesBack.reset();
    }
    if (slot.hasStockAside) {
        FindStockTextures(scene, BenchOf(program));
        slot.hasStockAside = false;
    }
    if (slot.changesFocusOffset) {
        CurrentEditor(program).camera.cameraFocusOffset = slot.focusOffset;
    }
    HistoryOf(program).last = slot.before;
    std::vector<std::string>& journal = CurrentEditor(program).operationJournal;
    journal.resize(std::min(journal.size(), slot.journalLength));
    ReplayedSelectionOf(program) = slot.replayed;
    RequestFrame(program);
}

// While he works, the user may look around and go on with a script.
void GoBackWithinWork(EditorProgram& program, UndoSlot& slot) {
    slot.restore.camera = slot.restore.scripts = slot.restore.files = false;
    GoBackTo(program, slot);
}

// An edit that ran out of memory has to be taken back, or nobody could go on. Old steps make room
// for that, and then what is replaced in any case.
void GoBackInMemory(EditorProgram& program, const std::function<void()>& goBack) {
    while (!RunInMemory(goBack)) {
        if (DropHalfOfTheSteps(program)) {
            continue;
        }
        SceneRecord& scene = CurrentScene(program);
        for (auto* table : {&scene.worldObjects, &scene.addedObjects}) {
            for (const auto& object : *table) {
                FreeMemory(object->vertices);
                FreeMemory(object->faces);
                FreeMemory(object->keys);
                object->changed = true;
            }
        }
        goBack();
        return;
    }
}

// Of the selected objects, if all are instances.
std::vector<std::pair<ObjectId, uint64_t>> HashUnseenShapes(SceneRecord& scene) {
    std::vector<std::pair<ObjectId, uint64_t>> shapes;
    const std::vector<ObjectRef> objects = Targets(scene);
    if (AreAllInstances(scene, objects)) {
        for (const ObjectRef object : objects) {
            shapes.emplace_back(StateOf(scene, object).id, HashShape(ObjectOf(scene, object)));
        }
    }
    return shapes;
}

// Their weights and rest shapes are those of a mesh that is gone.
void ResetToolModes(EditorModes& modes) {
    modes.bendAxis = modes.stretchAxis = 0;
    modes.gizmoDragActive = false;
}

// Can be called again if memory runs out before its end.
bool FinishUndoStep(EditorProgram& program, KeepStep keep) {
    UndoHistory& history = HistoryOf(program);
    if (RevokeUnseenStep(program)) { // of a tool; commands ask before
        ShowStatusText(program, instanceMessage);
        return false;
    }
    UndoSlot slot = *std::exchange(history.open, std::nullopt);
    SceneRecord& scene = CurrentScene(program);
    if (!PlaceStockTextures(scene, BenchOf(program))) {
        ShowMessageText(program, allTexturesUsedMessage);
    }
    history.last = TakeSnapshot(scene, slot.before);
    SceneChanges changes = CompareSnapshots(slot.before, history.last);
    MarkChangedMeshes(scene, changes);
    const int droppedLevels = DropOutdatedLevels(scene, history.levels);
    if (DropOutdatedBakedCopies(scene, changes) || droppedLevels > 0) {
        history.last = TakeSnapshot(scene, history.last);
    }
    UpdateEditedScene(program);
    if (droppedLevels > 0) {
        CurrentEditor(program).infoStatusText = "The L.O.D. showed the old shape, and is gone.";
    }
    RequestFrame(program);
    // What an operation selects without a line of its own is written before the next edit.
    if (CurrentEditor(program).operationJournal.size() > slot.journalLength) {
        NoteWrittenSelection(program);
    }
    if (keep == KeepStep::Never) {
        return false;
    }
    // A step that renumbers textures stays by itself.
    slot.bankTexturesBack = BenchOf(program).shares.Get<BankTexturesBack>().numbers;
    const bool joinsLastStep = !slot.bankTexturesBack && JoinsLastStep(history, slot);
    if (joinsLastStep) {
        changes = CompareSnapshots(history.slots.front().before, history.last);
        slot = TakeLastStep(program);
    }
    slot.changesProject = ChangesProject(changes);
    slot.changesShapePath = slot.shapePath != BenchOf(program).shapePath;
    slot.changesFocusOffset =
        slot.isCommand && slot.focusOffset != CurrentEditor(program).camera.cameraFocusOffset;
    if (!slot.changesProject && !slot.changesShapePath && keep != KeepStep::Always) {
        if (joinsLastStep) {
            history.nudgeRunCount = 0; // there and back: the run's step has gone
        }
        return false;
    }
    slot.restore = ChangedByStep(changes, history.last);
    // While he paints, has a dialog open or waits for long work, the user may write scripts.
    if (!slot.isCommand) {
        slot.restore.scripts = slot.restore.files = false;
    }
    const bool changesProject = slot.changesProject;
    const bool isVertexNudge =
        slot.isCommand && !slot.changesShapePath && IsVertexNudge(scene, slot.id);
    if (joinsLastStep) {
        history.slots.push_front(std::move(slot));
        CurrentSession(program).project.hasChanges |= changesProject;
    } else {
        PushUndoHistory(history, std::move(slot), isVertexNudge);
        NoteDoneStep(program, changesProject);
    }
    LimitUndoMemory(program);
    return true;
}

} // namespace

bool CanRecordUndoStep(EditorProgram& program) {
    return program.workerDone && !CurrentSession(program).game->gameRunActive;
}

void RecordUndoStep(EditorProgram& program, int id) {
    if (!CanRecordUndoStep(program)) {
        return;
    }
    CloseUndoStep(program);
    if (id != CommandId::ReplayJournal) { // the lines are replayed as they stand
        WriteObjectSelection(program);
    }
    UndoHistory& history = HistoryOf(program);
    TakeBankTexturesBack(program);
    NoteDetailLevels(CurrentScene(program), history.levels);
    history.last = TakeSnapshot(CurrentScene(program), history.last);
    const EditorState& editor = CurrentEditor(program);
    history.open = {id,
                    history.last,
                    editor.operationJournal.size(),
                    ReplayedSelectionOf(program),
                    BenchOf(program).shapePath,
                    editor.camera.cameraFocusOffset};
    history.open->unseenShapes = HashUnseenShapes(CurrentScene(program));
    history.open->number = ++program.shares.Get<OpenedSteps>().count;
    history.open->press = program.input.press;
}

void RecordCommandStep(EditorProgram& program, int id) {
    RecordUndoStep(program, id);
    if (std::optional<UndoSlot>& open = HistoryOf(program).open) {
        open->isCommand = true;
    }
}

void ReplaceJournal(EditorProgram& program, std::vector<std::string> lines) {
    CloseUndoStep(program);
    for (UndoSlot& slot : HistoryOf(program).slots) {
        slot.journalLength = lines.size();
        slot.replayed = {};
    }
    CurrentEditor(program).operationJournal = std::move(lines);
    ReplayedSelectionOf(program) = {};
}

bool CloseUndoStep(EditorProgram& program, KeepStep keep) {
    std::optional<UndoSlot>& open = HistoryOf(program).open;
    if (!open || !CanRecordUndoStep(program)) {
        return false;
    }
    const UndoSlot begun = *open;
    while (true) {
        try {
            const bool isKept = FinishUndoStep(program, keep);
            TakeBankTexturesBack(program);
            return isKept;
        } catch (const std::bad_alloc&) {
            open = begun;
            if (!DropHalfOfTheSteps(program)) {
                RevokeUndoStep(program);
                ShowMessageText(program, "There is not enough memory for this.");
                return false;
            }
        }
    }
}

void NoteLongStep(EditorProgram& program) {
    if (std::optional<UndoSlot>& open = HistoryOf(program).open) {
        open->isCommand = false;
    }
}

void RevokeUndoStep(EditorProgram& program) {
    UndoHistory& history = HistoryOf(program);
    if (!history.open || !CanRecordUndoStep(program)) {
        return;
    }
    UndoSlot slot = *std::exchange(history.open, std::nullopt);
    slot.bankTexturesBack = TakeBankTexturesBack(program);
    GoBackInMemory(program, [&] {
        GoBackWithinWork(program, slot);
        UpdateEditedScene(program);
    });
}

// The frame brings the scene up to date when the drag has changed it anew.
void RestartUndoStep(EditorProgram& program) {
    if (const std::optional<UndoSlot>& open = HistoryOf(program).open;
        open && CanRecordUndoStep(program)) {
        UndoSlot slot = *open;
        slot.bankTexturesBack = TakeBankTexturesBack(program);
        slot.restore.readsMarkedMeshesOnly = true;
        GoBackInMemory(program, [&] { GoBackWithinWork(program, slot); });
    }
}

void RevokeStepOfPress(EditorProgram& program) {
    CloseUndoStep(program);
    UndoHistory& history = HistoryOf(program);
    const int press = program.input.press;
    if (press != 0 && !history.slots.empty() && history.slots.front().press == press &&
        CanRecordUndoStep(program)) {
        UndoSlot slot = TakeLastStep(program);
        GoBackInMemory(program, [&] {
            GoBackWithinWork(program, slot);
            UpdateEditedScene(program);
        });
        history.nudgeRunCount = 0;
    }
}

bool RevokeUnseenStep(EditorProgram& program) {
    const std::optional<UndoSlot>& open = HistoryOf(program).open;
    if (!open || open->unseenShapes.empty() || !CanRecordUndoStep(program)) {
        return false;
    }
    UpdateEditedScene(program); // meshes that were replaced find their sources again
    SceneRecord& scene = CurrentScene(program);
    const auto isUnseenChange = [&](const std::pair<ObjectId, uint64_t>& shape) {
        const std::optional<ObjectRef> object = FindObjectById(scene, shape.first);
        return object && IsInstance(scene, *object) &&
               HashShape(ObjectOf(scene, *object)) != shape.second;
    };
    if (std::ranges::none_of(open->unseenShapes, isUnseenChange)) {
        return false;
    }
    const SceneChanges changes = CompareSnapshots(open->before, TakeSnapshot(scene, open->before));
    const bool changesOthers = std::ranges::any_of(changes.meshes, [&](ObjectId id) {
        return std::ranges::find(open->unseenShapes, id, &std::pair<ObjectId, uint64_t>::first) ==
               open->unseenShapes.end();
    });
    // Typed lines may do much more beside it.
    if (changesOthers || (open->id == CommandId::TypedLineStep && changes.tables)) {
        return false;
    }
    RevokeUndoStep(program);
    return true;
}

bool IsUndoStepOpen(EditorProgram& program) {
    return HistoryOf(program).open.has_value();
}

int OpenUndoStepNumber(EditorProgram& program) {
    const std::optional<UndoSlot>& open = HistoryOf(program).open;
    return open ? open->number : 0;
}

std::optional<int> OpenUndoStepId(EditorProgram& program) {
    const std::optional<UndoSlot>& open = HistoryOf(program).open;
    return open ? std::optional(open->id) : std::nullopt;
}

bool UndoLastStep(EditorProgram& program) {
    CloseUndoStep(program);
    UndoHistory& history = HistoryOf(program);
    if (history.slots.empty() || !CanRecordUndoStep(program)) {
        return false;
    }
    GoBackInMemory(program, [&] {
        GoBackTo(program, history.slots.front());
        UpdateEditedScene(program);
    });
    NoteDoneStep(program, history.slots.front().changesProject);
    history.slots.pop_front();
    history.nudgeRunCount = 0;
    ResetToolModes(CurrentEditor(program).modes);
    return true;
}

void ResetUndoHistory(EditorProgram& program) {
    UndoHistory& history = HistoryOf(program);
    history = {};
    ReplayedSelectionOf(program) = {};
    // The one whole copy is made now, so that the first edit is as quick as the others.
    history.last = TakeSnapshot(CurrentScene(program), {});
}

int CountDoneSteps(EditorProgram& program) {
    return program.shares.Get<DoneSteps>().count;
}

uint64_t HashShape(const Object3D& mesh) {
    uint64_t hash = HashNumbers(mesh.vertices.size(), mesh.faces.size());
    for (const ObjectVertex& vertex : mesh.vertices) {
        for (const float value : {vertex.x, vertex.y, vertex.z, vertex.u, vertex.v}) {
            hash = HashNumbers(hash, std::bit_cast<uint32_t>(value));
        }
    }
    for (const ObjectFace& face : mesh.faces) {
        hash = HashNumbers(hash, face.n0, face.n1, face.n2);
    }
    return hash;
}

void NoteStepWithOwnUndo(EditorProgram& program) {
    program.shares.Get<DoneSteps>().withOwnUndo++;
}

int CountStepsWithOwnUndo(EditorProgram& program) {
    return program.shares.Get<DoneSteps>().withOwnUndo;
}

SceneSnapshot TakeSnapshotOfTab(Session& session) {
    UndoHistory& history = session.editor->shares.Get<UndoHistory>();
    history.last = TakeSnapshot(*session.scenes->mainScene, history.last);
    return history.last;
}

std::vector<int> UndoStepIds(EditorProgram& program) {
    std::vector<int> ids;
    for (const UndoSlot& slot : HistoryOf(program).slots) {
        ids.push_back(slot.id);
    }
    return ids;
}
