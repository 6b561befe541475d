#!/usr/bin/env python3
"""Writes the ready-made objects of the menu "Elements" into data/elements.

Each is one closed solid around the origin, so that boolean operations can use it. In the files up
is +y. Faces are built anticlockwise as seen from outside, and written the other way round, which is
how the system runs them.
"""

import math
import pathlib
import struct

MAP_SCALE = 0.25  # a texture covers four units


def turn(a, b, c):
    """Positive when the three points of a plane run anticlockwise."""
    return (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0])


def triangulate(outline):
    """Cuts off one ear after the other; gives triples of places in the outline."""
    left, triangles = list(range(len(outline))), []
    while len(left) >= 3:
        for i in range(len(left)):
            ear = (left[i - 2], left[i - 1], left[i])
            a, b, c = (outline[k] for k in ear)
            others = (outline[k] for k in left if k not in ear)
            if turn(a, b, c) > 1e-9 and not any(
                min(turn(a, b, p), turn(b, c, p), turn(c, a, p)) > -1e-9 for p in others
            ):
                triangles.append(ear)
                left.remove(ear[1])
                break
        else:
            raise ValueError("The outline doesn't run anticlockwise.")
    return triangles


def quad(a, b, c, d):
    """Triangles of corners (x, y, z, u, v); one whose corners fall together is left out."""
    return [t for t in ((a, b, c), (a, c, d)) if len({corner[:3] for corner in t}) == 3]


def extrude(outline, depth):
    """The solid of an anticlockwise outline in x and y, drawn out along z."""
    half, faces, way = depth / 2, [], 0
    for ear in triangulate(outline):
        points = [outline[k] for k in ear]
        faces.append([(x, y, half, x, -y) for x, y in points])
        faces.append([(x, y, -half, -x, -y) for x, y in reversed(points)])
    for side, (p, q) in enumerate(zip(outline, outline[1:] + outline[:1])):
        # The gap on the map gives each side vertices of its own, and so sharp edges.
        start = way + side / 100
        way += math.dist(p, q)
        end = way + side / 100
        faces += quad((*p, half, start, 0), (*p, -half, start, depth),
                      (*q, -half, end, depth), (*q, half, end, 0))
    return faces


def lathe(profile, segments=16):
    """The solid of points (radius, y) from the bottom up, turned about the y axis."""
    profile = [(0, profile[0][1]), *profile, (0, profile[-1][1])]
    around = 2 * math.pi * max(radius for radius, _ in profile)

    def corner(point, segment, way):
        angle = 2 * math.pi * (segment % segments + 0.5) / segments
        return (point[0] * math.sin(angle), point[1], point[0] * math.cos(angle),
                around * segment / segments, -way)

    faces, way = [], 0
    for low, high in zip(profile, profile[1:]):
        start = way + 0.01
        way = start + math.dist(low, high)
        for i in range(segments):
            faces += quad(corner(low, i, start), corner(low, i + 1, start),
                          corner(high, i + 1, way), corner(high, i, way))
    return faces


def mirrored(right_half):
    return right_half + [(-x, y) for x, y in reversed(right_half) if x != 0]


def arc(radius, y, degrees):
    return [(round(radius * math.cos(math.radians(d)), 6), y + radius * math.sin(math.radians(d)))
            for d in degrees]


ELEMENTS = {
    "Archway": extrude(
        [(-2, -2), (-1.2, -2), *arc(1.2, 0.2, range(180, -1, -20)), (1.2, -2), (2, -2), (2, 2),
         (-2, 2)], 0.8),
    "Barrel": lathe([(0.7, -1), (0.85, -0.6), (0.9, 0), (0.85, 0.6), (0.7, 1)]),
    "Battlement": extrude(mirrored(
        [(2, -1), (2, 1), (1.2, 1), (1.2, 0.2), (0.4, 0.2), (0.4, 1)]), 0.8),
    "Beam": extrude(mirrored(
        [(0.5, -0.5), (0.5, -0.3), (0.12, -0.3), (0.12, 0.3), (0.5, 0.3), (0.5, 0.5)]), 4),
    "Bench": extrude(mirrored(
        [(1, 0.2), (1, -0.5), (1.3, -0.5), (1.3, 0.2), (1.6, 0.2), (1.6, 0.5)]), 1),
    "Column": lathe([(0.7, -2), (0.7, -1.8), (0.5, -1.6), (0.42, 1.6), (0.65, 1.8), (0.65, 2)]),
    "Gear": extrude([point for tooth in range(0, 360, 30) for point in
                     arc(1.2, 0, [tooth]) + arc(1.5, 0, [tooth + 5, tooth + 14]) +
                     arc(1.2, 0, [tooth + 19])], 0.5),
    "House": extrude(mirrored([(1.6, -2), (1.6, 0.4), (2, 0.4), (0, 2)]), 5),
    "Ramp": extrude([(-2, -1), (2, -1), (2, 1)], 2),
    "Table": lathe([(0.7, -0.8), (0.7, -0.7), (0.15, -0.55), (0.15, 0.6), (1.4, 0.6), (1.4, 0.8)]),
    "Vase": lathe([(0.35, -1), (0.7, -0.4), (0.7, 0.1), (0.28, 0.65), (0.42, 1)]),
}


def file_bytes(faces):
    numbers = {}
    corners = [numbers.setdefault(corner, len(numbers)) for face in faces for corner in face[::-1]]
    return (struct.pack("<10sii", b"3Dv1.0", len(numbers), len(faces)) +
            b"".join(struct.pack("<5f", x, y, z, u * MAP_SCALE, v * MAP_SCALE)
                     for x, y, z, u, v in numbers) +
            struct.pack(f"<{len(corners)}i", *corners))


if __name__ == "__main__":
    folder = pathlib.Path(__file__).resolve().parent.parent / "data" / "elements"
    folder.mkdir(exist_ok=True)
    for name, element in ELEMENTS.items():
        (folder / f"{name}.3d").write_bytes(file_bytes(element))
