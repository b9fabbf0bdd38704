/*
 * Converts between the C API's vectors and quaternions, Eigen's types and the messages. Most
 * overloads reduce to a few basic ones: Eigen values are cast to the number type of the message
 * and passed on, and matrices are written as three column vectors. Rotations sent as a basis go
 * through a matrix of doubles and come back as a quaternion of floats.
 */
#include "VeskProtocol/Vectors.h"

#include <Eigen/LU>

#include "geometry/PackedVectors.h"

namespace vesk::VeskCProtobuf {

void Vector_ToPB(Message::Vector* message, const VESK_VECTOR& vector) {
  message->set_x(vector.x);
  message->set_y(vector.y);
  message->set_z(vector.z);
}

VESK_VECTOR Vector_FromPB(const Message::Vector& message) { return {message.x(), message.y(), message.z()}; }

void Vector_ToPB(Message::Vector* message, const Eigen::Vector3d& vector) {
  const Eigen::Vector3f v = vector.cast<float>();
  Vector_ToPB(message, VESK_VECTOR{v.x(), v.y(), v.z()});
}

// Leaves z unset, so a receiver that reads three coordinates gets 0 for it.
void Vector_ToPB(Message::Vector* message, const Eigen::Vector2d& vector) {
  message->set_x(static_cast<float>(vector.x()));
  message->set_y(static_cast<float>(vector.y()));
}

void Vector_FromPB(const Message::Vector& message, Eigen::Vector3d* vector) {
  *vector = {message.x(), message.y(), message.z()};
}

void Vector_FromPB(const Message::Vector& message, Eigen::Vector2d* vector) {
  *vector = {message.x(), message.y()};
}

void VectorD_ToPB(Message::VectorD* message, const Eigen::Vector3d& vector) {
  message->set_x(vector.x());
  message->set_y(vector.y());
  message->set_z(vector.z());
}

Eigen::Vector3d VectorD_FromPB(const Message::VectorD& message) {
  return {message.x(), message.y(), message.z()};
}

void Quaternion_ToPB(Message::Vector* message, const VESK_QUATERNION& quaternion) {
  message->set_x(quaternion.x);
  message->set_y(quaternion.y);
  message->set_z(quaternion.z);
  message->set_w(quaternion.w);
}

// Nothing is normalised, and an empty message gives four zeros rather than the identity.
VESK_QUATERNION Quaternion_FromPB(const Message::Vector& message) {
  return {message.x(), message.y(), message.z(), message.w()};
}

void Quaternion_ToPB(Message::Vector* message, const Eigen::Quaterniond& quaternion) {
  const Eigen::Quaternionf q = quaternion.cast<float>();
  Quaternion_ToPB(message, VESK_QUATERNION{q.x(), q.y(), q.z(), q.w()});
}

// Eigen stores the coefficients as x, y, z, w, but its constructor takes w first. Filling the
// coefficients keeps the order of the message.
void Quaternion_FromPB(const Message::Vector& message, Eigen::Quaterniond* quaternion) {
  quaternion->coeffs() << message.x(), message.y(), message.z(), message.w();
}

void Matrix_ToPB(Message::MatrixD* message, const Eigen::Matrix3d& matrix) {
  VectorD_ToPB(message->mutable_x_basis(), matrix.col(0));
  VectorD_ToPB(message->mutable_y_basis(), matrix.col(1));
  VectorD_ToPB(message->mutable_z_basis(), matrix.col(2));
}

void Matrix_ToPB(Message::MatrixD* message, const Eigen::Matrix3f& matrix) {
  // The cast yields only an expression; eval() makes it a Matrix3d, which selects the overload for
  // doubles.
  Matrix_ToPB(message, matrix.cast<double>().eval());
}

void Matrix_ToPB(Message::Matrix* message, const Eigen::Matrix3f& matrix) {
  const auto column = [&](int i) { return VESK_VECTOR{matrix(0, i), matrix(1, i), matrix(2, i)}; };
  Vector_ToPB(message->mutable_x_basis(), column(0));
  Vector_ToPB(message->mutable_y_basis(), column(1));
  Vector_ToPB(message->mutable_z_basis(), column(2));
}

Eigen::Matrix3f Matrix_FromPB(const Message::Matrix& message) {
  const Message::Vector* const columns[] = {&message.x_basis(), &message.y_basis(), &message.z_basis()};
  Eigen::Matrix3f matrix;
  for (int i = 0; i < 3; ++i) matrix.col(i) << columns[i]->x(), columns[i]->y(), columns[i]->z();
  return matrix;
}

Eigen::Matrix3d Matrix_FromPB(const Message::MatrixD& message) {
  Eigen::Matrix3d matrix;
  // Eigen sets these blocks side by side, so the three vectors become columns, matching
  // Matrix_ToPB().
  matrix << VectorD_FromPB(message.x_basis()), VectorD_FromPB(message.y_basis()),
      VectorD_FromPB(message.z_basis());
  return matrix;
}

void Basis_ToPB(Message::MatrixD* message, const VESK_QUATERNION& rotation) {
  // Since the quaternion is used as it is, one that isn't of unit length gives a matrix that is no
  // pure rotation.
  Matrix_ToPB(message, unpacked(rotation).cast<double>().toRotationMatrix());
}

VESK_QUATERNION Basis_FromPB(const Message::MatrixD& message) {
  Eigen::Matrix3d basis = Matrix_FromPB(message);
  // A quaternion can't express a reflection, which a negative determinant reveals. Negating one
  // column makes the determinant positive: the columns (-1,0,0), (0,1,0), (0,0,1) become the
  // identity. The mirroring itself is lost, so writing the result again gives the turned basis.
  if (basis.determinant() < 0) basis.col(0) = -basis.col(0);
  // The conversion runs in doubles, and only its result is rounded to floats.
  return packed(Eigen::Quaternionf(Eigen::Quaterniond(basis).cast<float>()));
}

}  // namespace vesk::VeskCProtobuf
