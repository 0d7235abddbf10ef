// Polylines for display. A line set holds vertices with attributes, and strips of indices into the
// vertices; each strip is a polyline.

#pragma once

#include <map>

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

using math::Vec2;
using math::Vec3;

/// A set of polylines ("strips").
///
/// All strips store their vertex indices in one array. A strip begins at its entry in the list of
/// strips and ends where the next strip begins. A segment (a line between two vertices) is
/// identified by the position of its first vertex in the index array.
///
/// Points, normals, colours and texture coordinates are filled independently, so their numbers can
/// differ. No accessor checks its index.
class SHAPEKERNEL_EXPORT LineSet {
 public:
  class StripIterator;
  class SegmentIterator;
  class StripVertexIterator;

  // Append an element and return its index.
  unsigned int addPoint(Vec3<float> const& point) {
    m_boundingBoxValid = false;
    return add(m_points, point);
  }
  unsigned int addNormal(Vec3<float> const& normal) { return add(m_normals, normal); }
  unsigned int addColor(unsigned int const& color) { return add(m_colors, color); }
  unsigned int addTexCoord(Vec2<float> const& texCoord) { return add(m_texCoords, texCoord); }

  /// Starts a new strip. Indices that are added from now on belong to it.
  void beginStrip() { m_strips.push_back(numIndices()); }
  void addIndex(unsigned int index) { m_indices.push_back(index); }
  /// Ends the strip. With dropEmpty, a strip without indices is removed.
  void endStrip(bool dropEmpty);

  unsigned int numPoints() const { return size(m_points); }
  unsigned int numNormals() const { return size(m_normals); }
  unsigned int numColors() const { return size(m_colors); }
  unsigned int numTexCoords() const { return size(m_texCoords); }
  unsigned int numIndices() const { return size(m_indices); }
  unsigned int numStrips() const { return size(m_strips); }
  unsigned int capacityPoints() const { return capacity(m_points); }
  unsigned int capacityNormals() const { return capacity(m_normals); }
  unsigned int capacityColors() const { return capacity(m_colors); }
  unsigned int capacityTexCoords() const { return capacity(m_texCoords); }
  unsigned int capacityIndices() const { return capacity(m_indices); }
  unsigned int capacityStrips() const { return capacity(m_strips); }
  void reservePoints(unsigned int n) { m_points.reserve(n); }
  void reserveNormals(unsigned int n) { m_normals.reserve(n); }
  void reserveColors(unsigned int n) { m_colors.reserve(n); }
  void reserveTexCoords(unsigned int n) { m_texCoords.reserve(n); }
  void reserveIndices(unsigned int n) { m_indices.reserve(n); }
  void reserveStrips(unsigned int n) { m_strips.reserve(n); }
  void resizePoints(unsigned int n) {
    m_points.resize(n);
    m_boundingBoxValid = false;
  }
  void resizeNormals(unsigned int n) { m_normals.resize(n); }
  void resizeColors(unsigned int n) { m_colors.resize(n); }
  void resizeTexCoords(unsigned int n) { m_texCoords.resize(n); }
  void resizeIndices(unsigned int n) { m_indices.resize(n); }
  void resizeStrips(unsigned int n) { m_strips.resize(n); }
  void clearPoints() { resizePoints(0); }
  void clearNormals() { m_normals.clear(); }
  void clearColors() { m_colors.clear(); }
  void clearTexCoords() { m_texCoords.clear(); }
  void clearIndices() { m_indices.clear(); }
  void clearStrips() { m_strips.clear(); }
  void clear();

  Vec3<float>& point(unsigned int i) { return m_points[i]; }
  Vec3<float> const& point(unsigned int i) const { return m_points[i]; }
  Vec3<float>& normal(unsigned int i) { return m_normals[i]; }
  Vec3<float> const& normal(unsigned int i) const { return m_normals[i]; }
  unsigned int& color(unsigned int i) { return m_colors[i]; }
  unsigned int const& color(unsigned int i) const { return m_colors[i]; }
  Vec2<float>& texCoord(unsigned int i) { return m_texCoords[i]; }
  Vec2<float> const& texCoord(unsigned int i) const { return m_texCoords[i]; }
  unsigned int& index(unsigned int i) { return m_indices[i]; }
  unsigned int const& index(unsigned int i) const { return m_indices[i]; }
  unsigned int& strip(unsigned int i) { return m_strips[i]; }
  unsigned int const& strip(unsigned int i) const { return m_strips[i]; }
  void setPoint(unsigned int i, Vec3<float> const& point) {
    m_points[i] = point;
    m_boundingBoxValid = false;
  }
  void setPoints(Array<Vec3<float>> const& points) {
    m_points = points;
    m_boundingBoxValid = false;
  }
  void setNormals(Array<Vec3<float>> const& normals) { m_normals = normals; }

  /// Returns the box of all points. Changes that are made through a reference from point() don't
  /// update the box.
  BoundingBox<Vec3<float>> const& boundingBox() const;

  unsigned int numSegments() const;
  /// Returns the two vertex indices of a segment. Normals have the same indices as points.
  Vec2<unsigned int> segment(unsigned int i) const { return {m_indices[i], m_indices[i + 1]}; }
  Vec2<unsigned int> segmentNormalIds(unsigned int i) const { return segment(i); }
  void segmentPoints(unsigned int i, Vec3<float>& first, Vec3<float>& second) const;
  void segmentNormals(unsigned int i, Vec3<float>& first, Vec3<float>& second) const;
  /// Returns the number of segments in a strip.
  unsigned int stripLength(unsigned int strip) const;
  unsigned int const* stripStartPtr(unsigned int strip) const {
    return m_indices.data() + m_strips[strip];
  }
  /// Returns the smallest and the largest vertex index in a strip; 0xFFFFFFFF and 0 when the strip
  /// is empty.
  void stripVertexRange(unsigned int strip, unsigned int& lowest, unsigned int& highest) const;

  SegmentIterator segmentStart() const;
  StripIterator stripStart(unsigned int strip) const;
  StripVertexIterator stripVertexStart(unsigned int strip) const;

 protected:
  void computeBoundingBox() const;

 private:
  template <typename T>
  static unsigned int size(Array<T> const& array) {
    return static_cast<unsigned int>(array.size());
  }
  template <typename T>
  static unsigned int capacity(Array<T> const& array) {
    return static_cast<unsigned int>(array.capacity());
  }
  template <typename T>
  static unsigned int add(Array<T>& array, T const& value) {
    array.push_back(value);
    return size(array) - 1;
  }
  /// Returns the position in the index array at which a strip ends: one more than the position of
  /// its last index.
  unsigned int stripEnd(unsigned int strip) const {
    return strip + 1 < numStrips() ? m_strips[strip + 1] : numIndices();
  }

  mutable BoundingBox<Vec3<float>> m_boundingBox;
  mutable bool m_boundingBoxValid = false;
  Array<Vec3<float>> m_points;
  Array<Vec3<float>> m_normals;
  Array<unsigned int> m_colors;
  Array<Vec2<float>> m_texCoords;
  Array<unsigned int> m_indices;
  Array<unsigned int> m_strips;
};

/// Iterates over the segments of one strip.
class SHAPEKERNEL_EXPORT LineSet::StripIterator {
 public:
  Vec2<unsigned int> operator*() const { return m_lines->segment(m_position); }
  StripIterator& operator++() {
    ++m_position;
    return *this;
  }
  StripIterator operator++(int) {
    StripIterator const old = *this;
    ++m_position;
    return old;
  }
  bool stop() const { return m_position >= m_end; }

 protected:
  friend class LineSet;
  friend class SegmentIterator;
  StripIterator(LineSet const& lines, unsigned int strip) : m_lines(&lines) { reset(strip); }
  void reset(unsigned int strip);

 private:
  LineSet const* m_lines;
  unsigned int m_end = 0;
  unsigned int m_position = 0;
};

/// Iterates over the segments of all strips. The iterator also visits each strip without segments,
/// unless that is the last strip. While it is at such a strip, valid() is false, and the iterator
/// may not be dereferenced.
class SHAPEKERNEL_EXPORT LineSet::SegmentIterator {
 public:
  Vec2<unsigned int> operator*() const { return *m_segment; }
  SegmentIterator& operator++();
  SegmentIterator operator++(int) {
    SegmentIterator const old = *this;
    ++*this;
    return old;
  }
  bool stop() const;
  bool valid() const;
  unsigned int segmentIndex() const { return m_segment.m_position; }

 protected:
  friend class LineSet;
  SegmentIterator(LineSet const& lines, unsigned int strip)
      : m_strip(strip), m_segment(lines, strip) {}

 private:
  unsigned int m_strip;
  StripIterator m_segment;
};

/// Iterates over the vertex indices of one strip.
class SHAPEKERNEL_EXPORT LineSet::StripVertexIterator {
 public:
  unsigned int operator*() const { return m_lines->m_indices[m_position]; }
  StripVertexIterator& operator++() {
    ++m_position;
    return *this;
  }
  StripVertexIterator operator++(int) {
    StripVertexIterator const old = *this;
    ++m_position;
    return old;
  }
  bool stop() const { return m_position >= m_end; }

 protected:
  friend class LineSet;
  StripVertexIterator(LineSet const& lines, unsigned int strip);

 private:
  LineSet const* m_lines;
  unsigned int m_end = 0;
  unsigned int m_position = 0;
};

/// Additional lines that a host draws on a face.
struct SHAPEKERNEL_EXPORT AuxLineStrips {
  LineSet lines;
  LineSet isolines;
  std::map<unsigned int, LineSet> uvCuts;  // UV cuts, by the index of their UV set

  AuxLineStrips() = default;
  AuxLineStrips(AuxLineStrips const&) = default;
  AuxLineStrips& operator=(AuxLineStrips const&) = default;
  // Moving empties only the uvCuts of the source; its other lines are copied.
  AuxLineStrips(AuxLineStrips&& other);
  AuxLineStrips& operator=(AuxLineStrips&& other);
};

}  // namespace pxg::geometry
