#pragma once

// The pushes with which bodies keep out of what they touch.

#include <span>

#include "engine/physics/link_solver.h"

// Turns the contacts of all props into forces for the next sub-step, and records them for scripts.
// What lies on several points, or on each other, comes to rest, and a linked body carries what
// hangs on it. The contacts of two bodies stand together in the list.
void AnswerContacts(PhysicsWorld& world, const std::vector<FoundContact>& found,
                    std::span<SolverChain> chains = {});
