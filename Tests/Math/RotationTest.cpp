/*
 * Checks that Euler angles, quaternions and matrices agree on a rotation in both precisions, also
 * where the matrix is scaled, flat, mirrored or slanted. Rotations are mostly compared as
 * matrices, through MakeMatrix and Difference, because a quaternion and its negative turn things
 * alike but differ in each component. Where quaternions are compared directly, the absolute value
 * of their dot product does the same service. Each test starts its own RandomValues, so adding
 * draws to one leaves the others as they were.
 */
#include "Math/Mat3.h"
#include "Math/Transform.h"
#include "Random.h"

#include <gtest/gtest.h>

using namespace Corvane;

namespace
{

constexpr int COUNT = 10000;

/// The largest difference between two matrices of any kind, in any element.
template<class M>
double Difference(const M& a, const M& b)
{
    // Reads four rows of four elements, so M has to be a 4x4 matrix; a Mat3 is tested through its
    // quaternion or a point instead.
    double largest = 0;
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column)
            largest = std::max(largest, double(std::abs(a[row][column] - b[row][column])));
    return largest;
}

Mat4 MakeMatrix(const Quat& rotation)
{
    return Mat4(Vec3(), rotation, Vec3(1));
}

dMat4 MakeMatrix(const dQuat& rotation)
{
    return dMat4(dVec3(), rotation, dVec3(1));
}

}

TEST(Rotation, EulerAnglesComeBackAsTheSameRotation)
{
    RandomValues random;
    for (int n = 0; n < COUNT; ++n)
    {
        Vec3 euler = random.Euler();
        // An angle of 45 becomes 90 - 45 / 500 = 89.91; whatever was drawn ends up between 89.82
        // and 90, with its sign kept.
        if (n % 4 == 0) euler.x = std::copysign(90 - std::abs(euler.x) / 500, euler.x); // near the poles
        const Quat rotation(euler);
        // Near the poles yaw and roll turn about almost the same axis, so other angles may come
        // back for the same rotation. That is why the matrices are compared and not the angles.
        ASSERT_LT(Difference(MakeMatrix(rotation), MakeMatrix(Quat(rotation.ToEuler()))), 0.005) << euler.x;
        const dQuat precise{ dVec3(euler) };
        ASSERT_LT(Difference(MakeMatrix(precise), MakeMatrix(dQuat(precise.ToEuler()))), 0.005) << euler.x;
    }
    // Well away from the poles the angles themselves have to return.
    EXPECT_LT((Quat(Vec3(58, 10, 20)).ToEuler() - Vec3(58, 10, 20)).Length(), 0.001f);
}

TEST(Rotation, MatricesAndQuaternionsAgree)
{
    RandomValues random;
    for (int n = 0; n < COUNT; ++n)
    {
        const Vec3 euler = random.Euler(), scale = random.Point(0.1f, 5), point = random.Point(-1, 1);
        const Quat rotation(euler), other = random.Rotation();
        Mat4 matrix;
        matrix.MakeRotation(euler);
        ASSERT_LT(Difference(matrix, MakeMatrix(rotation)), 1e-5);
        // The order of the factors is reversed between the two forms: the quaternion product
        // rotation * other is the matrix product other * rotation.
        ASSERT_LT(Difference(MakeMatrix(rotation * other), MakeMatrix(other) * matrix), 1e-5);
        ASSERT_LT((Mat3(rotation) * point - matrix * point).Length(), 1e-5);

        // The scale stays at 0.1 or more, so that the inverse below exists.
        const Mat4 scaled(random.Point(-9, 9), other, scale);
        ASSERT_LT(Difference(MakeMatrix(scaled.GetQuaternion()), MakeMatrix(other)), 1e-5);
        ASSERT_LT(Difference(dMat4(MakeMatrix(other)), MakeMatrix(dMat4(scaled).GetQuaternion())), 1e-5);
        ASSERT_LT((scaled.GetScale() - scale).Length(), 1e-5);
        ASSERT_LT(Difference(scaled * scaled.Inverse(), Mat4()), 1e-3);
        ASSERT_LT(Difference(dMat4(scaled) * dMat4(scaled).Inverse(), dMat4()), 1e-12);
    }
}

TEST(Rotation, FlatMatricesHaveOneToo)
{
    RandomValues random;
    for (int n = 0; n < 100; ++n)
        for (const Vec3& scale : { Vec3(0, 2, 3), Vec3(2, 0, 3), Vec3(2, 3, 0) })
        {
            const Quat rotation = random.Rotation();
            // One axis has no length, but the two that are left still determine the rotation.
            const Mat4 flat(Vec3(1, 2, 3), rotation, scale);
            ASSERT_LT(Difference(MakeMatrix(flat.GetQuaternion()), MakeMatrix(rotation)), 1e-5);
        }
    // With a single axis left, the turn about it is open, and the identity is expected.
    EXPECT_EQ(Mat4(Vec3(), Quat(), Vec3(0, 0, 4)).GetQuaternion(), Quat());
    EXPECT_EQ(dMat4(Mat4(0)).GetQuaternion(), dQuat());
}

TEST(Rotation, MirroredAndSlantedMatricesHaveOneToo)
{
    RandomValues random;
    for (int n = 0; n < COUNT; ++n)
    {
        const Quat rotation = random.Rotation(), local = random.Rotation();
        // The negative x scale mirrors the matrix. The quaternion must still be the rotation it
        // was built from, so the mirroring is put down to the x axis.
        const Mat4 mirrored(Vec3(1, 2, 3), rotation, Vec3(-2, 3, 0.5f));
        ASSERT_LT(Difference(MakeMatrix(mirrored.GetQuaternion()), MakeMatrix(rotation)), 1e-5);
        ASSERT_LT(Difference(MakeMatrix(dMat4(mirrored).GetQuaternion()), MakeMatrix(dQuat(rotation))), 1e-5);
        const Mat3 small(mirrored);
        ASSERT_LT(Difference(MakeMatrix(small.GetQuaternion()), MakeMatrix(rotation)), 1e-5);

        const Mat4 mirror(Vec3(), rotation, Vec3(1, -1, 1));
        const Quat there = TransformRotation(local, mirror, Mat4());
        const Mat4 turned = mirror * MakeMatrix(local);
        // A mirror times a rotation is still mirrored, which no quaternion can express. Flipping x
        // once more makes it a plain rotation that can be compared.
        ASSERT_LT(Difference(MakeMatrix(there), turned * Mat4(Vec3(), Quat(), Vec3(-1, 1, 1))), 1e-5);
        ASSERT_LT(Difference(MakeMatrix(TransformRotation(there, Mat4(), mirror)), MakeMatrix(local)), 1e-5);
        // Uneven scale after a rotation leaves axes that are not perpendicular, so there is no
        // exact answer; just the unit length is required.
        const Quat slanted = (mirrored * MakeMatrix(local)).GetQuaternion();
        ASSERT_NEAR(slanted.Dot(slanted), 1, 1e-5);
    }
}

TEST(Rotation, SlerpTakesTheShorterWayAtAnEvenPace)
{
    RandomValues random;
    for (int n = 0; n < COUNT; ++n)
    {
        const Quat a = random.Rotation(), b = random.Rotation();
        // The dot product of unit quaternions is the cosine of half the angle between the
        // rotations. The absolute value picks the shorter way, and the minimum keeps rounding from
        // handing acos more than 1.
        const float t = random.Number(0, 1), whole = std::acos(std::min(std::abs(a.Dot(b)), 1.0f));
        const Quat between = a.Slerp(b, t);
        ASSERT_NEAR(std::abs(a.Dot(between)), std::cos(whole * t), 1e-5);
        ASSERT_NEAR(std::abs(b.Dot(between)), std::cos(whole * (1 - t)), 1e-5);

        const dVec3 velocity = dQuat(a).AngularVelocity(b, 0.5);
        // Doubling gives the full angle, then radians become degrees per unit of time: a half
        // angle of 0.5 makes 57.3 degrees, and 114.6 over a time of 0.5.
        ASSERT_NEAR(velocity.Length(), 2 * whole * 57.29578 / 0.5, 0.1);
    }
}

TEST(Matrix, AlignedAndOrthogonalBasesAreUnitAxes)
{
    RandomValues random;
    for (int n = 0; n < 1000; ++n)
    {
        const Vec3 direction = random.Point(-1, 1);
        for (int axis = 0; axis < 3; ++axis)
        {
            Mat4 matrix;
            matrix.AlignToVector(direction, axis);
            ASSERT_LT((matrix[axis].xyz() - direction.Normalize()).Length(), 1e-5);
            ASSERT_LT(Difference(matrix * matrix.Transpose(), Mat4()), 1e-5);
            // Aligning the y axis is expected to give a left-handed basis, the other two a
            // right-handed one.
            ASSERT_EQ(matrix.IsRightHanded(), axis != 1);
        }

        Mat4 skewed(random.Point(-9, 9), random.Rotation(), random.Point(0.5f, 3));
        skewed[random.Integer(0, 2)] += Vec4(random.Point(-0.2f, 0.2f), 0);
        const Vec3 scale = skewed.GetScale();
        skewed.Orthogonalize();
        ASSERT_LT((skewed.GetScale() - scale).Length(), 1e-5);
        const Mat3 axes(skewed.Normalize());
        // For unit axes the dot products are cosines. Their sum may reach 0.1, so Orthogonalize is
        // held to nearly right angles, not exact ones.
        ASSERT_LT(std::abs(axes.i.Dot(axes.j)) + std::abs(axes.j.Dot(axes.k)) + std::abs(axes.k.Dot(axes.i)), 0.1f);
    }
}
