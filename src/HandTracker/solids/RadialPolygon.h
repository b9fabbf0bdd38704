/*
 * Handles a flat polygon in its own two coordinates and returns to space through toWorld. Both
 * queries walk the edges, each from the previous vertex to the current one, and keep the nearest
 * candidate. The point query also uses the clockwise order to tell inside from outside. Moving the
 * solid changes only origin and axes, so the vertices stay as they were given.
 */
#pragma once

#include <array>
#include <limits>

#include "HandTracker/solids/RadialSolid.h"

/// The solid around a flat convex polygon.
///
/// A vertex (x, y) stands at origin + x axisU + y axisV. The vertices go round clockwise in these
/// coordinates.
template <int N>
class RadialPolygon final : public RadialSolid {
 public:
  using Vertices = std::array<Eigen::Vector2d, N>;

  // Eigen leaves the coordinates of a default-constructed vector unset.
  RadialPolygon() { vertices.fill(Eigen::Vector2d::Zero()); }
  RadialPolygon(const Eigen::Vector3d& origin, const Eigen::Vector3d& axis_u, const Eigen::Vector3d& axis_v,
                const Vertices& vertices, double radius)
      : RadialSolid(radius), origin(origin), axisU(axis_u), axisV(axis_v), vertices(vertices) {}

  void setVertices(const Vertices& new_vertices) { vertices = new_vertices; }
  Eigen::Vector3d vertex(int i) const { return toWorld(vertices[i]); }

  Eigen::Vector3d origin = Eigen::Vector3d::Zero();
  Eigen::Vector3d axisU = Eigen::Vector3d::Zero();
  Eigen::Vector3d axisV = Eigen::Vector3d::Zero();
  Vertices vertices;

  void translate(const Eigen::Vector3d& v) override { origin += v; }

  void rotate(const Eigen::Matrix3d& m) override {
    axisU = m * axisU;
    axisV = m * axisV;
    origin = m * origin;
  }

  /// Searches the edges alone: a line through the middle gets a point of the boundary.
  LinePoints closestPoint(const Eigen::Vector3d& p, const Eigen::Vector3d& d) const override {
    // What stands across the line decides the distance.
    const auto across = [&](const Eigen::Vector3d& v) -> Eigen::Vector3d {
      return v - v.dot(d) / d.squaredNorm() * d;
    };
    // With the part along d removed, the search for the nearest points of two lines becomes one
    // for the edge point nearest to zero.
    const Eigen::Vector3d u = across(axisU), v = across(axisV), o = across(origin - p);

    Eigen::Vector2d best = vertices[0];
    double least = std::numeric_limits<double>::max();
    for (int i = 0; i < N; ++i) {
      // Adding N keeps the index from going negative: with N = 4, vertex 0 follows vertex 3.
      const Eigen::Vector2d& a = vertices[(i + N - 1) % N];
      const Eigen::Vector2d e = vertices[i] - a;
      const Eigen::Vector3d from = a.x() * u + a.y() * v + o;
      const Eigen::Vector3d along = e.x() * u + e.y() * v;
      // An edge parallel to the line, or between two equal vertices, gives 0 / 0 here. onEdge
      // turns that into 0, and the edge's first vertex is tried.
      const double t = onEdge(-from.dot(along) / along.squaredNorm());
      const double squared_distance = (from + t * along).squaredNorm();
      if (squared_distance >= least) continue;
      least = squared_distance;
      best = a + t * e;
    }
    const Eigen::Vector3d core = toWorld(best);
    return {footOnLine(core, p, d), core};
  }

  Eigen::Vector3d closestPoint(const Eigen::Vector3d& p) const override {
    const Eigen::Vector3d w = p - origin;
    // Separate division by each squared length allows axes of any length, but gives true
    // coordinates only if they are at right angles.
    const Eigen::Vector2d point(w.dot(axisU) / axisU.squaredNorm(), w.dot(axisV) / axisV.squaredNorm());

    Eigen::Vector2d best = point;  // stays when no edge has the point outside
    double least = std::numeric_limits<double>::max();
    for (int i = 0; i < N; ++i) {
      const Eigen::Vector2d& a = vertices[(i + N - 1) % N];
      const Eigen::Vector2d e = vertices[i] - a;
      const Eigen::Vector2d o = point - a;
      // Skips edges that have the point on their right or on their line, which is inside for
      // clockwise vertices. In the square (0,0), (0,1), (1,1), (1,0) the point (2, 0.5) is outside
      // only the edge from (1,1) to (1,0), and the candidate is (1, 0.5). Two equal vertices form
      // an edge that is skipped too.
      if (o.y() * e.x() <= e.y() * o.x()) continue;

      const Eigen::Vector2d candidate = a + onEdge(o.dot(e) / e.squaredNorm()) * e;
      const double squared_distance = (point - candidate).squaredNorm();
      // Near a corner the point can be outside two edges, so the nearest candidate has to win.
      if (squared_distance >= least) continue;
      least = squared_distance;
      best = candidate;
    }
    return toWorld(best);
  }

  Eigen::AlignedBox3d boundingBox() const override {
    // Starts out empty, so the first vertex alone defines it.
    Eigen::AlignedBox3d box;
    for (const Eigen::Vector2d& vertex : vertices) box.extend(toWorld(vertex));
    return box;
  }

  /// The solid's own radius around the origin, whatever the vertices.
  Sphere boundingSphere() const override { return {origin, radius}; }

 private:
  // The comparison t > 0 fails for a value that is not a number, which thus becomes 0.
  static double onEdge(double t) { return t > 0 ? (t < 1 ? t : 1) : 0; }
  Eigen::Vector3d toWorld(const Eigen::Vector2d& point) const {
    return origin + point.x() * axisU + point.y() * axisV;
  }
};
