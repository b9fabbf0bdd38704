#pragma once

#include <Eigen/Core>
#include <Eigen/Geometry>

/// A body made of all points within `radius` of a core: a point, a segment, a plate, an arc.
///
/// Solids are plain values: their owner holds and copies them by value, writes their fields and uses them on
/// its own thread. Lengths are in the owner's unit. Every virtual operation works on the core alone; `radius`
/// is added by the operations of this class. Degenerate solids (an axis without length) and lines without a
/// direction have no defined answers.
class RadialSolid {
 public:
  struct LinePoints {
    Eigen::Vector3d line;
    Eigen::Vector3d core;
  };
  struct Sphere {
    Eigen::Vector3d center;
    double radius;
  };

  double radius = 0;

  virtual void translate(const Eigen::Vector3d& v) = 0;
  /// Applies a linear map about the origin.
  virtual void rotate(const Eigen::Matrix3d& m) = 0;

  /// The points at which the endless line p + t d and the core come closest, as far as the solid computes
  /// them.
  virtual LinePoints closestPoint(const Eigen::Vector3d& p, const Eigen::Vector3d& d) const = 0;
  /// The point of the core nearest to p.
  virtual Eigen::Vector3d closestPoint(const Eigen::Vector3d& p) const = 0;

  virtual Eigen::AlignedBox3d boundingBox() const = 0;
  virtual Sphere boundingSphere() const = 0;

  /// The point of the surface nearest to p; a p on the core is its own answer.
  Eigen::Vector3d surfacePoint(const Eigen::Vector3d& p) const;
  double squaredDistanceToLine(const Eigen::Vector3d& p, const Eigen::Vector3d& d) const;
  double squaredDistanceToCore(const Eigen::Vector3d& p) const;
  /// Unsigned: a point inside has its depth squared.
  double squaredDistanceToSurface(const Eigen::Vector3d& p) const;
  double distanceToSurface(const Eigen::Vector3d& p) const;
  /// A line that only touches the surface doesn't intersect.
  bool intersectsLine(const Eigen::Vector3d& p, const Eigen::Vector3d& d) const;
  /// Moves q along n by `radius` times the length of n.
  void offsetByRadius(Eigen::Vector3d& q, const Eigen::Vector3d& n) const { q += radius * n; }

  /// x becomes m x + v.
  void transform(const Eigen::Matrix3d& m, const Eigen::Vector3d& v);
  /// x becomes c + m (x - c).
  void rotateAbout(const Eigen::Vector3d& c, const Eigen::Matrix3d& m);

 protected:
  explicit RadialSolid(double radius = 0) : radius(radius) {}
  RadialSolid(const RadialSolid&) = default;
  RadialSolid& operator=(const RadialSolid&) = default;
  ~RadialSolid() = default;

  /// v / |v|^2: its product with a vector w tells how many times w reaches along v.
  static Eigen::Vector3d projector(const Eigen::Vector3d& v) {
    const double squared_length = v.squaredNorm();
    return squared_length > 0 ? Eigen::Vector3d(v / squared_length) : Eigen::Vector3d::Zero();
  }
  /// The point of the line p + t d nearest to q.
  static Eigen::Vector3d footOnLine(const Eigen::Vector3d& q, const Eigen::Vector3d& p,
                                    const Eigen::Vector3d& d) {
    return p + (q - p).dot(d) / d.squaredNorm() * d;
  }
};
