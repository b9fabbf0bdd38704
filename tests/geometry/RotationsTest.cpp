/*
 * Compares the rotation helpers, in float and in double, with Eigen's own results or with their
 * inverses. The fixture supplies repeatable random vectors and the comparisons; quaternions are
 * compared by the turn they stand for. Further tests cover skewed and mirrored bases, input
 * without a defined axis, and blending of poses.
 */
#include <gtest/gtest.h>

#include <random>

#include "geometry/Rotations.h"

namespace vesk::geometry {
namespace {

template <typename T>
class Rotations : public testing::Test {
 protected:
  using Vector = Eigen::Vector3<T>;
  using Matrix = Eigen::Matrix3<T>;
  using Quaternion = Eigen::Quaternion<T>;
  using Turn = Eigen::AngleAxis<T>;

  // The bound for the error's norm, chosen by the size of the scalar type.
  static constexpr T kNear = sizeof(T) == sizeof(float) ? T(2e-4) : T(1e-12);

  template <typename A, typename B>
  static void expectNear(const A& actual, const B& expected, const char* what) {
    EXPECT_LT((actual - expected).norm(), kNear) << what << "\n" << actual << "\nbut expected\n" << expected;
  }
  static void expectSameTurn(const Quaternion& actual, const Quaternion& expected, const char* what) {
    // q and -q are the same turn, so the product may be 1 or -1.
    EXPECT_NEAR(std::abs(actual.dot(expected)), 1, kNear) << what;
  }

  Vector vector(T most) {
    std::uniform_real_distribution<T> component(-most, most);
    return {component(random_), component(random_), component(random_)};
  }

  // The fixed seed makes failures repeatable, as each test starts with a new fixture.
  std::mt19937 random_{7};
};

using Scalars = testing::Types<float, double>;
TYPED_TEST_SUITE(Rotations, Scalars);

TYPED_TEST(Rotations, AgreeWithEigen) {
  using Vector = typename TestFixture::Vector;
  using Matrix = typename TestFixture::Matrix;
  using Quaternion = typename TestFixture::Quaternion;
  using Turn = typename TestFixture::Turn;

  for (int i = 0; i < 200; ++i) {
    // The limit of 1.5 keeps the answers unique. The longest vector is 1.5 * sqrt(3), about 2.6,
    // which is below pi, so a matrix gives back the same rotation vector; and the middle Euler
    // angle stays within a quarter turn.
    const Vector v = this->vector(1.5);
    const Matrix r = Turn(v.norm(), v.normalized()).toRotationMatrix();
    this->expectNear(rotationFromAngleAxisVector(v), r, "rotationFromAngleAxisVector");
    this->expectNear(rotationVectorFromMatrix(r), v, "rotationVectorFromMatrix");
    this->expectNear(skewMatrix(v) * Vector(1, 2, 3), v.cross(Vector(1, 2, 3)), "skewMatrix");
    this->expectNear(halfTurnAbout(v), Turn(M_PI, v.normalized()).toRotationMatrix(), "halfTurnAbout");
    this->expectNear(householderMatrix(v) * v, -v, "householderMatrix");

    // Cayley's parameters are the axis times the tangent of half the angle. Half of 2.6 is below a
    // quarter turn, so the tangent stays finite.
    const Vector tangent = v.normalized() * std::tan(v.norm() / 2);
    this->expectNear(cayley3D(tangent), r, "cayley3D");
    this->expectNear(cayley3D(inverseCayley3D(r)), r, "inverseCayley3D");
    this->expectNear(cayley2D(std::tan(v.x() / 2)), Eigen::Rotation2D(v.x()).toRotationMatrix(), "cayley2D");

    // In the products below, the rightmost turn acts first on a vector.
    const Turn x(v.x(), Vector::UnitX()), y(v.y(), Vector::UnitY()), z(v.z(), Vector::UnitZ());
    this->expectNear(rotationFromEulerXYZ(v), (x * y * z).toRotationMatrix(), "rotationFromEulerXYZ");
    this->expectNear(rotationFromEulerXZY(v), (x * z * y).toRotationMatrix(), "rotationFromEulerXZY");
    this->expectNear(eulerXZYFromRotation(rotationFromEulerXZY(v)), v, "eulerXZYFromRotation");

    const Quaternion q0(r), q1(Turn(1, this->vector(1).normalized()));
    // The matrix forgets the quaternion's sign; the helper picks the one on q0's side, so that
    // blending goes the short way.
    const Quaternion near = quaternionNearReference(q1.toRotationMatrix(), q0);
    EXPECT_GT(near.dot(q0), 0);
    const Quaternion third = q0.slerp(TypeParam(0.3), near);
    EXPECT_NEAR(slerpQuaternion(q0, near, TypeParam(0.3)).dot(third), 1, 1e-6);  // short turns are blended
    this->expectSameTurn(quaternionExp(quaternionLog(q0)), q0, "quaternionExp of quaternionLog");
    this->expectNear(rotateToward<TypeParam>(r, near.matrix(), TypeParam(0.3)), third.matrix(),
                     "rotateToward");
    this->expectSameTurn(squad(q0, q0, near, near, TypeParam(0)), q0, "squad at its start");
    this->expectSameTurn(squad(q0, q0, near, near, TypeParam(1)), near, "squad at its end");

    const Vector a = this->vector(1).normalized(), b = this->vector(1).normalized();
    this->expectNear(rotationBetweenDirections(a, b), Quaternion::FromTwoVectors(a, b).matrix(), "between");
    // Many turns take a to b, differing by a spin about b; the one closest to the reference is
    // wanted. If the reference already takes a to the target, as in the last check, it must come
    // back itself.
    const Quaternion nearest = nearestRotationTaking(q0, a, b);
    this->expectNear(nearest * a, b, "nearestRotationTaking");
    this->expectSameTurn(nearestRotationTaking<TypeParam>(q0, a, q0 * a), q0, "the reference itself");
  }
}

TYPED_TEST(Rotations, RepairsBases) {
  using Matrix = typename TestFixture::Matrix;
  for (int i = 0; i < 100; ++i) {
    Matrix m;
    // The three random vectors become the columns, which are neither perpendicular nor of unit
    // length.
    m << this->vector(1), this->vector(1), this->vector(1);
    // Only the sign matters: the repair may not turn a left-handed basis into a right-handed one.
    const TypeParam handedness = m.determinant();
    Eigen::Transform<TypeParam, 3, Eigen::Affine> pose(Eigen::Translation<TypeParam, 3>(1, 2, 3));
    pose.linear() = m;
    EXPECT_FALSE(isOrthonormal(m));

    orthonormalize(m);
    // The same repair, written through a view into the pose, has to give exactly the same numbers.
    orthonormalize(pose.linear());
    this->expectNear(m * m.transpose(), Matrix::Identity(), "orthonormalize");
    EXPECT_GT(m.determinant() * handedness, 0);
    EXPECT_EQ(pose.linear(), m);
  }
  const Matrix mirrored = Matrix(Eigen::Vector3<TypeParam>(1, 1, -1).asDiagonal());
  // Mirrored axes are still perpendicular and of unit length, so they pass; doubling them breaks
  // only the length.
  EXPECT_TRUE(isOrthonormal(mirrored));
  EXPECT_TRUE(isOrthogonal<TypeParam>(2 * mirrored));
  EXPECT_FALSE(isOrthonormal<TypeParam>(2 * mirrored));
  // A quaternion can't hold a mirroring, so the flip of the third axis is dropped and no turn
  // remains.
  this->expectSameTurn(quaternionFromBasis(mirrored, true), Eigen::Quaternion<TypeParam>::Identity(),
                       "mirror");
}

TYPED_TEST(Rotations, SpecialCasesStayFinite) {
  using Vector = typename TestFixture::Vector;
  using Matrix = typename TestFixture::Matrix;
  using Quaternion = typename TestFixture::Quaternion;

  const Vector x = Vector::UnitX();
  // Opposite directions have no single axis to turn about; the answer here is the identity, not a
  // half turn.
  EXPECT_EQ(rotationBetweenDirections<TypeParam>(x, -x), Matrix::Identity());
  EXPECT_EQ(rotationFromAngleAxisVector<TypeParam>(Vector::Zero()), Matrix::Identity());

  const Quaternion identity = Quaternion::Identity();
  EXPECT_EQ(quaternionLog(identity).coeffs(), Quaternion(0, 0, 0, 0).coeffs());
  // Without a vector part there is no turn, whatever the real part is.
  EXPECT_EQ(quaternionExp(Quaternion(5, 0, 0, 0)).coeffs(), identity.coeffs());
  const Quaternion opposite(-1, 0, 0, 0);
  // Halfway between a quaternion and its negative the blend cancels, 0.5 * 1 + 0.5 * -1 = 0, which
  // is no rotation. Signs need aligning beforehand, as quaternionNearReference does.
  EXPECT_EQ(slerpQuaternion(identity, opposite, TypeParam(0.5)).coeffs(), Quaternion(0, 0, 0, 0).coeffs());
}

TYPED_TEST(Rotations, InterpolatesPoses) {
  using Vector = typename TestFixture::Vector;
  using Turn = typename TestFixture::Turn;
  Pose<TypeParam> a = Pose<TypeParam>::Identity(), b = a;
  b.linear() = Turn(1, Vector::UnitY()).toRotationMatrix();
  b.translation() << 4, 0, 8;

  // Translation and rotation have their own fractions: a quarter of (4, 0, 8) is (1, 0, 2), and
  // half of one radian is 0.5. As they differ, swapping them would show.
  const auto between = interpolatePose(a, b, TypeParam(0.25), TypeParam(0.5));
  this->expectNear(between.linear(), Turn(0.5, Vector::UnitY()).toRotationMatrix(), "rotation");
  this->expectNear(between.translation(), Vector(1, 0, 2), "translation");
}

}  // namespace
}  // namespace vesk::geometry
