#include "platform/gpu/depth_copy.h"

#include <algorithm>
#include <cmath>

namespace {

// One side of a rectangle: the way from its first corner to its second, in a picture of this size.
struct Side {
    double first, second;
    int size;
};

// Shortens the part of the way that is copied, of which 0 to 1 was left, to what the picture has.
void ClipWay(const Side& side, double& start, double& end) {
    const double way = side.second - side.first;
    if (way == 0) {
        end = start;
        return;
    }
    const double a = (0 - side.first) / way, b = (side.size - side.first) / way;
    start = std::max(start, std::min(a, b));
    end = std::min(end, std::max(a, b));
}

int PlaceOn(const Side& side, double part) {
    return static_cast<int>(std::lround(side.first + (side.second - side.first) * part));
}

// False: nothing is left.
bool ClipSides(int& from1, int& from2, int fromSize, int& to1, int& to2, int toSize) {
    const Side from = {static_cast<double>(from1), static_cast<double>(from2), fromSize};
    const Side to = {static_cast<double>(to1), static_cast<double>(to2), toSize};
    double start = 0, end = 1;
    ClipWay(from, start, end);
    ClipWay(to, start, end);
    if (!(start < end)) {
        return false;
    }
    from1 = PlaceOn(from, start);
    from2 = PlaceOn(from, end);
    to1 = PlaceOn(to, start);
    to2 = PlaceOn(to, end);
    return from1 != from2 && to1 != to2;
}

} // namespace

std::optional<DepthCopy> ClipDepthCopy(const DepthCopy& copy, const GpuTexture& from,
                                       const GpuTexture& to) {
    DepthCopy clipped = copy;
    GpuCorners &a = clipped.from, &b = clipped.to;
    const bool isLeft = ClipSides(a.x1, a.x2, from.width, b.x1, b.x2, to.width) &&
                        ClipSides(a.y1, a.y2, from.height, b.y1, b.y2, to.height);
    return isLeft ? std::optional(clipped) : std::nullopt;
}

bool CopyDepth(GpuDevice& device, const GpuTarget& from, GpuTarget& to, const DepthCopy& copy) {
    auto* copier = dynamic_cast<DepthCopier*>(&device);
    if (copier == nullptr || &from == &to) {
        return false;
    }
    const std::optional<DepthCopy> clipped = ClipDepthCopy(copy, *from.color, *to.color);
    return !clipped || copier->CopyDepthWithin(from, to, *clipped);
}
