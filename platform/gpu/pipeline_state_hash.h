#pragma once

// Finds pipelines by the whole state that they were made for.

#include "platform/gpu/gpu.h"

struct PipelineStateHash {
    size_t operator()(const GpuPipelineState& state) const;
};
