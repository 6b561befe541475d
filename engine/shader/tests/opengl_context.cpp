#include "engine/shader/tests/opengl_context.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <cstdlib>

namespace {

constexpr int maxLogLength = 8192;

unsigned CompileShader(unsigned type, const std::string& text, std::string& messages) {
    const unsigned shader = glCreateShader(type);
    const char* start = text.c_str();
    glShaderSource(shader, 1, &start, nullptr);
    glCompileShader(shader);
    char log[maxLogLength] = {};
    glGetShaderInfoLog(shader, maxLogLength, nullptr, log);
    messages += log;
    return shader;
}

} // namespace

OpenGlContext::OpenGlContext(bool coreProfile) {
    setenv("LIBGL_ALWAYS_SOFTWARE", "1", true);
    display = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
    if (!eglInitialize(display, nullptr, nullptr) || !eglBindAPI(EGL_OPENGL_API)) {
        error = "EGL doesn't start";
        return;
    }
    const EGLint attributes[] = {
        EGL_CONTEXT_MAJOR_VERSION,
        3,
        EGL_CONTEXT_MINOR_VERSION,
        3,
        EGL_CONTEXT_OPENGL_PROFILE_MASK,
        coreProfile ? EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT
                    : EGL_CONTEXT_OPENGL_COMPATIBILITY_PROFILE_BIT,
        EGL_NONE,
    };
    context = eglCreateContext(display, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
    if (!context || !eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, context)) {
        error = "no OpenGL context";
        return;
    }
    name = reinterpret_cast<const char*>(glGetString(GL_VERSION));
    name += std::string(", ") + reinterpret_cast<const char*>(glGetString(GL_RENDERER));
}

OpenGlContext::~OpenGlContext() {
    eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    if (context) {
        eglDestroyContext(display, context);
    }
    eglTerminate(display);
}

OpenGlProgram LinkOpenGlProgram(const std::string& vertexText, const std::string& fragmentText) {
    OpenGlProgram program{glCreateProgram(), {}};
    for (const auto& [type, text] :
         {std::pair(GL_VERTEX_SHADER, &vertexText), std::pair(GL_FRAGMENT_SHADER, &fragmentText)}) {
        const unsigned shader = CompileShader(type, *text, program.messages);
        glAttachShader(program.name, shader);
        glDeleteShader(shader);
    }
    glLinkProgram(program.name);
    int isLinked = 0;
    glGetProgramiv(program.name, GL_LINK_STATUS, &isLinked);
    char log[maxLogLength] = {};
    glGetProgramInfoLog(program.name, maxLogLength, nullptr, log);
    program.messages += log;
    if (!isLinked && program.messages.empty()) {
        program.messages = "doesn't link";
    }
    return program;
}

void SetOpenGlMatrices(const OpenGlProgram& program, const char* uniform,
                       std::span<const float> values) {
    glUseProgram(program.name);
    glUniformMatrix4fv(glGetUniformLocation(program.name, uniform),
                       static_cast<int>(values.size() / 16), GL_FALSE, values.data());
}

void SetOpenGlVectors(const OpenGlProgram& program, const char* uniform,
                      std::span<const float> values) {
    glUseProgram(program.name);
    glUniform4fv(glGetUniformLocation(program.name, uniform), static_cast<int>(values.size() / 4),
                 values.data());
}

void MakeOpenGlTexture(int width, int height, std::span<const uint8_t> pixels) {
    unsigned texture = 0;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                 pixels.data());
}

std::array<uint8_t, 4> DrawOpenGlPixel(const OpenGlProgram& program) {
    unsigned target = 0;
    unsigned picture = 0;
    glGenRenderbuffers(1, &picture);
    glBindRenderbuffer(GL_RENDERBUFFER, picture);
    glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, 1, 1);
    glGenFramebuffers(1, &target);
    glBindFramebuffer(GL_FRAMEBUFFER, target);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, picture);
    glViewport(0, 0, 1, 1);
    glClearColor(0, 0, 0, 0);
    glClear(GL_COLOR_BUFFER_BIT);

    constexpr std::array<float, 9> corners = {-1, 3, 0, 3, -1, 0, -1, -1, 0};
    glUseProgram(program.name);
    const int position = glGetAttribLocation(program.name, "VertexPosition");
    glEnableVertexAttribArray(position);
    glVertexAttribPointer(position, 3, GL_FLOAT, GL_FALSE, 0, corners.data());
    glDrawArrays(GL_TRIANGLES, 0, 3);
    glDisableVertexAttribArray(position);

    std::array<uint8_t, 4> pixel{};
    glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel.data());
    glDeleteFramebuffers(1, &target);
    glDeleteRenderbuffers(1, &picture);
    return pixel;
}

std::string ArbProgramMessage(const std::string& text) {
    const unsigned type =
        text.starts_with("!!ARBvp") ? GL_VERTEX_PROGRAM_ARB : GL_FRAGMENT_PROGRAM_ARB;
    const auto programString =
        reinterpret_cast<PFNGLPROGRAMSTRINGARBPROC>(eglGetProcAddress("glProgramStringARB"));
    programString(type, GL_PROGRAM_FORMAT_ASCII_ARB, static_cast<int>(text.size()), text.data());
    return glGetError() == GL_NO_ERROR
               ? ""
               : reinterpret_cast<const char*>(glGetString(GL_PROGRAM_ERROR_STRING_ARB));
}
