#include "platform/gpu/gl_pipelines.h"

#include <algorithm>

namespace {

constexpr GLenum blendFactors[] = {GL_ZERO,      GL_ONE,
                                   GL_SRC_COLOR, GL_ONE_MINUS_SRC_COLOR,
                                   GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA,
                                   GL_DST_ALPHA, GL_ONE_MINUS_DST_ALPHA,
                                   GL_DST_COLOR, GL_ONE_MINUS_DST_COLOR};

constexpr GLenum compares[] = {GL_NEVER,   GL_LESS,     GL_EQUAL,  GL_LEQUAL,
                               GL_GREATER, GL_NOTEQUAL, GL_GEQUAL, GL_ALWAYS};

constexpr GLenum stencilOperations[] = {GL_KEEP, GL_ZERO,   GL_REPLACE,   GL_INCR,
                                        GL_DECR, GL_INVERT, GL_INCR_WRAP, GL_DECR_WRAP};

// The OpenGL value at the same place as the enum's.
template <size_t count, typename Enum>
constexpr GLenum Look(const GLenum (&table)[count], Enum value) {
    return table[std::min(static_cast<size_t>(value), count - 1)];
}

void Switch(GLenum ability, bool isOn) {
    if (isOn) {
        glEnable(ability);
    } else {
        glDisable(ability);
    }
}

GLuint CompileGlsl(GlContext& context, GLenum stage, const GlShader& source) {
    const GLuint shader = glCreateShader(stage);
    const char* text = source.text.c_str();
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    GLint isCompiled = GL_FALSE;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    if (isCompiled != GL_TRUE) {
        std::string log(4096, '\0');
        GLsizei length = 0;
        glGetShaderInfoLog(shader, static_cast<GLsizei>(log.size()), &length, log.data());
        log.resize(static_cast<size_t>(length));
        context.onMessage("The driver refuses the shader " + source.interface.entryPoint + ": " +
                          log);
    }
    return shader;
}

void LinkProgram(GlProgram& program, const GlShader& vertexShader, const GlShader& pixelShader) {
    GlContext& context = *program.context;
    program.handle = glCreateProgram();
    const GLuint shaders[] = {CompileGlsl(context, GL_VERTEX_SHADER, vertexShader),
                              CompileGlsl(context, GL_FRAGMENT_SHADER, pixelShader)};
    for (const GLuint shader : shaders) {
        glAttachShader(program.handle, shader);
    }
    glLinkProgram(program.handle);
    for (const GLuint shader : shaders) {
        glDetachShader(program.handle, shader);
        glDeleteShader(shader);
    }
    GLint isLinked = GL_FALSE;
    glGetProgramiv(program.handle, GL_LINK_STATUS, &isLinked);
    if (isLinked != GL_TRUE) {
        std::string log(4096, '\0');
        GLsizei length = 0;
        glGetProgramInfoLog(program.handle, static_cast<GLsizei>(log.size()), &length, log.data());
        log.resize(static_cast<size_t>(length));
        context.onMessage("The driver refuses the effect with " +
                          vertexShader.interface.entryPoint + ": " + log);
        glDeleteProgram(program.handle);
        program.handle = 0;
    }
}

void AddVertexElement(GLuint vertexArray, const GpuVertexElement& element) {
    const auto location = static_cast<GLuint>(element.location);
    const bool isColor = element.format == GpuVertexFormat::Color;
    glEnableVertexArrayAttrib(vertexArray, location);
    glVertexArrayAttribFormat(vertexArray, location,
                              isColor ? 4 : static_cast<GLint>(element.format) + 1,
                              isColor ? GL_UNSIGNED_BYTE : GL_FLOAT, isColor ? GL_TRUE : GL_FALSE,
                              static_cast<GLuint>(element.offset));
    glVertexArrayAttribBinding(vertexArray, location, element.stream == 0 ? 0 : 1);
}

} // namespace

GlProgram::~GlProgram() {
    MakeCurrent(*context);
    glDeleteProgram(handle);
}

GlPipeline::~GlPipeline() {
    MakeCurrent(*context);
    if (context->bound.pipeline == this) {
        context->bound.pipeline = nullptr;
    }
    glDeleteVertexArrays(1, &vertexArray);
}

const GpuPipeline* GlPipelines::Find(const GpuPipelineState& state) {
    if (const auto dead = context->deadShaders.Take(); !dead.empty()) {
        DropPipelinesOf(dead, pipelines);
        std::erase_if(programs, [&](const auto& entry) {
            const auto isOfIt = [&](const GpuShader* shader) {
                return shader == entry.first.first || shader == entry.first.second;
            };
            return std::any_of(dead.begin(), dead.end(), isOfIt);
        });
    }
    const auto found = pipelines.find(state);
    if (found != pipelines.end()) {
        return found->second.get();
    }
    return pipelines.emplace(state, Create(state)).first->second.get();
}

GLuint GlPipelines::FindProgram(const GlShader& vertexShader, const GlShader& pixelShader) {
    const auto [place, isNew] = programs.try_emplace({&vertexShader, &pixelShader}, context);
    if (isNew) {
        LinkProgram(place->second, vertexShader, pixelShader);
    }
    return place->second.handle;
}

std::unique_ptr<GlPipeline> GlPipelines::Create(const GpuPipelineState& state) {
    const auto* vertexShader = static_cast<const GlShader*>(state.vertexShader);
    const auto* pixelShader = static_cast<const GlShader*>(state.pixelShader);
    if (vertexShader == nullptr || pixelShader == nullptr) {
        return nullptr;
    }
    const std::string problem =
        FindInterfaceProblem(vertexShader->interface, pixelShader->interface);
    if (!problem.empty()) {
        context->onMessage(problem);
        return nullptr;
    }
    const GLuint program = FindProgram(*vertexShader, *pixelShader);
    if (program == 0) {
        return nullptr;
    }
    auto pipeline = std::make_unique<GlPipeline>(context);
    pipeline->state = state;
    pipeline->program = program;
    glCreateVertexArrays(1, &pipeline->vertexArray);
    const std::vector<int>& inputs = vertexShader->interface.inputs;
    for (const GpuVertexElement& element : state.vertexElements) {
        if (std::binary_search(inputs.begin(), inputs.end(), element.location)) {
            AddVertexElement(pipeline->vertexArray, element);
            pipeline->readsStream[element.stream == 0 ? 0 : 1] = true;
        }
    }
    return pipeline;
}

void BindPipeline(const GlPipeline& pipeline) {
    const GpuPipelineState& state = pipeline.state;
    glUseProgram(pipeline.program);
    glBindVertexArray(pipeline.vertexArray);

    // Faces and lines.
    Switch(GL_CULL_FACE, state.cull != GpuCull::None);
    glCullFace(state.cull == GpuCull::Front ? GL_FRONT : GL_BACK);
    glPolygonMode(GL_FRONT_AND_BACK, state.wireframe ? GL_LINE : GL_FILL);
    const bool isBiased = state.depthBias != 0 || state.depthBiasSlope != 0;
    Switch(GL_POLYGON_OFFSET_FILL, isBiased);
    Switch(GL_POLYGON_OFFSET_LINE, isBiased);
    glPolygonOffset(state.depthBiasSlope, state.depthBias);

    // Pixels.
    Switch(GL_BLEND, state.blend);
    glBlendFuncSeparate(
        Look(blendFactors, state.sourceColor), Look(blendFactors, state.targetColor),
        Look(blendFactors, state.sourceAlpha), Look(blendFactors, state.targetAlpha));
    glColorMask((state.colorWriteMask & 1) != 0, (state.colorWriteMask & 2) != 0,
                (state.colorWriteMask & 4) != 0, (state.colorWriteMask & 8) != 0);
    Switch(GL_DEPTH_TEST, state.depthTest);
    glDepthMask(state.depthWrite ? GL_TRUE : GL_FALSE);
    glDepthFunc(Look(compares, state.depthCompare));
}

void BindStencilTest(const GpuPipelineState& state, uint8_t reference) {
    Switch(GL_STENCIL_TEST, state.stencilTest);
    if (!state.stencilTest) {
        return;
    }
    glStencilMask(state.stencilWriteMask);
    for (const auto& [side, face] :
         {std::pair{GL_FRONT, &state.stencilFront}, {GL_BACK, &state.stencilBack}}) {
        glStencilFuncSeparate(side, Look(compares, face->compare), reference,
                              state.stencilReadMask);
        glStencilOpSeparate(side, Look(stencilOperations, face->fail),
                            Look(stencilOperations, face->depthFail),
                            Look(stencilOperations, face->pass));
    }
}
