#include "shapekernel/brep/line_set.h"

#include <algorithm>
#include <utility>

namespace pxg::geometry {

void LineSet::endStrip(bool dropEmpty) {
  if (dropEmpty && !m_strips.empty() && m_strips.back() == numIndices()) m_strips.pop_back();
}

void LineSet::clear() {
  clearPoints();
  clearNormals();
  clearColors();
  clearTexCoords();
  clearIndices();
  clearStrips();
}

BoundingBox<Vec3<float>> const& LineSet::boundingBox() const {
  if (!m_boundingBoxValid) computeBoundingBox();
  return m_boundingBox;
}

void LineSet::computeBoundingBox() const {
  m_boundingBox = {};
  for (Vec3<float> const& point : m_points) m_boundingBox.extend(point);
  m_boundingBoxValid = true;
}

unsigned int LineSet::numSegments() const {
  unsigned int count = 0;
  for (unsigned int s = 0; s < numStrips(); ++s) count += stripLength(s);
  return count;
}

void LineSet::segmentPoints(unsigned int i, Vec3<float>& first, Vec3<float>& second) const {
  first = m_points[m_indices[i]];
  second = m_points[m_indices[i + 1]];
}

void LineSet::segmentNormals(unsigned int i, Vec3<float>& first, Vec3<float>& second) const {
  first = m_normals[m_indices[i]];
  second = m_normals[m_indices[i + 1]];
}

unsigned int LineSet::stripLength(unsigned int strip) const {
  unsigned int const start = m_strips[strip], end = stripEnd(strip);
  return start < end ? end - start - 1 : 0;
}

void LineSet::stripVertexRange(unsigned int strip, unsigned int& lowest,
                               unsigned int& highest) const {
  lowest = 0xFFFFFFFF;
  highest = 0;
  for (StripVertexIterator i = stripVertexStart(strip); !i.stop(); ++i) {
    lowest = std::min(lowest, *i);
    highest = std::max(highest, *i);
  }
}

LineSet::SegmentIterator LineSet::segmentStart() const { return {*this, 0}; }
LineSet::StripIterator LineSet::stripStart(unsigned int strip) const { return {*this, strip}; }
LineSet::StripVertexIterator LineSet::stripVertexStart(unsigned int strip) const {
  return {*this, strip};
}

void LineSet::StripIterator::reset(unsigned int strip) {
  if (m_lines->numStrips() == 0) return;
  m_position = m_lines->m_strips[strip];
  m_end = m_position + m_lines->stripLength(strip);
}

LineSet::SegmentIterator& LineSet::SegmentIterator::operator++() {
  ++m_segment;
  if (m_segment.stop() && m_strip + 1 < m_segment.m_lines->numStrips()) m_segment.reset(++m_strip);
  return *this;
}

bool LineSet::SegmentIterator::stop() const {
  return m_strip + 1 >= m_segment.m_lines->numStrips() && m_segment.stop();
}

bool LineSet::SegmentIterator::valid() const {
  LineSet const& lines = *m_segment.m_lines;
  return m_strip < lines.numStrips() && lines.stripLength(m_strip) != 0;
}

LineSet::StripVertexIterator::StripVertexIterator(LineSet const& lines, unsigned int strip)
    : m_lines(&lines) {
  if (lines.numStrips() == 0) return;
  m_position = lines.m_strips[strip];
  m_end = lines.stripEnd(strip);
}

AuxLineStrips::AuxLineStrips(AuxLineStrips&& other) { *this = std::move(other); }

AuxLineStrips& AuxLineStrips::operator=(AuxLineStrips&& other) {
  if (this == &other) return *this;
  lines = other.lines;
  isolines = other.isolines;
  uvCuts = std::move(other.uvCuts);
  other.uvCuts.clear();
  return *this;
}

}  // namespace pxg::geometry
