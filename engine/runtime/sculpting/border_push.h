#pragma once

struct Object3D;

// Gives an open surface a rim: of each face with an open edge, the corner across from that edge
// moves back along the face's normal. Faces without any neighbour stay.
void PushBorderVertices(Object3D& object, float offset);
