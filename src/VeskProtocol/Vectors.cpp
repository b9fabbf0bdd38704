#include "VeskProtocol/Vectors.h"

#include <Eigen/Geometry>
#include <Eigen/LU>

namespace vesk::VeskCProtobuf {

void Vector_ToPB(Message::Vector* message, const VESK_VECTOR& vector) {
  message->set_x(vector.x);
  message->set_y(vector.y);
  message->set_z(vector.z);
}

VESK_VECTOR Vector_FromPB(const Message::Vector& message) { return {message.x(), message.y(), message.z()}; }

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

VESK_QUATERNION Quaternion_FromPB(const Message::Vector& message) {
  return {message.x(), message.y(), message.z(), message.w()};
}

void Matrix_ToPB(Message::MatrixD* message, const Eigen::Matrix3d& matrix) {
  VectorD_ToPB(message->mutable_x_basis(), matrix.col(0));
  VectorD_ToPB(message->mutable_y_basis(), matrix.col(1));
  VectorD_ToPB(message->mutable_z_basis(), matrix.col(2));
}

Eigen::Matrix3d Matrix_FromPB(const Message::MatrixD& message) {
  Eigen::Matrix3d matrix;
  matrix << VectorD_FromPB(message.x_basis()), VectorD_FromPB(message.y_basis()),
      VectorD_FromPB(message.z_basis());
  return matrix;
}

void Basis_ToPB(Message::MatrixD* message, const VESK_QUATERNION& rotation) {
  Matrix_ToPB(message, Eigen::Quaterniond(rotation.w, rotation.x, rotation.y, rotation.z).toRotationMatrix());
}

VESK_QUATERNION Basis_FromPB(const Message::MatrixD& message) {
  Eigen::Matrix3d basis = Matrix_FromPB(message);
  if (basis.determinant() < 0) basis.col(0) = -basis.col(0);
  const Eigen::Quaternionf rotation = Eigen::Quaterniond(basis).cast<float>();
  return {rotation.x(), rotation.y(), rotation.z(), rotation.w()};
}

}  // namespace vesk::VeskCProtobuf
