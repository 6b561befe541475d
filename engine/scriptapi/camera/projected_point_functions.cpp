// The device's matrices, and where points and boxes are in the view.

#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_settings.h"
#include "engine/scriptapi/camera/view_matrices.h"

namespace {

// ---- Matrices

template <Mat4 RenderDevice::*matrix>
int32_t GetDeviceMatrix(ScriptCall& call) {
    call.SetMatrix(0, DeviceOf(call).*matrix);
    return 0;
}

int32_t LoadMatrices(ScriptCall& call) {
    LoadDerivedMatrices(*call.session);
    return 0;
}

template <Mat4 DerivedMatrices::*matrix>
int32_t GetDerivedMatrix(ScriptCall& call) {
    call.SetMatrix(0, RunShare<DerivedMatrices>(call).*matrix);
    return 0;
}

// ---- Points

Vec3 Projected(const Vec3& point, const Mat4& matrix) {
    const Vec4 place = ProjectPointToScreen({point.x, point.y, point.z, 1}, matrix);
    return {place.x, place.y, place.z};
}

template <Mat4 RenderDevice::*matrix>
int32_t ProjectByDevice(ScriptCall& call) {
    call.SetVector(0, Projected(call.Vector(0), DeviceOf(call).*matrix));
    return 0;
}

template <Mat4 DerivedMatrices::*matrix>
int32_t Project(ScriptCall& call) {
    call.SetVector(0, Projected(call.Vector(0), RunShare<DerivedMatrices>(call).*matrix));
    return 0;
}

float GetDepth(ScriptCall& call) {
    return Projected(call.Vector(0), RunShare<DerivedMatrices>(call).viewProjection).z;
}

float ProjectAndGetDepth(ScriptCall& call) {
    const float depth = GetDepth(call);
    Project<&DerivedMatrices::viewToScreen>(call);
    return depth;
}

float GetViewDistance(ScriptCall& call) {
    return Transformed(call.Vector(0), DeviceOf(call).viewMatrix).z;
}

float GetUsualRhw(ScriptCall&) {
    return 1;
}

template <float Vec3::*axis>
float GetPixel(ScriptCall& call) {
    const RenderDevice& device = DeviceOf(call);
    Mat4 place;
    Mat4TranslateVec(place, VectorFrom(call, 0));
    Vec3 point = TranslationOf(PlaceInView(device, place));
    for (const Mat4* matrix : {&device.projectionMatrix, &device.viewportMatrix}) {
        point = Projected(point, *matrix);
    }
    return point.*axis;
}

// ---- Boxes

struct Box {
    Vec3 low, high;
};

bool IsEyeInside(const ScriptCall& call, const Box& box) {
    const Vec3& eye = CurrentScene(call).camera;
    return box.low.x < eye.x && eye.x < box.high.x && box.low.y < eye.y && eye.y < box.high.y &&
           box.low.z < eye.z && eye.z < box.high.z;
}

std::array<Vec3, 8> CornersOf(const Box& box) {
    std::array<Vec3, 8> corners;
    for (size_t i = 0; i < corners.size(); i++) {
        corners[i] = {i & 1 ? box.high.x : box.low.x, i & 2 ? box.high.y : box.low.y,
                      i & 4 ? box.high.z : box.low.z};
    }
    return corners;
}

// Hidden if all corners lie outside one of the four sides of the view. A corner on a side counts as
// outside. The eyes of a headset see farther outwards than inwards, so both sides are the outer
// one.
bool IsBoxSeen(const ScriptCall& call, const Box& box) {
    if (IsEyeInside(call, box)) {
        return true;
    }
    const RenderDevice& device = DeviceOf(call);
    const Mat4& projection = device.projectionMatrix;
    std::array<int, 4> outside = {};
    for (const Vec3& corner : CornersOf(box)) {
        const Vec3 seen = Transformed(corner, device.viewMatrix);
        const float x = seen.x * projection[0], reach = seen.z * (1 + std::abs(projection[8]));
        const float y = seen.y * projection[5] + seen.z * projection[9];
        const std::array distances = {reach + x, reach - x, seen.z + y, seen.z - y};
        for (size_t side = 0; side < outside.size(); side++) {
            outside[side] += distances[side] <= 0;
        }
    }
    return std::ranges::max(outside) < 8;
}

int32_t TestBox(ScriptCall& call) {
    return IsBoxSeen(call, {call.Vector(0), call.Vector(1)});
}

int32_t TestPlacedBox(ScriptCall& call) {
    const Vec3 place = call.Vector(0);
    return IsBoxSeen(call, {place + call.Vector(1), place + call.Vector(2)});
}

// Only whether some of it lies before the eye.
int32_t TestBoxInFront(ScriptCall& call) {
    const Box box = {call.Vector(0), call.Vector(1)};
    const Vec3& eye = CurrentScene(call).camera;
    const std::array<Vec3, 5> view = ViewFrustumCorners(DeviceOf(call));
    const Vec3 direction = (view[1] + view[2] + view[3] + view[4]) * 0.25f - eye;
    return IsEyeInside(call, box) || std::ranges::any_of(CornersOf(box), [&](const Vec3& corner) {
               return Vec3Dot(corner - eye, direction) > 0;
           });
}

constexpr ScriptHandler handlers[] = {
    {"getView", GetDeviceMatrix<&RenderDevice::viewMatrix>},
    {"loadView", GetDeviceMatrix<&RenderDevice::viewMatrix>},
    {"getProjection", GetDeviceMatrix<&RenderDevice::projectionMatrix>},
    {"getViewport", GetDeviceMatrix<&RenderDevice::viewportMatrix>},
    {"loadViewport", GetDeviceMatrix<&RenderDevice::viewportMatrix>},
    {"matricesLoad", LoadMatrices},
    {"loadViewProj", GetDerivedMatrix<&DerivedMatrices::viewProjection>},
    {"loadViewProjViewport", GetDerivedMatrix<&DerivedMatrices::viewToScreen>},
    {"mulView", ProjectByDevice<&RenderDevice::viewMatrix>},
    {"mulWorld", ProjectByDevice<&RenderDevice::worldMatrix>},
    {"mulWorldView", Project<&DerivedMatrices::worldView>},
    {"mulViewProj", Project<&DerivedMatrices::viewProjection>},
    {"mulViewProjViewport", Project<&DerivedMatrices::viewToScreen>},
    {"mulWorldViewProjViewport", Project<&DerivedMatrices::worldToScreen>},
    {"mulViewProjViewportZ", ProjectAndGetDepth},
    {"mulViewProjZ", GetDepth},
    {"mulViewZ", GetViewDistance},
    {"mulViewProjRHW", GetUsualRhw},
    {"xProj", GetPixel<&Vec3::x>},
    {"yProj", GetPixel<&Vec3::y>},
    {"isBoxVisible", TestBox},
    {"isBoxPositionVisible", TestPlacedBox},
    {"isBoxVisiblePlane", TestBoxInFront},
};

} // namespace

void BindCameraProjectedPointFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
    AddGameHook(session, GameMoment::BeforeLoop, LoadDerivedMatrices);
}
