// Finds the borders between the faces of a tessellated body. Only needs the mesh, in which each
// triangle stores the index of its face.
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
  /// A border of a face: an edge chain of the mesh along which the face meets another face.
  class SHAPEKERNEL_EXPORT TopoEdge {
   public:
    /// Creates a border without edges. The index 0xFFFFFFFF in neighFaces means that the mesh ends
    /// there.
    TopoEdge(std::shared_ptr<IRawMesh const> mesh, unsigned int face,
             std::set<unsigned int> const& neighFaces)
        : m_faceIdx(face), m_mesh(std::move(mesh)), m_neighFaceIndices(neighFaces) {}
    TopoEdge(std::shared_ptr<IRawMesh const> mesh, unsigned int face, unsigned int neighFace)
        : TopoEdge(std::move(mesh), face, std::set{neighFace}) {}

    unsigned int faceIdx() const { return m_faceIdx; }
    std::set<unsigned int> const& neighFaceIndices() const { return m_neighFaceIndices; }
    /// Returns the lowest index of a neighbouring face; 0xFFFFFFFF when there is none.
    unsigned int neighFaceIdx() const {
      return m_neighFaceIndices.empty() ? NO_ID : *m_neighFaceIndices.begin();
    }
    /// Returns the mesh edges of the border in order. They belong to triangles of the face, so that
    /// the face lies to the left of the border.
    std::list<unsigned int> const& triangleEdges() const { return m_triangleEdges; }
    std::shared_ptr<IRawMesh const> mesh() const { return m_mesh; }

    /// Return the ids of the first and the last point of the border; 0xFFFFFFFF when it has no mesh
    /// or no edges.
    unsigned int edgeStart() const;
    unsigned int edgeEnd() const;

    /// Compares the face, then the number of neighbouring faces, then their indices. Doesn't
    /// compare the edges.
    bool operator<(TopoEdge const& other) const;

   private:
    friend class MeshMacroTopology;

    unsigned int m_faceIdx;
    // mutable, because edges are added while the border is in a std::set
    mutable std::list<unsigned int> m_triangleEdges;
    std::shared_ptr<IRawMesh const> m_mesh;
    std::set<unsigned int> m_neighFaceIndices;
  };

  /// Finds the borders of the mesh. A mesh without neighbours or face indices has none.
  ///
  /// With splitLoops, each closed border is split into two halves. With wholeCandidates, all edges
  /// between the same faces form a single border, even when they aren't connected; splitLoops then
  /// has no effect.
  MeshMacroTopology(std::shared_ptr<IRawMesh> mesh, bool splitLoops, bool wholeCandidates);

  /// Returns the borders by face index. A border between two faces is listed only for the face with
  /// the lower index.
  std::map<unsigned int, std::list<TopoEdge>> const& topoEdges() const { return m_topoEdges; }

 protected:
  using Lines = std::list<std::list<unsigned int>>;

  void createTopoEdges(bool splitLoops, bool wholeCandidates);
  /// Creates the candidates for borders. Each candidate holds all edges between the same faces, in
  /// no particular order.
  void findTopoEdgeCandidates(std::map<unsigned int, std::set<TopoEdge>>& candidates) const;
  /// Moves the edges of a candidate into edge chains, which are added to `lines`. Each edge joins a
  /// chain that ends where the edge starts, or one that starts where the edge ends. If there is no
  /// such chain, the edge becomes a new one. The candidate is empty afterwards.
  void createLineSets(Lines& lines, TopoEdge& candidate) const;
  /// Joins edge chains until none continues another.
  void mergeLineSets(Lines& lines) const;
  /// Splits each closed edge chain in the middle of its length. The second halves are added at the
  /// end of the list.
  void splitSingleTopoEdgeLoops(Lines& lines) const;
  /// Creates a border from each edge chain. The candidate tells which faces meet at the chains.
  /// Where more than two faces meet, the faces are grouped into pairs, and each pair gets borders
  /// of its own.
  void createTopoEdgesFromLineSets(TopoEdge const& candidate, Lines const& lines);

 private:
  std::set<unsigned int> facesAround(unsigned int edge, unsigned int face) const;
  unsigned int edgeOfFace(unsigned int face, unsigned int start, unsigned int end) const;

  std::shared_ptr<IRawMesh> m_mesh;
  std::map<unsigned int, std::list<TopoEdge>> m_topoEdges;
};

}  // namespace pxg::geometry
