#include "engine/physics/physics_2d_joints.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <span>

#include "engine/physics/banded_matrix.h"

namespace {

// Turning, x and y of a body.
struct Motion {
    double part[3] = {};
};

// One body of a joint, with its columns of the joint's two rows.
struct JointSide {
    int body = 0; // solver index
    double rows[2][3] = {};
};

struct JointRows {
    JointSide sides[2];
    int sideCount = 0;
};

struct Solver {
    std::vector<Body2D*> bodies; // all jointed ones, by their solver index
    std::vector<Motion> weights; // how easily each moves
    std::vector<Motion> motions; // without the joints, and after Solve with them
    std::vector<JointRows> joints;
    std::vector<double> targets; // two numbers that each joint's rows shall give; then its pulls
    std::vector<int> firstJoint; // of each body
    std::vector<int> firstColumns;
    BandedMatrix matrix;
    MatrixN jacobian;
};

// Fills in the joint's rows. What has no finite place in the world is left out.
void AddJointRows(Solver& solver, const Joint2D& joint, Vec2 target) {
    JointJacobian2D(solver.jacobian, joint);
    JointRows rows;
    double sum = target.x + target.y;
    for (const Body2D* const body : {joint.bodyA, joint.bodyB}) {
        if (!body) {
            continue;
        }
        JointSide& side = rows.sides[rows.sideCount];
        side.body = body->solverIndex;
        for (int row = 0; row < 2; row++) {
            for (int part = 0; part < 3; part++) {
                side.rows[row][part] = solver.jacobian(row, rows.sideCount * 3 + part);
                sum += side.rows[row][part];
            }
        }
        rows.sideCount++;
    }
    if (std::isfinite(sum)) {
        solver.joints.push_back(rows);
        solver.targets.insert(solver.targets.end(), {target.x, target.y});
    }
}

// How the pulls of one joint act on the rows of another through a body that both hold.
void AddCoupling(BandedMatrix& matrix, int joint, const JointSide& side, int other,
                 const JointSide& otherSide, const Motion& weight) {
    for (int row = 0; row < 2; row++) {
        for (int column = 0; column < (joint == other ? row + 1 : 2); column++) {
            double& element = matrix.At(2 * joint + row, 2 * other + column);
            for (int part = 0; part < 3; part++) {
                element += side.rows[row][part] * weight.part[part] * otherSide.rows[column][part];
            }
        }
    }
}

void BuildMatrix(Solver& solver) {
    const int jointCount = static_cast<int>(solver.joints.size());
    solver.firstJoint.assign(solver.bodies.size(), jointCount);
    solver.firstColumns.clear();
    for (int j = 0; j < jointCount; j++) {
        int first = j;
        for (int i = 0; i < solver.joints[j].sideCount; i++) {
            int& firstOfBody = solver.firstJoint[solver.joints[j].sides[i].body];
            firstOfBody = std::min(firstOfBody, j);
            first = std::min(first, firstOfBody);
        }
        solver.firstColumns.insert(solver.firstColumns.end(), 2, 2 * first);
    }
    LayOutBanded(solver.matrix, solver.firstColumns);
    for (int j = 0; j < jointCount; j++) {
        const JointRows& rows = solver.joints[j];
        for (int other = solver.firstColumns[2 * j] / 2; other <= j; other++) {
            const JointRows& otherRows = solver.joints[other];
            for (int k = 0; k < rows.sideCount; k++) {
                for (int i = 0; i < otherRows.sideCount; i++) {
                    if (otherRows.sides[i].body == rows.sides[k].body) {
                        AddCoupling(solver.matrix, j, rows.sides[k], other, otherRows.sides[i],
                                    solver.weights[rows.sides[k].body]);
                    }
                }
            }
        }
    }
}

// Changes the motions so that the joints' rows give their targets.
void Solve(Solver& solver) {
    BuildMatrix(solver);
    for (size_t j = 0; j < solver.joints.size(); j++) {
        for (int i = 0; i < solver.joints[j].sideCount; i++) {
            const JointSide& side = solver.joints[j].sides[i];
            for (int row = 0; row < 2; row++) {
                for (int part = 0; part < 3; part++) {
                    solver.targets[2 * j + row] -=
                        side.rows[row][part] * solver.motions[side.body].part[part];
                }
            }
        }
    }
    FactoriseBanded(solver.matrix);
    SolveFactorisedBanded(solver.matrix, solver.targets);
    for (size_t j = 0; j < solver.joints.size(); j++) {
        for (int i = 0; i < solver.joints[j].sideCount; i++) {
            const JointSide& side = solver.joints[j].sides[i];
            for (int part = 0; part < 3; part++) {
                solver.motions[side.body].part[part] +=
                    solver.weights[side.body].part[part] *
                    (side.rows[0][part] * solver.targets[2 * j] +
                     side.rows[1][part] * solver.targets[2 * j + 1]);
            }
        }
    }
}

// The accelerations change the speeds, as far as the joints let them. The bodies move with the
// speeds that they had before.
void SolveVelocities(Solver& solver, const std::vector<Joint2D>& joints, float subStep) {
    solver.joints.clear();
    solver.targets.clear();
    for (const Joint2D& joint : joints) {
        AddJointRows(solver, joint, {});
    }
    for (size_t i = 0; i < solver.bodies.size(); i++) {
        const Body2D& body = *solver.bodies[i];
        const double lightness = InverseMass2D(body);
        Motion& weight = solver.weights[i];
        weight = {{lightness * body.momentum, lightness, lightness}};
        solver.motions[i] = {{weight.part[0] * subStep * body.angularAcceleration,
                              weight.part[1] * subStep * body.acceleration.x,
                              weight.part[2] * subStep * body.acceleration.y}};
    }
    Solve(solver);
    for (size_t i = 0; i < solver.bodies.size(); i++) {
        Body2D& body = *solver.bodies[i];
        const Motion& motion = solver.motions[i];
        body.position += body.velocity * subStep;
        body.angle += body.angularVelocity * subStep;
        body.angularVelocity += static_cast<float>(body.mass * motion.part[0]);
        body.velocity.x += static_cast<float>(body.mass * motion.part[1]);
        body.velocity.y += static_cast<float>(body.mass * motion.part[2]);
    }
}

// Joints bend the way of a body but not its speed, so a hanging body still has the speed that it
// fell with, and its joints take the way back in each sub-step. Where that gets too much for them
// the body slows down: speed would pile up until the joints break.
void LoseBlockedSpeed(Body2D& body, Vec2 correction, float turn, float subStep) {
    constexpr float allowed = 0.05f; // of the radius, and of a radian
    const float speed = Vec2Length(body.velocity);
    if (speed > 0) {
        const float back = -Vec2Dot(correction, body.velocity) / speed - allowed * body.radius;
        body.velocity -= body.velocity * std::clamp(back / (speed * subStep), 0.0f, 1.0f);
    }
    if (body.angularVelocity != 0) {
        const float back = -std::copysign(turn, turn * body.angularVelocity) - allowed;
        body.angularVelocity -=
            body.angularVelocity *
            std::clamp(back / std::fabs(body.angularVelocity * subStep), 0.0f, 1.0f);
    }
}

// Moves the bodies so that the joints close again.
void SolvePositions(Solver& solver, const std::vector<Joint2D>& joints, int iterations,
                    float subStep) {
    solver.joints.clear();
    solver.targets.clear();
    for (const Joint2D& joint : joints) {
        const Vec2 anchorA = BodyPointInWorld2D(*joint.bodyA, joint.anchorA);
        const Vec2 held =
            joint.fixed ? joint.fixedPoint : BodyPointInWorld2D(*joint.bodyB, joint.anchorB);
        // A spring weighs moving by 0.02: more would carry its ends past each other.
        const float share =
            joint.spring ? std::min(joint.stiffness / static_cast<float>(iterations) * 0.05f, 0.02f)
                         : 1;
        AddJointRows(solver, joint, (held - anchorA) * share);
    }
    for (size_t i = 0; i < solver.bodies.size(); i++) {
        solver.weights[i] = {{solver.bodies[i]->momentum, 1, 1}};
        solver.motions[i] = {};
    }
    Solve(solver);
    for (size_t i = 0; i < solver.bodies.size(); i++) {
        Body2D& body = *solver.bodies[i];
        const auto turn = static_cast<float>(solver.motions[i].part[0]);
        const Vec2 correction = {static_cast<float>(solver.motions[i].part[1]),
                                 static_cast<float>(solver.motions[i].part[2])};
        body.angle += turn;
        body.position += correction;
        LoseBlockedSpeed(body, correction, turn, subStep);
    }
}

// Bodies turn half as fast once their joint is bent too far from a straight line. A joint to the
// world has no line to bend from.
void ApplyBendLimit(const Joint2D& joint) {
    if (!(joint.angleLimit > 0) || !joint.bodyB) {
        return;
    }
    Vec2 armA = BodyVectorInWorld2D(*joint.bodyA, joint.anchorA);
    Vec2 armB = BodyVectorInWorld2D(*joint.bodyB, joint.anchorB);
    if (Vec2Normalize(armA) == 0 || Vec2Normalize(armB) == 0) {
        return;
    }
    constexpr float radiansPerTenth = 0.0017453294f;
    if (-Vec2Dot(armA, armB) < std::cos(joint.angleLimit * radiansPerTenth)) {
        joint.bodyA->angularVelocity *= 0.5f;
        joint.bodyB->angularVelocity *= 0.5f;
    }
}

} // namespace

void JointJacobian2D(MatrixN& jacobian, const Joint2D& joint) {
    assert(joint.fixed == (joint.bodyB == nullptr));
    const auto setSide = [&](MatrixN& rows, const Body2D& body, Vec2 anchor, float sign) {
        const Vec2 arm = BodyVectorInWorld2D(body, anchor);
        if (joint.fixed) {
            Joint2DPointRows(rows, arm.x, arm.y, sign);
        } else if (joint.pivot) {
            Joint2DFixedRows(rows, sign);
        } else {
            Joint2DPointScaledRows(rows, arm.x, arm.y, sign, joint.spring ? 0.02f : 1);
        }
    };
    if (joint.fixed) {
        setSide(jacobian, *joint.bodyA, joint.anchorA, 1);
        return;
    }
    MatrixN rows;
    MatrixNResize(jacobian, 2, 6);
    setSide(rows, *joint.bodyA, joint.anchorA, 1);
    MatrixNSetBlock(jacobian, 0, 0, rows);
    setSide(rows, *joint.bodyB, joint.anchorB, -1);
    MatrixNSetBlock(jacobian, 0, 3, rows);
}

void MoveJointedBodies2D(Physics2DWorld& world, float subStep) {
    Solver solver;
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        if (body->jointed) {
            body->solverIndex = static_cast<int>(solver.bodies.size());
            solver.bodies.push_back(body.get());
        }
    }
    solver.weights.resize(solver.bodies.size());
    solver.motions.resize(solver.bodies.size());
    for (int i = 0; i < world.jointClassCount; i++) {
        const std::vector<Joint2D>& joints = world.joints[i];
        if (joints.empty()) {
            continue;
        }
        SolveVelocities(solver, joints, subStep);
        SolvePositions(solver, joints, world.iterations, subStep);
        for (const Joint2D& joint : joints) {
            ApplyBendLimit(joint);
        }
    }
}

void PullSprings2D(Physics2DWorld& world) {
    for (int i = 0; i < world.jointClassCount; i++) {
        for (Joint2D& joint : world.joints[i]) {
            if (!joint.spring) {
                continue;
            }
            const Vec2 across = joint.bodyA->position - joint.bodyB->position;
            const float length = Vec2Length(across);
            joint.stretch = length - joint.restLength;
            if (length > 0 && std::isfinite(length)) {
                const Vec2 pull = across * (joint.stiffness * joint.stretch / length);
                joint.bodyA->acceleration -= pull;
                joint.bodyB->acceleration += pull;
            }
        }
    }
}
