/// Vectors, quaternions and matrices as wire messages, and back.
///
/// Free functions without state. What a received message lacks reads as zero.
#pragma once

#include <Eigen/Core>
#include <Eigen/Geometry>

#include "VeskC/VeskC.h"
#include "VeskCProtobuf/vesk_message.pb.h"

namespace vesk::VeskCProtobuf {

void Vector_ToPB(Message::Vector* message, const VESK_VECTOR& vector);
VESK_VECTOR Vector_FromPB(const Message::Vector& message);

// The same for vectors and quaternions of other numbers; the messages hold floats.
void Vector_ToPB(Message::Vector* message, const Eigen::Vector3d& vector);
void Vector_ToPB(Message::Vector* message, const Eigen::Vector2d& vector);
void Vector_FromPB(const Message::Vector& message, Eigen::Vector3d* vector);
void Vector_FromPB(const Message::Vector& message, Eigen::Vector2d* vector);
void Quaternion_ToPB(Message::Vector* message, const Eigen::Quaterniond& quaternion);
void Quaternion_FromPB(const Message::Vector& message, Eigen::Quaterniond* quaternion);

void VectorD_ToPB(Message::VectorD* message, const Eigen::Vector3d& vector);
Eigen::Vector3d VectorD_FromPB(const Message::VectorD& message);

void Quaternion_ToPB(Message::Vector* message, const VESK_QUATERNION& quaternion);
VESK_QUATERNION Quaternion_FromPB(const Message::Vector& message);

/// The columns of the matrix become the basis vectors of the message.
void Matrix_ToPB(Message::MatrixD* message, const Eigen::Matrix3d& matrix);
void Matrix_ToPB(Message::MatrixD* message, const Eigen::Matrix3f& matrix);
void Matrix_ToPB(Message::Matrix* message, const Eigen::Matrix3f& matrix);
Eigen::Matrix3d Matrix_FromPB(const Message::MatrixD& message);
Eigen::Matrix3f Matrix_FromPB(const Message::Matrix& message);

/// A rotation as the basis it turns the axes into. The quaternion is not normalised first.
void Basis_ToPB(Message::MatrixD* message, const VESK_QUATERNION& rotation);

/// The rotation of a basis. A mirrored one has its first vector turned round before.
VESK_QUATERNION Basis_FromPB(const Message::MatrixD& message);

}  // namespace vesk::VeskCProtobuf
