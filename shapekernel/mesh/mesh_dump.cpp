// Writes the content of a mesh as text for people. An edge is written as triangle+corner: edge 23
// is 7+2.

#include <ostream>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

namespace {

constexpr unsigned int RULE_LENGTH = 70;

template <typename V>
void writeVector(std::ostream& out, V const& v) {
  out << '[' << v[0];
  for (int i = 1; i < V::DIMENSION; ++i) out << ' ' << v[i];
  out << ']';
}

void writeEdge(std::ostream& out, unsigned int e) { out << edge::triangle(e) << '+' << e % 3; }

void writeEdges(std::ostream& out, RawMesh::EdgeList edges) {
  for (unsigned int const e : edges) {
    out << ' ';
    writeEdge(out, e);
  }
}

/// Writes the neighbours of a triangle's three edges in brackets.
void writeNeighbors(std::ostream& out, Vec3<unsigned int> const& words) {
  out << '[';
  for (int c = 0; c < 3; ++c) {
    if (c) out << ' ';
    unsigned int const word = words[c];
    if (edge::isEdge(word)) {
      writeEdge(out, word);
    } else {
      out << (word == NEIGHBOR_BOUNDARY      ? " b "
              : word == NEIGHBOR_DEGENERATED ? " d "
              : word == NEIGHBOR_NONMANIFOLD ? " - "
                                             : " ? ");
    }
  }
  out << ']';
}

/// Writes a line for each attribute value. For texture coordinates, the line also lists the edges
/// that start there.
template <typename T>
void writeValues(std::ostream& out, char const* title, std::string const& prefix,
                 ArrayContainer::DataArray<T> const& values, Topology const& topology) {
  out << title << ":\n";
  values.forEachUsed([&](unsigned int id) {
    out << prefix << id << "\t : ";
    writeVector(out, values[id]);
    writeEdges(out, topology.edgesFrom(id));
    out << '\n';
  });
}

char stateLetter(unsigned int state) {
  switch (state) {
    case POINT_REGULAR:
      return ' ';
    case POINT_BOUNDARY:
      return 'b';
    case POINT_UNUSED:
      return 'u';
  }
  if (state & POINT_SINGULARITY) return 's';
  if (state & POINT_DEGENERATED) return 'd';
  if (state & POINT_NONMANIFOLD) return state & POINT_BOUNDARY ? 'B' : '-';
  return '?';
}

}  // namespace

void RawMesh::dump(std::ostream& out) const {
  std::string const rule = std::string(RULE_LENGTH, '-') + '\n';
  auto const withTexCoords = [this](auto f) {
    for (unsigned int s = 0; s < numTexCoordSets(); ++s) {
      if (hasTexCoords(s)) f(s, m_texCoordSets[s]);
    }
  };
  auto const withColors = [this](auto f) {
    for (unsigned int s = 0; s < numColorSets(); ++s) {
      if (hasColors(s)) f(s, m_colorSets[s]);
    }
  };

  out << std::string(RULE_LENGTH, '=') << '\n';
  if (m_points) out << "points       : " << numPoints() << '\n';
  if (m_normals) out << "normals      : " << numNormals() << '\n';
  withTexCoords(
      [&](unsigned int s, auto&) { out << "texCoords " << s << ": " << numTexCoords(s) << '\n'; });
  withColors(
      [&](unsigned int s, auto&) { out << "color set " << s << ": " << numColors(s) << '\n'; });
  if (m_triangles) {
    out << "edges        : " << numEdges() << '\n';
    out << "triangles    : " << numTriangles() << '\n';
  }
  out << "backrefs     : " << hasBackRefs() << '\n' << rule;

  if (m_points) {
    out << "Points:\n";
    m_points->forEachUsed([&](unsigned int p) {
      unsigned int const word = m_pointStates ? (*m_pointStates)[p] : 0;
      out << (m_hasPointStates ? stateLetter(word & POINT_STATE_BITS) : ' ') << p
          << (word & POINT_PINNED ? '*' : ' ');
      if (word & POINT_FEATURE_BITS) {
        out << "\t (" << (word & POINT_FEATURE_BITS) << "): ";
      } else {
        out << "\t : ";
      }
      writeVector(out, (*m_points)[p]);
      writeEdges(out, backRefs(p));
      out << '\n';
    });
  }
  out << rule;

  Topology const none(nullptr, nullptr);
  if (m_normals) writeValues(out, "Normals", "", *m_normals, none);
  out << rule;
  withTexCoords([&](unsigned int s, TexCoordSetInfo const& set) {
    writeValues(out, "TexCoords", std::to_string(s) + '_', *set.texCoords, texCoordTopology(s));
  });
  out << rule;
  withColors([&](unsigned int s, ColorSetInfo const& set) {
    writeValues(out, "Colors", std::to_string(s) + '_', *set.colors, none);
  });
  out << rule;

  if (m_triangles) {
    out << "Triangles:\n";
    m_triangles->forEachUsed([&](unsigned int t) {
      out << t << "\t : vert  ";
      writeVector(out, (*m_triangles)[t]);
      if (m_edgeNeighbors) {
        out << "\t neigh ";
        writeNeighbors(out, (*m_edgeNeighbors)[t]);
      }
      if (m_hasNormalIndices) {
        out << "\t N ";
        writeVector(out, (*m_normalIndices)[t]);
      }
      if (m_edgeFeatures) {
        out << "\t F ";
        writeVector(out, (*m_edgeFeatures)[t]);
      }
      withTexCoords([&](unsigned int s, TexCoordSetInfo const& set) {
        if (!hasExplicitTexCoordIndices(s)) return;
        out << "\t TC " << s << ' ';
        writeVector(out, (*set.indices)[t]);
      });
      withTexCoords([&](unsigned int s, TexCoordSetInfo const& set) {
        if (!set.edgeNeighbors) return;
        out << "\t TCneigh " << s << ' ';
        writeNeighbors(out, (*set.edgeNeighbors)[t]);
      });
      if (m_triangleFaceIndices) out << "\t FI=" << (*m_triangleFaceIndices)[t];
      withColors([&](unsigned int s, ColorSetInfo const& set) {
        if (!hasExplicitColorIndices(s)) return;
        out << "\t CS " << s << ' ';
        writeVector(out, (*set.indices)[t]);
      });
      out << '\n';
    });
  }
  out << std::string(RULE_LENGTH, '^') << std::endl;
}

}  // namespace pxg::geometry
