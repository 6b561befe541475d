#include "engine/physics/link_solver.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <unordered_map>

#include "engine/physics/props.h"

namespace {

// The speeds of a body: angular, then linear.
using Speeds = std::array<float, 6>;

Speeds Join(const Vec3& angular, const Vec3& linear) {
    return {angular.x, angular.y, angular.z, linear.x, linear.y, linear.z};
}

Vec3 Angular(const Speeds& speeds) {
    return {speeds[0], speeds[1], speeds[2]};
}

Vec3 Linear(const Speeds& speeds) {
    return {speeds[3], speeds[4], speeds[5]};
}

bool IsFinite(const Speeds& speeds) {
    return std::all_of(speeds.begin(), speeds.end(),
                       [](float speed) { return std::isfinite(speed); });
}

int RowCount(LinkKind kind) {
    switch (kind) {
        case LinkKind::Point:
            return 3;
        case LinkKind::Hinge:
        case LinkKind::FixedHinge:
            return 5;
        default:
            return 4;
    }
}

// ---- The equations of the links: what they say about the speeds of their bodies.

void FillRows(PhysicsLink& link) {
    const Vec3 armA = Transformed(link.anchorA, link.propA->rotationMatrix);
    const Vec3 axis = Transformed(link.axisA, link.propA->rotationMatrix);
    const Vec3 armB =
        link.propB != nullptr ? Transformed(link.anchorB, link.propB->rotationMatrix) : Vec3{};
    const auto fill = [&](MatrixN& rows, const Vec3& arm, float side) {
        switch (link.kind) {
            case LinkKind::Joint:
            case LinkKind::Fixed:
                JointPointAxisRows(rows, arm, side);
                break;
            case LinkKind::Point:
                JointPointRows(rows, arm, side);
                break;
            case LinkKind::Hinge:
            case LinkKind::FixedHinge:
                JointHingeFreeRows(rows, arm, axis, side);
                // Both bodies turn alike across the axis.
                for (int column = 0; column < 3; column++) {
                    rows(3, column) *= side;
                    rows(4, column) *= side;
                }
                break;
            case LinkKind::Spring:
            case LinkKind::FixedSpring:
                JointPointScaledRows(rows, arm, side, link.stiffness);
                break;
        }
    };
    fill(link.rowsA, armA, 1);
    if (link.propB != nullptr) {
        fill(link.rowsB, armB, -1);
    }
}

// How far the link's points have to move towards each other.
Vec3 Gap(const PhysicsWorld& world, const PhysicsLink& link) {
    const Vec3 pointA = Transformed(link.anchorA, link.propA->collisionMatrix);
    const Vec3 pointB = link.propB != nullptr
                            ? Transformed(link.anchorB, link.propB->collisionMatrix)
                            : link.worldPoint;
    const Vec3 gap = pointB - pointA;
    const float pull = std::abs(link.stretch * link.stiffness);
    switch (link.kind) {
        case LinkKind::Spring:
            return gap * pull;
        case LinkKind::FixedSpring:
            return gap * (pull / static_cast<float>(world.subSteps));
        default:
            return gap;
    }
}

// One side of one link.
struct Hold {
    int link = 0;
    const MatrixN* rows = nullptr;
};

// Pushes along the links' equations, one for each, and what they do to the bodies. A symmetric
// matrix says how each push acts on each equation; of its rows only what follows the first element
// that isn't zero is kept, as links mostly act on their neighbours.
class ChainEquations {
public:
    explicit ChainEquations(const LinkChain& chain) : chain(chain), holds(chain.props.size()) {
        for (int i = 0; i < static_cast<int>(chain.links.size()); i++) {
            const PhysicsLink& link = *chain.links[i];
            holds[link.slotA].push_back({i, &link.rowsA});
            if (link.slotB >= 0) {
                holds[link.slotB].push_back({i, &link.rowsB});
            }
        }
        Build();
        Factorise();
    }

    // The change of speeds that gives each equation this value.
    std::vector<Speeds> Solve(std::vector<double> values) const {
        const int count = chain.totalRows;
        for (int i = 0; i < count; i++) {
            double sum = values[i];
            for (int j = first[i]; j < i; j++) {
                sum -= At(i, j) * values[j];
            }
            values[i] = At(i, i) > 0 ? sum / At(i, i) : 0;
        }
        for (int i = count - 1; i >= 0; i--) {
            values[i] = At(i, i) > 0 ? values[i] / At(i, i) : 0;
            for (int j = first[i]; j < i; j++) {
                values[j] -= At(i, j) * values[i];
            }
        }

        std::vector<Speeds> changes(chain.props.size());
        for (size_t slot = 0; slot < holds.size(); slot++) {
            Speeds push = {};
            for (const Hold& hold : holds[slot]) {
                const int row = chain.links[hold.link]->firstRow;
                for (int i = 0; i < hold.rows->rows; i++) {
                    for (int k = 0; k < 6; k++) {
                        push[k] += (*hold.rows)(i, k) * static_cast<float>(values[row + i]);
                    }
                }
            }
            changes[slot] = Moved(*chain.props[slot], push);
        }
        return changes;
    }

private:
    // What a push does to the body's speeds.
    static Speeds Moved(const Prop& prop, const Speeds& push) {
        return Join(Transformed(Angular(push), prop.worldInverseInertia),
                    Linear(push) * prop.inverseMass);
    }

    double& At(int row, int column) { return elements[start[row] + column - first[row]]; }
    double At(int row, int column) const { return elements[start[row] + column - first[row]]; }

    void Build() {
        first.resize(chain.totalRows);
        for (const auto& link : chain.links) {
            for (int i = 0; i < link->rowCount; i++) {
                first[link->firstRow + i] = link->firstRow;
            }
        }
        for (const std::vector<Hold>& links : holds) {
            if (links.empty()) {
                continue;
            }
            const int earliest = chain.links[links.front().link]->firstRow;
            for (const Hold& hold : links) {
                const PhysicsLink& link = *chain.links[hold.link];
                for (int i = 0; i < link.rowCount; i++) {
                    int& begin = first[link.firstRow + i];
                    begin = std::min(begin, earliest);
                }
            }
        }
        size_t size = 0;
        for (int i = 0; i < chain.totalRows; i++) {
            start.push_back(size);
            size += i - first[i] + 1;
        }
        elements.assign(size, 0);

        for (size_t slot = 0; slot < holds.size(); slot++) {
            for (const Hold& hold : holds[slot]) {
                AddColumns(*chain.props[slot], holds[slot], hold);
            }
        }
    }

    // What the pushes of one link do to the equations of itself and all later ones at the prop.
    void AddColumns(const Prop& prop, const std::vector<Hold>& links, const Hold& pushing) {
        const int column = chain.links[pushing.link]->firstRow;
        for (int j = 0; j < pushing.rows->rows; j++) {
            Speeds push;
            for (int k = 0; k < 6; k++) {
                push[k] = (*pushing.rows)(j, k);
            }
            const Speeds speeds = Moved(prop, push);
            for (const Hold& hold : links) {
                const int row = chain.links[hold.link]->firstRow;
                for (int i = 0; i < hold.rows->rows && hold.link >= pushing.link; i++) {
                    if (row + i >= column + j) {
                        double& element = At(row + i, column + j);
                        for (int k = 0; k < 6; k++) {
                            element += (*hold.rows)(i, k) * speeds[k];
                        }
                    }
                }
            }
        }
    }

    // Into a triangular matrix whose square it is. Equations that follow from earlier ones (closed
    // loops, doubled joints, immovable bodies) get a 0 on the diagonal and no push.
    void Factorise() {
        constexpr double independent = 1e-6;
        for (int i = 0; i < chain.totalRows; i++) {
            const double whole = At(i, i);
            for (int j = first[i]; j <= i; j++) {
                double sum = At(i, j);
                for (int k = std::max(first[i], first[j]); k < j; k++) {
                    sum -= At(i, k) * At(j, k);
                }
                if (j < i) {
                    At(i, j) = At(j, j) > 0 ? sum / At(j, j) : 0;
                } else {
                    At(i, i) = sum > independent * whole ? std::sqrt(sum) : 0;
                }
            }
        }
    }

    const LinkChain& chain;
    std::vector<std::vector<Hold>> holds; // of each prop, in the order of the links
    std::vector<int> first;               // column that is kept, of each row
    std::vector<size_t> start;            // of each row in the elements
    std::vector<double> elements;
};

// ---- Moving the props

// A bend beyond the limit turns the axis about which the first body loses its turning.
std::vector<Vec3> FindTurningAxes(const LinkChain& chain) {
    std::vector<Vec3> axes;
    for (const Prop* prop : chain.props) {
        Vec3& axis = axes.emplace_back(prop->angularVelocity);
        Vec3Normalize(axis);
    }
    for (const auto& link : chain.links) {
        if (!(link->angleLimit > 0) || link->propB == nullptr) {
            continue;
        }
        Vec3 armA = Transformed(link->anchorA, link->propA->rotationMatrix);
        Vec3 armB = Transformed(link->anchorB, link->propB->rotationMatrix);
        if (Vec3Length(armA) > 1e-5f && Vec3Length(armB) > 1e-5f) {
            Vec3Normalize(armA);
            Vec3Normalize(armB);
            const float angle = std::acos(std::clamp(-Vec3Dot(armA, armB), -1.0f, 1.0f));
            if (angle > link->angleLimit) {
                Vec3 across = Cross(armB, armA);
                Vec3Normalize(across);
                axes[link->slotA] += across * (link->angleLimit - angle);
            }
        }
    }
    return axes;
}

// The speeds after the forces of the sub-step, as if there were no links.
std::vector<Speeds> FindFreeSpeeds(const LinkChain& chain, float time) {
    const std::vector<Vec3> axes = FindTurningAxes(chain);
    std::vector<Speeds> speeds;
    for (size_t i = 0; i < chain.props.size(); i++) {
        const Prop& prop = *chain.props[i];
        const Vec3 lost = axes[i] * (prop.angularDamping * Vec3Dot(prop.angularVelocity, axes[i]));
        speeds.push_back(
            Join(prop.angularVelocity - lost +
                     Transformed(prop.torqueAccumulator, prop.worldInverseInertia) * time,
                 prop.velocity + prop.forceAccumulator * (time * prop.inverseMass)));
    }
    return speeds;
}

// Takes out of the speeds what the links don't allow.
void HoldTogether(const LinkChain& chain, std::vector<Speeds>& speeds) {
    std::vector<double> values(chain.totalRows);
    const auto add = [&](const PhysicsLink& link, const MatrixN& rows, int slot) {
        for (int i = 0; i < link.rowCount; i++) {
            for (int k = 0; k < 6; k++) {
                values[link.firstRow + i] -= rows(i, k) * speeds[slot][k];
            }
        }
    };
    for (const auto& link : chain.links) {
        add(*link, link->rowsA, link->slotA);
        if (link->slotB >= 0) {
            add(*link, link->rowsB, link->slotB);
        }
    }
    const std::vector<Speeds> changes = ChainEquations(chain).Solve(std::move(values));
    for (size_t i = 0; i < speeds.size(); i++) {
        for (int k = 0; k < 6; k++) {
            speeds[i][k] += changes[i][k];
        }
    }
}

void MoveProps(const LinkChain& chain, const std::vector<Speeds>& speeds, float time) {
    for (size_t i = 0; i < chain.props.size(); i++) {
        Prop& prop = *chain.props[i];
        if (prop.inverseMass > 0 && IsFinite(speeds[i])) {
            prop.position += prop.velocity * time;
            TurnOrientation(prop.orientation, prop.angularVelocity, time);
            prop.angularVelocity = Angular(speeds[i]);
            prop.velocity = Linear(speeds[i]);
        }
        RefreshPropWorldState(prop);
    }
}

void CloseGaps(const PhysicsWorld& world, const LinkChain& chain) {
    std::vector<double> values(chain.totalRows);
    for (const auto& link : chain.links) {
        FillRows(*link);
        const Vec3 gap = Gap(world, *link);
        values[link->firstRow] = gap.x;
        values[link->firstRow + 1] = gap.y;
        values[link->firstRow + 2] = gap.z;
    }
    const std::vector<Speeds> moves = ChainEquations(chain).Solve(std::move(values));
    for (size_t i = 0; i < chain.props.size(); i++) {
        Prop& prop = *chain.props[i];
        if (IsFinite(moves[i])) {
            prop.position += Linear(moves[i]);
            TurnOrientation(prop.orientation, Angular(moves[i]), 1);
            RefreshPropWorldState(prop);
        }
    }
}

// Nothing moves or pulls, and no gap is left to close.
bool IsAtRest(const PhysicsWorld& world, const LinkChain& chain) {
    constexpr float closed = 1e-4f;
    const Vec3 none;
    return std::all_of(chain.props.begin(), chain.props.end(),
                       [&](const Prop* prop) {
                           return prop->resting && prop->velocity == none &&
                                  prop->angularVelocity == none && prop->forceAccumulator == none &&
                                  prop->torqueAccumulator == none;
                       }) &&
           std::all_of(chain.links.begin(), chain.links.end(), [&](const auto& link) {
               return Vec3LengthSquared(Gap(world, *link)) < closed * closed;
           });
}

void FallAsleep(const LinkChain& chain) {
    constexpr float slow = 0.01f;
    for (Prop* prop : chain.props) {
        if (Vec3Length(prop->velocity) > slow || Vec3Length(prop->angularVelocity) > slow) {
            continue;
        }
        if (prop->restCountdown < 1) {
            prop->resting = true;
            prop->velocity = prop->angularVelocity = {};
        } else {
            prop->restCountdown--;
        }
    }
}

} // namespace

void PrepareLinkChain(LinkChain& chain) {
    std::unordered_map<const Prop*, int> slots;
    chain.props.clear();
    const auto slotOf = [&](Prop* prop) {
        const auto [slot, isNew] = slots.try_emplace(prop, static_cast<int>(chain.props.size()));
        if (isNew) {
            chain.props.push_back(prop);
        }
        return slot->second;
    };
    chain.totalRows = 0;
    for (const auto& link : chain.links) {
        link->slotA = slotOf(link->propA);
        link->slotB = link->propB != nullptr ? slotOf(link->propB) : -1;
        link->firstRow = chain.totalRows;
        link->rowCount = RowCount(link->kind);
        chain.totalRows += link->rowCount;
    }
}

void SolveLinkChain(PhysicsWorld& world, LinkChain& chain, float time) {
    if (IsAtRest(world, chain)) {
        return;
    }
    std::vector<Speeds> speeds = FindFreeSpeeds(chain, time);
    for (Prop* prop : chain.props) {
        if (chain.relaxed) {
            prop->restCountdown = std::max(prop->restCountdown, world.staticIterations);
        } else {
            prop->resting = false;
        }
    }
    if (!chain.relaxed) {
        for (const auto& link : chain.links) {
            FillRows(*link);
        }
        HoldTogether(chain, speeds);
    }
    MoveProps(chain, speeds, time);
    CloseGaps(world, chain);
    FallAsleep(chain);
}

void ApplySprings(PhysicsWorld& world) {
    for (const auto& chain : world.links) {
        for (const auto& link : chain->links) {
            const bool fixed = link->kind == LinkKind::FixedSpring;
            if (!fixed && link->kind != LinkKind::Spring) {
                continue;
            }
            Prop& prop = *link->propA;
            Vec3 way = prop.position - (fixed ? link->worldPoint : link->propB->position);
            link->stretch = Vec3NormalizeReturnLength(way) - link->restLength;
            const float strength = fixed ? 15.0f : 10.0f * static_cast<float>(world.subSteps);
            const Vec3 force = way * (strength * prop.mass * link->stiffness * link->stretch);
            prop.forceAccumulator -= force;
            if (!fixed) {
                link->propB->forceAccumulator += force;
            }
        }
    }
}
