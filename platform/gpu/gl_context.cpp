#include "platform/gpu/gl_context.h"

#include <EGL/eglext.h>
#include <xcb/xcb.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

// Of this thread. Asking EGL costs a system call, which each of a frame's draws would pay.
thread_local const GlContext* currentContext = nullptr;

bool HasExtension(EGLDisplay display, std::string_view name) {
    const char* text = eglQueryString(display, EGL_EXTENSIONS);
    const std::string extensions = " " + std::string(text != nullptr ? text : "") + " ";
    return extensions.find(" " + std::string(name) + " ") != std::string::npos;
}

bool Initialize(GlContext& context, EGLenum platform, void* native) {
    context.display = eglGetPlatformDisplay(platform, native, nullptr);
    return context.display != EGL_NO_DISPLAY &&
           eglInitialize(context.display, nullptr, nullptr) == EGL_TRUE;
}

// The X server's display can show windows; the others do without one.
bool OpenDisplay(GlContext& context) {
    if (HasExtension(EGL_NO_DISPLAY, "EGL_EXT_platform_xcb")) {
        context.connection = xcb_connect(nullptr, nullptr);
        if (xcb_connection_has_error(context.connection) == 0 &&
            Initialize(context, EGL_PLATFORM_XCB_EXT, context.connection)) {
            return true;
        }
        xcb_disconnect(context.connection);
        context.connection = nullptr;
    }
    if (HasExtension(EGL_NO_DISPLAY, "EGL_MESA_platform_surfaceless") &&
        Initialize(context, EGL_PLATFORM_SURFACELESS_MESA, nullptr)) {
        return true;
    }
    const auto queryDevices =
        reinterpret_cast<PFNEGLQUERYDEVICESEXTPROC>(eglGetProcAddress("eglQueryDevicesEXT"));
    EGLDeviceEXT first = nullptr;
    EGLint count = 0;
    return queryDevices != nullptr && queryDevices(1, &first, &count) == EGL_TRUE && count > 0 &&
           Initialize(context, EGL_PLATFORM_DEVICE_EXT, first);
}

// Without a configuration where the driver allows it, so that it suits the windows of all visuals.
bool ChooseConfig(GlContext& context) {
    if (HasExtension(context.display, "EGL_KHR_no_config_context") ||
        HasExtension(context.display, "EGL_MESA_configless_context")) {
        return true;
    }
    const EGLint wanted[] = {EGL_RENDERABLE_TYPE,
                             EGL_OPENGL_BIT,
                             EGL_SURFACE_TYPE,
                             context.connection != nullptr ? EGL_WINDOW_BIT : 0,
                             EGL_RED_SIZE,
                             8,
                             EGL_NONE};
    EGLint count = 0;
    return eglChooseConfig(context.display, wanted, &context.config, 1, &count) == EGL_TRUE &&
           count > 0;
}

bool OpenContext(GlContext& context, bool validation) {
    eglBindAPI(EGL_OPENGL_API);
    // Wrong indices are harmless where the driver can do so. It isn't asked to report its resets:
    // runtimes of headsets have contexts that share with this one, and theirs must agree.
    for (const EGLint isRobust : {EGL_TRUE, EGL_FALSE}) {
        const EGLint attributes[] = {
            EGL_CONTEXT_MAJOR_VERSION,
            4,
            EGL_CONTEXT_MINOR_VERSION,
            5,
            EGL_CONTEXT_OPENGL_PROFILE_MASK,
            EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT,
            EGL_CONTEXT_OPENGL_DEBUG,
            validation ? EGL_TRUE : EGL_FALSE,
            isRobust == EGL_TRUE ? EGL_CONTEXT_OPENGL_ROBUST_ACCESS : EGL_NONE,
            EGL_TRUE,
            EGL_NONE};
        context.handle =
            eglCreateContext(context.display, context.config, EGL_NO_CONTEXT, attributes);
        if (context.handle != EGL_NO_CONTEXT) {
            return eglMakeCurrent(context.display, EGL_NO_SURFACE, EGL_NO_SURFACE,
                                  context.handle) == EGL_TRUE;
        }
    }
    return false;
}

void APIENTRY ReceiveMessage(GLenum, GLenum type, GLuint, GLenum, GLsizei length,
                             const GLchar* text, const void* context) {
    const std::string_view message(text, static_cast<size_t>(length));
    // A lack of memory is no fault: the frame's status reports it.
    if ((type == GL_DEBUG_TYPE_ERROR || type == GL_DEBUG_TYPE_UNDEFINED_BEHAVIOR) &&
        !message.starts_with("GL_OUT_OF_MEMORY")) {
        static_cast<const GlContext*>(context)->onMessage(message);
    }
}

} // namespace

GlContext::~GlContext() {
    if (currentContext == this) {
        currentContext = nullptr;
    }
    if (handle != EGL_NO_CONTEXT) {
        if (eglGetCurrentContext() == handle) {
            eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        }
        eglDestroyContext(display, handle);
    }
    if (connection != nullptr) { // other displays belong to the whole program
        eglTerminate(display);
        xcb_disconnect(connection);
    }
}

std::shared_ptr<GlContext> CreateGlContext(const GpuOptions& options, std::string& error) {
    auto context = std::make_shared<GlContext>();
    context->onMessage = options.onMessage ? options.onMessage : [](std::string_view message) {
        std::fprintf(stderr, "%.*s\n", static_cast<int>(message.size()), message.data());
    };
    if (options.softwareDriver) {
        setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1); // the only way to ask for it; for tests alone
    }
    if (!OpenDisplay(*context)) {
        error = "No OpenGL driver is installed for this computer's GPU.";
        return nullptr;
    }
    if (!ChooseConfig(*context) || !OpenContext(*context, options.validation)) {
        error = "The GPU's driver doesn't support OpenGL 4.5.";
        return nullptr;
    }
    currentContext = context.get();
    if (options.validation) {
        glEnable(GL_DEBUG_OUTPUT);
        glEnable(GL_DEBUG_OUTPUT_SYNCHRONOUS);
        glDebugMessageCallback(ReceiveMessage, context.get());
    }
    RestoreGlDefaults();
    return context;
}

void MakeCurrent(GlContext& context) {
    if (currentContext != &context) {
        TakeBackThread(context);
    }
}

void TakeBackThread(GlContext& context) {
    currentContext = &context;
    if (eglGetCurrentContext() != context.handle) {
        eglBindAPI(EGL_OPENGL_API);
        eglMakeCurrent(context.display, EGL_NO_SURFACE, EGL_NO_SURFACE, context.handle);
    }
}

bool HadNoErrors(GlContext& context) {
    constexpr int mostErrors = 16; // a lost context can report them without end
    bool none = true;
    for (int i = 0; i < mostErrors; i++) {
        const GLenum error = glGetError();
        if (error == GL_NO_ERROR) {
            break;
        }
        none = false;
        if (error == GL_CONTEXT_LOST) {
            context.status = GpuStatus::DeviceLost;
        } else if (error == GL_OUT_OF_MEMORY && context.status == GpuStatus::Ok) {
            context.status = GpuStatus::OutOfMemory;
        }
    }
    return none;
}

void RestoreGlDefaults() {
    // Row 0 of a picture is its top, and depth runs from 0 to 1.
    glClipControl(GL_UPPER_LEFT, GL_ZERO_TO_ONE);
    glFrontFace(GL_CW);
    glDisable(GL_FRAMEBUFFER_SRGB);
    glDisable(GL_MULTISAMPLE);
    glDisable(GL_DITHER);
    glEnable(GL_SCISSOR_TEST);
    glPixelStorei(GL_PACK_ALIGNMENT, 4);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
    glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
    constexpr GLuint vertexInputs = 16;
    for (GLuint i = 0; i < vertexInputs; i++) {
        glVertexAttrib4f(i, 0, 0, 0, 0); // what shaders read where no element feeds them
    }
}
