#pragma once

// Pipelines over OpenGL: linked programs, vertex formats, and the states that go with them.

#include <map>
#include <unordered_map>

#include "platform/gpu/gl_objects.h"
#include "platform/gpu/pipeline_state_hash.h"

struct GlProgram {
    explicit GlProgram(std::shared_ptr<GlContext> context) : context(std::move(context)) {}
    GlProgram(const GlProgram&) = delete;
    GlProgram& operator=(const GlProgram&) = delete;
    ~GlProgram();

    std::shared_ptr<GlContext> context;
    GLuint handle = 0; // 0: the driver refuses it
};

struct GlPipeline : GpuPipeline {
    explicit GlPipeline(std::shared_ptr<GlContext> context) : context(std::move(context)) {}
    ~GlPipeline() override;

    std::shared_ptr<GlContext> context;
    GpuPipelineState state;
    GLuint program = 0;
    GLuint vertexArray = 0;
    std::array<bool, 2> readsStream{};
};

class GlPipelines {
public:
    explicit GlPipelines(std::shared_ptr<GlContext> context) : context(std::move(context)) {}

    const GpuPipeline* Find(const GpuPipelineState& state);

private:
    GLuint FindProgram(const GlShader& vertexShader, const GlShader& pixelShader);
    std::unique_ptr<GlPipeline> Create(const GpuPipelineState& state);

    std::shared_ptr<GlContext> context;
    std::map<std::pair<const GpuShader*, const GpuShader*>, GlProgram> programs;
    std::unordered_map<GpuPipelineState, std::unique_ptr<GlPipeline>, PipelineStateHash> pipelines;
};

// Tells the context everything but the stencil test, which needs a draw's reference.
void BindPipeline(const GlPipeline& pipeline);
void BindStencilTest(const GpuPipelineState& state, uint8_t reference);
