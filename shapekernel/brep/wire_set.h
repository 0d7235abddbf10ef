// Free curves in space, beside the bodies. Wires belong to groups, which may have transforms.

#pragma once

#include <iosfwd>
#include <map>
#include <vector>

#include "shapekernel/curves/nurbs_curve.h"
#include "shapekernel/foundation/matrix.h"
#include "shapekernel/foundation/ref_counted.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT WireSet {
 public:
  class WireTransform;
  class Wire;

  WireSet();
  /// A copy has wires and transforms of its own.
  WireSet(WireSet const& other);
  WireSet& operator=(WireSet const& other);
  virtual ~WireSet();
  void copyWires(WireSet& target, Array<unsigned int> const& indices) const {
    target.copy(*this, indices);
  }

  unsigned int numWires() const { return static_cast<unsigned int>(m_wires.size()); }
  Wire* wire(int index) { return m_wires[index].get(); }
  Wire const* wire(int index) const { return m_wires[index].get(); }
  void setWire(int const& index, Wire* wire);
  /// 0xFFFFFFFF when the set has no such wire.
  unsigned int wireIdx(Wire const* wire) const;
  /// Appends an empty wire, which the set owns.
  Wire* createWire();
  void deleteWire(Wire* wire);
  void deleteWire(int index);
  /// newIndices gets the new index of every old wire, 0xFFFFFFFF for those that are gone.
  void deleteWires(Array<unsigned int>& newIndices, Array<unsigned int> const& indices);

  /// Moves wires into another set, which is emptied first.
  void cutWires(WireSet& target, Array<unsigned int>& newIndices,
                Array<unsigned int> const& indices);
  /// Puts the wires back at the indices that they were cut from, in ascending order.
  void restoreWireSet(WireSet& cut, Array<unsigned int> const& indices);
  // Take all wires of another set and leave it empty. 0xFFFFFFFF keeps their groups apart from
  // those of this set, under new numbers; otherwise they join the group.
  void appendWireSet(WireSet& other, unsigned int groupId);
  void insertWireSet(unsigned int position, WireSet& other, unsigned int groupId);
  /// Removes all wires and group transforms.
  void clear(bool freeMemory);

  /// In the order in which the wires name them.
  Array<unsigned int> groupIds() const;
  Array<unsigned int> wiresOfGroup(unsigned int groupId) const;
  /// Null when the group has none.
  SmartPtr<WireTransform> groupTransform(unsigned int groupId) const;
  void setGroupTransform(unsigned int groupId, SmartPtr<WireTransform> transform);
  /// All that are set, by group. An entry may be null.
  std::map<unsigned int, SmartPtr<WireTransform>> const& groupTransforms() const {
    return m_groupTransforms;
  }
  /// The identity.
  static SmartPtr<WireTransform> createWireTransform();

  // The setters pass the value on to all wires.
  double nurbsEpsilon() const { return m_nurbsEpsilon; }
  double nurbsPointEpsilon() const { return m_nurbsPointEpsilon; }
  double nurbsG1MaxAngle() const { return m_nurbsG1MaxAngle; }
  void setNurbsEpsilon(double epsilon) const;
  void setNurbsPointEpsilon(double epsilon) const;
  void setNurbsG1MaxAngle(double degrees) const;

  void enableEvaluation(int const& features) const;
  void disableEvaluation(int const& features) const;
  /// Of the wires' control points, without transforms.
  BoundingBox<Vec3<double>> const& boundingBox() const;
  virtual unsigned int sizeInMemory(bool withCaches) const;
  virtual void compactMemory();

 protected:
  void copy(WireSet const& source, Array<unsigned int> const& indices);
  void computeBoundingBox() const;

 private:
  /// Hands over the tolerances of the set.
  void adopt(Wire& wire);
  /// For a wire that leaves the list.
  void release(Wire& wire);
  void releaseWires();
  void takeGroups(WireSet& other);
  void joinGroup(WireSet& other, unsigned int groupId);

  std::vector<SmartPtr<Wire>> m_wires;
  std::map<unsigned int, SmartPtr<WireTransform>> m_groupTransforms;
  mutable BoundingBox<Vec3<double>> m_boundingBox;
  mutable double m_nurbsEpsilon = ParametricBase::m_doubleEpsilon;
  mutable double m_nurbsPointEpsilon = ParametricBase::m_doubleEpsilon;
  mutable double m_nurbsG1MaxAngle = ParametricBase::m_g1MaxAngle;
};

class SHAPEKERNEL_EXPORT WireSet::WireTransform final : public Shared {
 public:
  WireTransform(WireTransform const&) = default;
  WireTransform& operator=(WireTransform const&) = default;

  math::Mat4<double> const& matrix() const { return m_matrix; }
  math::Mat4<double>& matrix() { return m_matrix; }

 private:
  friend class WireSet;
  WireTransform() = default;

  math::Mat4<double> m_matrix;
};

class SHAPEKERNEL_EXPORT WireSet::Wire final : public NURBSCurve<Vec4<double>>, public Shared {
 public:
  /// Copies share the transform and belong to no set.
  Wire(Wire const& other);
  Wire& operator=(Wire const& other);
  /// With a transform of its own.
  SmartPtr<Wire> getCopy() const;

  /// The set that holds the wire, or null.
  WireSet* wireSet() const { return m_wireSet; }
  unsigned int groupId() const { return m_groupId; }
  void setGroupId(unsigned int id) { m_groupId = id; }
  bool isASide() const { return m_isASide; }
  void setIsASide(bool on) { m_isASide = on; }
  bool isVisible() const { return m_isVisible; }
  void setVisibility(bool on) { m_isVisible = on; }
  /// Curve parameters, for whoever uses the wire.
  Array<double>& sampleSlot() const { return m_sampleSlot; }
  /// Null stands for none.
  SmartPtr<WireTransform> wireTransform() const { return m_wireTransform; }
  void setWireTransform(SmartPtr<WireTransform> transform) { m_wireTransform = transform; }
  unsigned int sizeInMemory(bool withCaches) const override;

 private:
  friend class WireSet;
  Wire() = default;

  WireSet* m_wireSet = nullptr;
  unsigned int m_groupId = 0;
  bool m_isASide = true;
  bool m_isVisible = true;
  mutable Array<double> m_sampleSlot;
  SmartPtr<WireTransform> m_wireTransform;
};

SHAPEKERNEL_EXPORT std::ostream& operator<<(std::ostream& out, WireSet const& wireSet);

}  // namespace pxg::geometry
