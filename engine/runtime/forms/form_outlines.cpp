#include "engine/runtime/forms/form_outlines.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace {

constexpr double touching = 1e-4;     // points and edges this close are the same
constexpr size_t mostPoints = 10'000; // of two outlines, with all places where they cross

struct Point {
    double x = 0, y = 0;

    Point operator-(const Point& other) const { return {x - other.x, y - other.y}; }
};

double Dot(const Point& a, const Point& b) {
    return a.x * b.x + a.y * b.y;
}
double Cross(const Point& a, const Point& b) {
    return a.x * b.y - a.y * b.x;
}
double Length(const Point& a) {
    return std::hypot(a.x, a.y);
}

// Where along the segment the point is nearest, from 0 to 1.
double PlaceAlong(const Point& point, const Point& from, const Point& to) {
    const Point along = to - from;
    const double square = Dot(along, along);
    return square > 0 ? std::clamp(Dot(point - from, along) / square, 0.0, 1.0) : 0;
}

Point PointAt(const Point& from, const Point& to, double place) {
    return {from.x + (to.x - from.x) * place, from.y + (to.y - from.y) * place};
}

bool Touches(const Point& point, const Point& from, const Point& to) {
    return Length(point - PointAt(from, to, PlaceAlong(point, from, to))) < touching;
}

// ---- Both outlines name the points of one list, in which no two touch.

struct Outline {
    std::vector<int> points; // counter-clockwise
    bool wasClockwise = false;
};

struct Piece {
    int from, to;
    bool isOfFirst;
    bool isUsed = false;
};

struct Combination {
    std::vector<Point> points;
    std::vector<Piece> pieces;

    int NumberOf(const Point& point) {
        const auto found = std::ranges::find_if(
            points, [&](const Point& other) { return Length(point - other) < touching; });
        if (found == points.end()) {
            points.push_back(point);
            return static_cast<int>(points.size()) - 1;
        }
        return static_cast<int>(found - points.begin());
    }
};

double AreaOf(const std::vector<Point>& points, const std::vector<int>& outline) {
    double area = 0;
    for (size_t i = 0; i < outline.size(); i++) {
        area += Cross(points[outline[i]], points[outline[(i + 1) % outline.size()]]) / 2;
    }
    return area;
}

Outline OutlineOf(Combination& work, const Form2D& form) {
    Outline outline;
    for (const Vec2& point : PointsOf(form)) {
        const int number =
            work.NumberOf({double{point.x} + form.position.x, double{point.y} + form.position.y});
        if (outline.points.empty() || outline.points.back() != number) {
            outline.points.push_back(number);
        }
    }
    while (outline.points.size() > 1 && outline.points.front() == outline.points.back()) {
        outline.points.pop_back();
    }
    outline.wasClockwise = AreaOf(work.points, outline.points) < 0;
    if (outline.wasClockwise) {
        std::ranges::reverse(outline.points);
    }
    return outline;
}

// The outline with further points wherever it meets the other one.
std::vector<int> SplitOutline(Combination& work, const Outline& outline, const Outline& other) {
    std::vector<int> result;
    const size_t count = outline.points.size(), others = other.points.size();
    std::vector<std::pair<double, int>> splits;
    for (size_t i = 0; i < count && work.points.size() <= mostPoints; i++) {
        const int first = outline.points[i], last = outline.points[(i + 1) % count];
        const Point from = work.points[first], to = work.points[last];
        splits.clear();
        for (size_t j = 0; j < others; j++) {
            const int start = other.points[j], end = other.points[(j + 1) % others];
            const Point c = work.points[start], d = work.points[end];
            if (Touches(c, from, to)) {
                splits.emplace_back(PlaceAlong(c, from, to), start);
            }
            const double sideOfC = Cross(to - from, c - from), sideOfD = Cross(to - from, d - from);
            const double sideOfFrom = Cross(d - c, from - c), sideOfTo = Cross(d - c, to - c);
            if ((sideOfC > 0) != (sideOfD > 0) && (sideOfFrom > 0) != (sideOfTo > 0)) {
                const double place = sideOfFrom / (sideOfFrom - sideOfTo);
                splits.emplace_back(place, work.NumberOf(PointAt(from, to, place)));
            }
        }
        std::ranges::sort(splits);
        splits.insert(splits.begin(), {0, first});
        for (const auto& [place, number] : splits) {
            if (number != last && (result.empty() || result.back() != number)) {
                result.push_back(number);
            }
        }
    }
    return result;
}

// ---- Which pieces stay

enum class Place { Inside, Outside, AlongEdge, AgainstEdge };

Place PlaceOf(const std::vector<Point>& points, const Point& from, const Point& to,
              const std::vector<int>& outline) {
    const Point middle = PointAt(from, to, 0.5);
    bool isInside = false;
    for (size_t i = 0; i < outline.size(); i++) {
        const Point &a = points[outline[i]], &b = points[outline[(i + 1) % outline.size()]];
        if (Touches(middle, a, b)) {
            return Dot(to - from, b - a) > 0 ? Place::AlongEdge : Place::AgainstEdge;
        }
        if ((a.y > middle.y) != (b.y > middle.y) &&
            middle.x < a.x + (b.x - a.x) * (middle.y - a.y) / (b.y - a.y)) {
            isInside = !isInside;
        }
    }
    return isInside ? Place::Inside : Place::Outside;
}

void KeepPieces(Combination& work, const std::vector<int>& outline, const std::vector<int>& other,
                bool isOfFirst, FormsOperation operation) {
    const bool merges = operation == FormsOperation::Merge;
    for (size_t i = 0; i < outline.size(); i++) {
        const int from = outline[i], to = outline[(i + 1) % outline.size()];
        const Place place = PlaceOf(work.points, work.points[from], work.points[to], other);
        // Where the outlines share an edge, the first one's piece stands for both.
        const Place shared = merges ? Place::AlongEdge : Place::AgainstEdge;
        if (isOfFirst && (place == Place::Outside || place == shared)) {
            work.pieces.push_back({from, to, true});
        } else if (!isOfFirst && merges && place == Place::Outside) {
            work.pieces.push_back({from, to, false});
        } else if (!isOfFirst && !merges && place == Place::Inside) {
            work.pieces.push_back({to, from, false});
        }
    }
}

// ---- Pieces become outlines

// The next piece after this one: of several, that which turns most to the left, so that outlines
// part where they only touch. Null: there is none.
Piece* NextPiece(Combination& work, const Piece& piece) {
    const Point along = work.points[piece.to] - work.points[piece.from];
    Piece* next = nullptr;
    double leftmost = 0;
    for (Piece& candidate : work.pieces) {
        if (candidate.isUsed || candidate.from != piece.to) {
            continue;
        }
        const Point onward = work.points[candidate.to] - work.points[candidate.from];
        const double turn = std::atan2(Cross(along, onward), Dot(along, onward));
        if (next == nullptr || turn > leftmost) {
            next = &candidate;
            leftmost = turn;
        }
    }
    return next;
}

std::vector<int> LargestOutline(Combination& work) {
    std::vector<int> largest;
    double largestArea = 0;
    bool largestHasFirst = false;
    for (Piece& start : work.pieces) {
        std::vector<int> outline;
        bool hasFirst = false;
        Piece* piece = start.isUsed ? nullptr : &start;
        while (piece != nullptr) {
            piece->isUsed = true;
            hasFirst |= piece->isOfFirst;
            outline.push_back(piece->from);
            piece = piece->to != start.from ? NextPiece(work, *piece) : nullptr;
        }
        const double area = AreaOf(work.points, outline);
        if (area > 0 && std::pair(hasFirst, area) > std::pair(largestHasFirst, largestArea)) {
            largest = std::move(outline);
            largestArea = area;
            largestHasFirst = hasFirst;
        }
    }
    return largest;
}

} // namespace

void CleanFormOutline(Form2D& form) {
    constexpr float shortest = 0.01f, straightest = 0.99f;
    for (int i = 0; i < form.count && form.count >= 2;) {
        const Vec2 point = form.points[i];
        Vec2 incoming = point - form.points[(i - 1 + form.count) % form.count];
        Vec2 outgoing = form.points[(i + 1) % form.count] - point;
        const bool isShort = Vec2Length(outgoing) < shortest;
        Vec2Normalize(incoming);
        Vec2Normalize(outgoing);
        const float turn = incoming.x * outgoing.x + incoming.y * outgoing.y;
        if (isShort || std::abs(turn) > straightest) {
            RemoveFormPoint(form, i);
        } else {
            i++;
        }
    }
}

Form2D JoinedForms(const Form2D& a, const Form2D& b) {
    Form2D joined;
    for (const Form2D* form : {&a, &b}) {
        for (const Vec2& point : PointsOf(*form)) {
            AddFormPoint(joined, point);
        }
    }
    CleanFormOutline(joined);
    return joined;
}

Form2D CombineForms(const Form2D& a, const Form2D& b, FormsOperation operation) {
    Combination work;
    const Outline first = OutlineOf(work, a), second = OutlineOf(work, b);
    const std::vector<int> firstSplit = SplitOutline(work, first, second);
    const std::vector<int> secondSplit = SplitOutline(work, second, first);
    std::vector<int> combined = first.points; // all that comes of two wild scribbles
    if (work.points.size() <= mostPoints) {
        KeepPieces(work, firstSplit, second.points, true, operation);
        KeepPieces(work, secondSplit, first.points, false, operation);
        combined = LargestOutline(work);
    }
    if (first.wasClockwise) {
        std::ranges::reverse(combined);
    }
    Form2D result;
    for (const int number : combined) {
        const Point& point = work.points[number];
        AddFormPoint(result, {static_cast<float>(point.x), static_cast<float>(point.y)});
    }
    CleanFormOutline(result);
    return result;
}
