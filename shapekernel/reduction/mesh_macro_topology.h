// Finds the borders between the faces of a tessellated body from the triangles alone: each of them
// knows the face that it comes from.
//
//   MeshMacroTopology const topology(mesh, false, false);
//   for (auto const& [face, borders] : topology.topoEdges()) {
//     for (auto const& border : borders) draw(border.triangleEdges());
//   }

#pragma once

#include <list>
#include <map>
#include <memory>
#include <set>

#include "shapekernel/mesh/i_raw_mesh.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT MeshMacroTopology {
 public:
  /// A border of a face: the edges of the mesh, head to tail, along which it meets another.
  class SHAPEKERNEL_EXPORT TopoEdge {
   public:
    /// 0xFFFFFFFF among the neighbours stands for the end of the mesh.
    TopoEdge(std::shared_ptr<IRawMesh const> mesh, unsigned int face,
             std::set<unsigned int> const& neighFaces)
        : m_faceIdx(face), m_mesh(std::move(mesh)), m_neighFaceIndices(neighFaces) {}
    TopoEdge(std::shared_ptr<IRawMesh const> mesh, unsigned int face, unsigned int neighFace)
        : TopoEdge(std::move(mesh), face, std::set{neighFace}) {}

    unsigned int faceIdx() const { return m_faceIdx; }
    std::set<unsigned int> const& neighFaceIndices() const { return m_neighFaceIndices; }
    /// The lowest one; 0xFFFFFFFF when there is none.
    unsigned int neighFaceIdx() const {
      return m_neighFaceIndices.empty() ? NO_ID : *m_neighFaceIndices.begin();
    }
    /// They belong to triangles of the face, so that it lies to the left.
    std::list<unsigned int> const& triangleEdges() const { return m_triangleEdges; }
    std::shared_ptr<IRawMesh const> mesh() const { return m_mesh; }

    /// The points between which the border runs; 0xFFFFFFFF without mesh or edges.
    unsigned int edgeStart() const;
    unsigned int edgeEnd() const;

    /// By face, then by the number of neighbours, then by these. The edges don't count.
    bool operator<(TopoEdge const& other) const;

   private:
    friend class MeshMacroTopology;

    unsigned int m_faceIdx;
    mutable std::list<unsigned int> m_triangleEdges;  // gathered while the border is in a set
    std::shared_ptr<IRawMesh const> m_mesh;
    std::set<unsigned int> m_neighFaceIndices;
  };

  /// Finds nothing in a mesh without neighbours or face indices. Borders that close can be split
  /// into two halves. As whole candidates, all borders between the same faces come as one.
  MeshMacroTopology(std::shared_ptr<IRawMesh> mesh, bool splitLoops, bool wholeCandidates);

  /// The borders of each face. One between two faces is listed under the lower index alone.
  std::map<unsigned int, std::list<TopoEdge>> const& topoEdges() const { return m_topoEdges; }

 protected:
  using Lines = std::list<std::list<unsigned int>>;

  void createTopoEdges(bool splitLoops, bool wholeCandidates);
  /// Gathers the edges between the same faces, in no order.
  void findTopoEdgeCandidates(std::map<unsigned int, std::set<TopoEdge>>& candidates) const;
  /// Takes the edges of the candidate and lays each to a line that it continues.
  void createLineSets(Lines& lines, TopoEdge& candidate) const;
  /// Joins lines until none continues another.
  void mergeLineSets(Lines& lines) const;
  /// Splits closed lines in the middle. The second halves come last.
  void splitSingleTopoEdgeLoops(Lines& lines) const;
  /// Where more than two faces meet, each two of them get a border.
  void createTopoEdgesFromLineSets(TopoEdge const& candidate, Lines const& lines);

 private:
  std::set<unsigned int> facesAround(unsigned int edge, unsigned int face) const;
  unsigned int edgeOfFace(unsigned int face, unsigned int start, unsigned int end) const;

  std::shared_ptr<IRawMesh> m_mesh;
  std::map<unsigned int, std::list<TopoEdge>> m_topoEdges;
};

}  // namespace pxg::geometry
