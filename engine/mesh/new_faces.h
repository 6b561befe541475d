#pragma once

// Of one new object: a sphere with the most segments that the dialog takes.
constexpr int mostNewFaces = 1 << 21;
