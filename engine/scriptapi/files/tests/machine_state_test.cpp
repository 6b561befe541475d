#include "engine/scriptapi/files/machine_state.h"

#include <gtest/gtest.h>

namespace {

TEST(MachineState, OnlyAWholeOneIsRead) {
    const std::vector<StoredVariable> variables = {
        {"a", ScriptKind::Int, {5, 0, 0, 0}},
        {"none", ScriptKind::String},
        {"row", ScriptKind::IntArray, std::vector<uint8_t>(40, 7)}};
    for (const StateForm form : {StateForm::Plain, StateForm::Packed}) {
        const std::vector<uint8_t> bytes = WriteMachineState(variables, form);
        for (size_t size = 0; size <= bytes.size(); size++) {
            MemoryReadStream stream = {std::vector(bytes.begin(), bytes.begin() + size)};
            const auto read = ReadMachineState(stream, form);
            ASSERT_EQ(read.has_value(), size == bytes.size()) << size;
            if (read) {
                ASSERT_EQ(read->size(), 2u);
                EXPECT_EQ(read->back().name, "row");
                EXPECT_EQ(read->back().data, variables.back().data);
            }
        }
    }
}

} // namespace
