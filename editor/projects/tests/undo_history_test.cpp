#include "editor/history/undo_history.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <new>
#include <set>
#include <utility>

#include "editor/history/done_steps.h"
#include "editor/history/run_edit.h"
#include "editor/projects/tests/editor_fixture.h"
#include "engine/edit/core/workbench.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
// Of this thread, until one fails. -1: none does.
static thread_local int goodAllocations = -1;

extern "C" void* __libc_malloc(size_t size);
extern "C" void* malloc(size_t size) {
    return goodAllocations >= 0 && goodAllocations-- == 0 ? nullptr : __libc_malloc(size);
}
#endif

namespace {

class UndoHistoryTest : public EditorTest {
protected:
    float FirstX() { return Scene().worldObjects[0]->vertices[0].x; }
    void Shake(const std::function<void()>& then = {}) {
        RunEdit(program, CommandId::PanelStep, [then](Edit& edit) {
            for (ObjectVertex& vertex : edit.scene.worldObjects[0]->vertices) {
                vertex.x += 1;
            }
            if (then) {
                then();
            }
            return Done();
        });
    }
};

} // namespace

TEST_F(UndoHistoryTest, OldStepsMakeRoom) {
    program.shares.Get<UndoMemory>().limit = 1;
    const float x = FirstX();
    for (int i = 0; i < 5; i++) {
        Shake();
    }
    EXPECT_EQ(UndoStepIds(program).size(), 1u);
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(FirstX(), x + 4);
}

TEST_F(UndoHistoryTest, AnEditWithoutMemoryIsRefused) {
    const std::vector<uint8_t> before = SavedBytes();
    Shake([] { throw std::bad_alloc(); });
    EXPECT_NE(TakeMessages().find("not enough memory"), std::string::npos);
    EXPECT_TRUE(SavedBytes() == before);
    EXPECT_TRUE(UndoStepIds(program).empty());
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
// Old steps make room for it.
TEST_F(UndoHistoryTest, AStepStandsOnceWhereverMemoryRunsOut) {
    bool hasFailed = true;
    for (int allocation = 1; hasFailed; allocation++) {
        SCOPED_TRACE(allocation);
        ResetUndoHistory(program);
        for (int i = 0; i < 3; i++) {
            Shake();
        }
        const float x = FirstX();
        RecordUndoStep(program, CommandId::PanelStep);
        Scene().worldObjects[0]->vertices[0].x = x + 1;
        goodAllocations = allocation;
        EXPECT_TRUE(CloseUndoStep(program));
        hasFailed = std::exchange(goodAllocations, -1) < 0;
        EXPECT_TRUE(UndoLastStep(program));
        EXPECT_EQ(FirstX(), x);
        EXPECT_TRUE(UndoLastStep(program));
        EXPECT_EQ(FirstX(), x - 1);
    }
}
#endif

// The edit leaves no room for a second copy of what it has made.
TEST_F(UndoHistoryTest, GoingBackNeedsNoMoreMemoryThanThereWas) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizers bring memory of their own";
#endif
    const std::vector<uint8_t> before = SavedBytes();
    rlimit usual = {};
    ASSERT_EQ(getrlimit(RLIMIT_AS, &usual), 0);
    Shake([&] {
        std::vector<ObjectVertex>& vertices = Scene().worldObjects[0]->vertices;
        vertices.resize((size_t{400} << 20) / sizeof(ObjectVertex));
        size_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        const rlimit tight = {pages * sysconf(_SC_PAGESIZE) + (size_t{16} << 20), usual.rlim_max};
        ASSERT_EQ(setrlimit(RLIMIT_AS, &tight), 0);
        throw std::bad_alloc();
    });
    EXPECT_EQ(setrlimit(RLIMIT_AS, &usual), 0);
    EXPECT_NE(TakeMessages().find("not enough memory"), std::string::npos);
    EXPECT_TRUE(SavedBytes() == before);
}

TEST_F(UndoHistoryTest, ARefusedCommandLeavesTheViewWhereItWas) {
    Vec3& offset = CurrentEditor(program).camera.cameraFocusOffset;
    offset = {1, 2, 3};
    RunEdit(program, CommandId::PanelStep, [&offset](Edit&) {
        offset = {};
        return Refused("No.");
    });
    EXPECT_EQ(offset, Vec3(1, 2, 3));
}

// A stamp isn't part of the project: undo takes its texture out of the project, not from it.
class UndoWithStamp : public UndoHistoryTest {
protected:
    static constexpr int slot = 40;

    std::unique_ptr<Object3D>& Stamp() {
        return CurrentSession(program).workbench->banks->replicateObject;
    }
    void FillSlot(SceneRecord& scene, uint8_t level) {
        ImageBuffer picture;
        ASSERT_TRUE(CreateImage(picture, 4, 4));
        picture.pixels.assign(picture.pixels.size(), level);
        ASSERT_TRUE(TextureImageSet(scene, slot, picture, {}));
    }
    // As the browser of the banks does: that is no step.
    void TakeStamp(uint8_t level) {
        const auto take = [&](Edit& edit) {
            FillSlot(edit.scene, level);
            Stamp() = DuplicateObject3D(*edit.scene.worldObjects[0]);
            Stamp()->faces[0].nt = slot;
            return Done();
        };
        const size_t steps = UndoStepIds(program).size();
        RunEdit(program, CommandId::PanelStep, take, {.keepStep = KeepStep::Never});
        ASSERT_EQ(UndoStepIds(program).size(), steps);
    }
    int LevelOf(int texture) {
        const bool isUsed = IsTextureSlot(texture) && Scene().textureSlots[texture].used;
        return isUsed ? SlotPixels(Scene().textureSlots[texture])->pixels[0] : -1;
    }
    int LevelOfPlacedCopy() {
        RunEdit(program, CommandId::PanelStep, [&](Edit& edit) {
            edit.scene.worldObjects[0]->faces[0].nt = Stamp()->faces[0].nt;
            return Done();
        });
        return LevelOf(Scene().worldObjects[0]->faces[0].nt);
    }
};

TEST_F(UndoWithStamp, ItKeepsAPictureThatComesOutOfTheProject) {
    Shake();
    TakeStamp(90);
    TextureActions& actions = Scene().textureActions;
    std::set<int> shown;
    const ScopedValue keepActions(actions, TextureActions(actions));
    actions.createTexture = [&shown](int texture, auto...) { shown.insert(texture); };
    actions.freeTexture = [&shown](int texture) { shown.erase(texture); };
    actions.textureSlotsChanged = [isShort = true]() mutable {
        if (std::exchange(isShort, false)) {
            throw std::bad_alloc(); // undo begins anew
        }
    };
    ASSERT_TRUE(UndoLastStep(program));
    EXPECT_EQ(LevelOf(slot), -1);
    EXPECT_TRUE(shown.contains(Stamp()->faces[0].nt));
    EXPECT_EQ(LevelOfPlacedCopy(), 90);
}

TEST_F(UndoWithStamp, ItKeepsAPictureWhoseSlotIsTakenBack) {
    FillSlot(Scene(), 10);
    RunEdit(program, CommandId::PanelStep, [](Edit& edit) {
        edit.scene.textureSlots[slot] = {};
        return Done();
    });
    TakeStamp(90);
    ASSERT_TRUE(UndoLastStep(program));
    EXPECT_EQ(LevelOf(slot), 10);
    EXPECT_EQ(LevelOfPlacedCopy(), 90);
}
