#include "platform/shaders/hlsl.h"
#include <gtest/gtest.h>
#include "platform/shaders/tests/sample_texts.h"
TEST(Hlsl, Samples) {
    for (const SampleText& sample : sampleTexts) {
        const bool isVertex = sample.stage == ShaderStage::Vertex;
        const CompiledHlsl compiled = CompileHlsl({sample.stage, sample.text, isVertex ? "RenderPassVS0" : "RenderPassPS0"});
        EXPECT_FALSE(compiled.spirv.empty()) << sample.name << "\n" << compiled.messages;
    }
}
