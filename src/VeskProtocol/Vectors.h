/// Vectors, quaternions and matrices as wire messages, and back.
///
/// Free functions without state. What a received message lacks reads as zero.
#pragma once

#include <Eigen/Core>

#include "VeskC/VeskC.h"
#include "VeskCProtobuf/vesk_message.pb.h"

namespace vesk::VeskCProtobuf {

void Vector_ToPB(Message::Vector* message, const VESK_VECTOR& vector);
VESK_VECTOR Vector_FromPB(const Message::Vector& message);

void VectorD_ToPB(Message::VectorD* message, const Eigen::Vector3d& vector);
Eigen::Vector3d VectorD_FromPB(const Message::VectorD& message);

void Quaternion_ToPB(Message::Vector* message, const VESK_QUATERNION& quaternion);
VESK_QUATERNION Quaternion_FromPB(const Message::Vector& message);

/// The columns of the matrix become the basis vectors of the message.
void Matrix_ToPB(Message::MatrixD* message, const Eigen::Matrix3d& matrix);
Eigen::Matrix3d Matrix_FromPB(const Message::MatrixD& message);

/// A rotation as the basis it turns the axes into. The quaternion is not normalised first.
void Basis_ToPB(Message::MatrixD* message, const VESK_QUATERNION& rotation);

/// The rotation of a basis. A mirrored one has its first vector turned round before.
VESK_QUATERNION Basis_FromPB(const Message::MatrixD& message);

}  // namespace vesk::VeskCProtobuf
