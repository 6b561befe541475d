#include "editor/history/undo_history.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <new>

#include "editor/history/done_steps.h"
#include "editor/history/run_edit.h"
#include "editor/projects/tests/editor_fixture.h"
#include "engine/scene/scene_record.h"

namespace {

class UndoHistoryTest : public EditorTest {
protected:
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
    const float x = Scene().worldObjects[0]->vertices[0].x;
    for (int i = 0; i < 5; i++) {
        Shake();
    }
    EXPECT_EQ(UndoStepIds(program).size(), 1u);
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Scene().worldObjects[0]->vertices[0].x, x + 4);
}

TEST_F(UndoHistoryTest, AnEditWithoutMemoryIsRefused) {
    const std::vector<uint8_t> before = SavedBytes();
    Shake([] { throw std::bad_alloc(); });
    EXPECT_NE(TakeMessages().find("not enough memory"), std::string::npos);
    EXPECT_TRUE(SavedBytes() == before);
    EXPECT_TRUE(UndoStepIds(program).empty());
}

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
