#include "engine/physics/physics_2d_step.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>

#include "engine/physics/physics_2d_contacts.h"
#include "engine/physics/physics_2d_neighbours.h"
#include "engine/physics/physics_2d_solver.h"

namespace {

// Bodies that a joint holds together don't push each other apart.
using JoinedPairs = std::set<std::pair<int, int>>; // by their indexes

JoinedPairs FindJoinedPairs(const Physics2DWorld& world) {
    JoinedPairs pairs;
    for (const std::vector<Joint2D>& joints : world.joints) {
        for (const Joint2D& joint : joints) {
            if (joint.bodyB != nullptr && !joint.spring) {
                pairs.insert(std::minmax(joint.bodyA->index, joint.bodyB->index));
            }
        }
    }
    return pairs;
}

bool MayCollide(const Body2D& a, const Body2D& b) {
    return b.kind == BodyKind2D::Static || a.jointClass != b.jointClass ||
           (!a.noCollisionWithinClass && !b.noCollisionWithinClass);
}

void NoteHits(Physics2DWorld& world, const Contact2D& contact) {
    Body2D& a = *world.dynamicBodies[~contact.a];
    if (contact.b >= 0) {
        a.hitGround = true;
    } else {
        a.hitObject = world.dynamicBodies[~contact.b]->hitObject = true;
    }
}

// ---- Contacts, by their bodies: those of a dynamic body stand together, first with static ones

std::pair<int, int> OrderOf(const Contact2D& contact) {
    constexpr int behindStatic = 1 << 20;
    return {~contact.a, contact.b >= 0 ? contact.b : behindStatic + ~contact.b};
}

bool HaveTouched(const Physics2DWorld& world, const Body2D& a, const Body2D& b) {
    if (a.shape == BodyShape2D::Ball || b.shape == BodyShape2D::Ball || (a.closed && b.closed)) {
        return false; // Collide2D doesn't ask
    }
    const auto contacts = std::ranges::equal_range(
        world.contacts, OrderOf({.a = a.index, .b = b.index}), {}, OrderOf);
    return std::ranges::any_of(contacts, &Contact2D::touches);
}

// Gives each the impulse that the nearest contact of the same bodies had in the last sub-step.
void KeepImpulses(Physics2DWorld& world, std::vector<Contact2D>& contacts) {
    std::vector<Contact2D>& last = world.contacts;
    size_t begin = 0;
    for (Contact2D& contact : contacts) {
        const auto order = OrderOf(contact);
        while (begin < last.size() && OrderOf(last[begin]) < order) {
            begin++;
        }
        Contact2D* nearest = nullptr;
        float least = 0.1f * world.dynamicBodies[~contact.a]->radius;
        for (size_t i = begin; i < last.size() && OrderOf(last[i]) == order; i++) {
            const float distance = Vec2Length(last[i].point - contact.point);
            if (distance < least && Vec2Dot(last[i].normal, contact.normal) > 0.9f) {
                least = distance;
                nearest = &last[i];
            }
        }
        if (nearest != nullptr) {
            contact.impulse = nearest->impulse;
            contact.frictionImpulse = nearest->frictionImpulse;
            nearest->normal = {}; // each is taken once
        }
    }
}

// That bodies may have within a time.
void FindContacts(Physics2DWorld& world, const JoinedPairs& joined, float time) {
    const Neighbours2D& neighbours = *world.neighbours;
    std::vector<Contact2D>& found = world.solver->found;
    found.clear();
    for (size_t i = neighbours.staticCount; i < neighbours.bodies.size(); i++) {
        const Body2D& body = *neighbours.bodies[i];
        for (const Neighbour2D& neighbour : NeighboursOf2D(neighbours, static_cast<int>(i))) {
            const Body2D& other = *neighbours.bodies[neighbour.body];
            if (!MayCollide(body, other) ||
                !Touch(neighbours.reach[i], neighbours.reach[neighbour.body])) {
                continue;
            }
            const size_t first = found.size();
            Collide2D(body, other, neighbour.segments, GapToClose2D(body, other, time), found,
                      HaveTouched(world, body, other));
            if (body.jointed && other.jointed &&
                joined.contains(std::minmax(body.index, other.index))) {
                for (size_t k = first; k < found.size(); k++) {
                    if (found[k].depth > 0) {
                        NoteHits(world, found[k]);
                    }
                }
                found.resize(first);
            }
        }
    }
    KeepImpulses(world, found);
    world.contacts.swap(found);
}

// ---- The step

// Too long ones are parted, or piles would give way.
struct SubSteps {
    int ofIteration = 1;
    int count = 1; // in all

    explicit SubSteps(int iterations) {
        constexpr int least = 8;
        ofIteration = std::max(1, (least + iterations - 1) / iterations);
        count = ofIteration * iterations;
    }
};

// Whether in the next sub-step, the last of this time, a body may reach what it has no contacts
// with yet: the wall behind it after a hit, or the next segment of the ground that it flies along.
bool OutrunsContacts(const Physics2DWorld& world, float time) {
    for (size_t i = 0; i < world.dynamicBodies.size(); i++) {
        const Body2D& body = *world.dynamicBodies[i];
        const Mover2D& mover = world.solver->movers[i];
        const float speed = Vec2Length(mover.velocity);
        const float faster =
            speed - Vec2Length(body.velocity) +
            (std::fabs(mover.turning) - std::fabs(TurningSpeed2D(body))) * body.radius;
        if (faster * world.solver->subStep > 0.1f * body.radius || speed * time > body.radius) {
            return true;
        }
    }
    return false;
}

// Runs sub-steps with the same contacts, until `end` at most. Returns the next one.
int RunSubSteps(Physics2DWorld& world, const JoinedPairs& joined, const SubSteps& subSteps,
                int begin, int end) {
    Solver2D& solver = *world.solver;
    solver.share = static_cast<float>(begin) / static_cast<float>(subSteps.count);
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        UpdateBodyFrame2D(*body);
    }
    const float time = solver.subStep * static_cast<float>(end - begin);
    UpdateNeighbours2D(*world.neighbours, time);
    FindContacts(world, joined, time);
    BeginSubSteps2D(world, solver);
    int next = begin;
    while (next < end &&
           (next == begin ||
            !OutrunsContacts(world, solver.subStep * static_cast<float>(next + 1 - begin)))) {
        SolveSubStep2D(world, solver);
        next++;
        if (next % subSteps.ofIteration == 0) {
            for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
                body->acceleration = body->force * (1 / solver.stepTime) - Vec2{0, world.gravity};
                body->force = {};
            }
        }
    }
    EndSubSteps2D(world, solver);
    for (const Contact2D& contact : world.contacts) {
        if (contact.touches) {
            NoteHits(world, contact);
        }
    }
    return next;
}

void FindResting(const Physics2DWorld& world, Body2D& body) {
    constexpr int longEnough = 10;
    const bool isStill = (body.hitGround || body.hitObject) &&
                         Vec2Length(body.velocity) <= world.velocityPrecision &&
                         std::fabs(body.angularVelocity) <= world.angularPrecision;
    body.stillSteps = isStill ? std::min(body.stillSteps + 1, longEnough) : 0;
    body.resting = body.stillSteps == longEnough;
}

} // namespace

void UpdateBodyFrame2D(Body2D& body) {
    if (body.shape == BodyShape2D::Ball) {
        const Vec2 half = {body.radius, body.radius};
        body.worldMin = body.position - half;
        body.worldMax = body.position + half;
        return;
    }
    constexpr float infinite = std::numeric_limits<float>::infinity();
    Vec2 min = {infinite, infinite}, max = {-infinite, -infinite};
    const float c = std::cos(body.angle), s = std::sin(body.angle);
    const auto place = [&](Vec2 end) {
        const Vec2 point = body.position + Vec2{end.x * c + end.y * s, end.y * c - end.x * s};
        min = {std::min(min.x, point.x), std::min(min.y, point.y)};
        max = {std::max(max.x, point.x), std::max(max.y, point.y)};
        return point;
    };
    for (Segment2D& segment : body.segments) {
        segment.world1 = place(segment.base1);
        segment.world2 = place(segment.base2);
        const Vec2 along = segment.world1 - segment.world2;
        segment.normal =
            segment.length > 0 ? Vec2{along.y, -along.x} * (1 / segment.length) : Vec2{};
    }
    body.worldMin = min;
    body.worldMax = max;
}

void Process2DPhysics(Physics2DWorld& world, float dt) {
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        body->hitGround = false;
        body->hitObject = false;
    }
    if (world.iterations <= 0 || !(dt > 0) || !std::isfinite(dt)) {
        return;
    }
    // Static bodies count where they are in the end; contacts know how far they have yet to come.
    for (const std::unique_ptr<Body2D>& body : world.staticBodies) {
        UpdateBodyFrame2D(*body);
    }
    if (!world.neighbours) {
        world.neighbours = std::make_shared<Neighbours2D>();
        world.solver = std::make_shared<Solver2D>();
    }
    StartNeighbours2D(*world.neighbours, world);
    const JoinedPairs joined = FindJoinedPairs(world);
    const SubSteps subSteps(world.iterations);
    world.solver->stepTime = dt;
    world.solver->subStep = dt / static_cast<float>(subSteps.count);
    world.longestSubStep = std::max(world.solver->subStep, 0.8f * world.longestSubStep);
    world.solver->shortness = world.solver->subStep / world.longestSubStep;
    constexpr int mostWithSameContacts = 5;
    for (int i = 0; i < subSteps.count;) {
        i = RunSubSteps(world, joined, subSteps, i,
                        std::min(i + mostWithSameContacts, subSteps.count));
    }
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        FindResting(world, *body);
    }
    for (const std::unique_ptr<Body2D>& body : world.staticBodies) {
        body->stood = true;
        body->startPosition = body->position;
        body->startAngle = body->angle;
    }
}
