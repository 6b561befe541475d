#include "editor/history/undo_history.h"

#include <gtest/gtest.h>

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
