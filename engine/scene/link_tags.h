#pragma once

// Lines in the text of an added object that tie its body to the world or to another object:
//
//     [4] DLINK (MIDDLE)            joins the object to added object 4, halfway between them
//     SPIVOTY ( 3 7)                lets it turn about y, at the mean of its vertices 3 and 7
//     SSPRING (3.5) XYZ (0 10 0)    hangs it on a spring of this stiffness from a point
//
// S words tie it to the world, D words to another object: LINK, PIVOT with an axis, SPRING, and
// DBALL. Points are a list of vertices, MIDDLE, THIS or, with XYZ, three numbers. REL turns the
// axis of a pivot with the objects. Other lines mean nothing here.

#include <optional>
#include <string_view>
#include <vector>

#include "engine/math/vectors.h"

enum class LinkWord { Link, Pivot, Spring, Ball };
enum class LinkPoint { Vertices, Coordinates, Middle, Owner };

struct LinkTag {
    LinkWord word = LinkWord::Link;
    bool toObject = false; // else to the world
    int object = -1;       // that it names; -1: none
    LinkPoint point = LinkPoint::Vertices;
    std::string_view points; // the numbers of the vertices
    std::optional<Vec3> coordinates;
    std::optional<Vec3> axis;
    bool turnsAxis = false;
    float stiffness = 1;
};

// Of one line, in the order in which they are made. Their points stand in the line.
std::vector<LinkTag> ReadLinkTags(std::string_view line);
