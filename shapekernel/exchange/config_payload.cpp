// The payload of tessellation settings: first the settings of the whole body or wire set, then
// those of single faces or wires that differ from them.

#include <cmath>

#include "shapekernel/exchange/body_chunk.h"
#include "shapekernel/exchange/payload_reader.h"
#include "shapekernel/exchange/wire_set_chunk.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/tessellation/tessellator_config.h"

namespace pxg::geometry {

namespace {

using ItemConfigs = std::map<unsigned int, TessellatorConfig>;

constexpr std::uint32_t VERSION = 1;

/// The differences between the payloads of bodies and wire sets: those of bodies also store the
/// quality, and reserve more unused bytes at the end.
struct Layout {
  bool hasQuality;
  std::size_t numSpareBytes;
};
constexpr Layout OF_BODY{true, 1024};
constexpr Layout OF_WIRE_SET{false, 10};

/// Sets the distance within which points are merged: a hundredth of the largest distance between
/// mesh and surface, but at most the default point tolerance.
void setMergeDistance(TessellatorConfig& config, double maxDist) {
  config.setMergePointsEpsilon(std::min(0.01 * maxDist, ParametricBase::m_doublePointEpsilon));
}

PayloadWriter configPayload(Layout const& layout, TessellatorConfig const& config,
                            ItemConfigs const& itemConfigs) {
  Array<TessellatorConfig const*> configs = {&config};
  Array<std::uint32_t> items;
  for (auto const& [item, own] : itemConfigs) {
    if (item == NO_ID || own == config) continue;
    configs.push_back(&own);
    items.push_back(item);
  }
  PayloadWriter out;
  out.value(VERSION);
  out.value(static_cast<std::uint32_t>(items.size()));
  out.value(static_cast<std::uint32_t>(configs.size()));
  for (TessellatorConfig const* c : configs) out.value(c->maxDist());
  for (TessellatorConfig const* c : configs) out.value(c->maxLength());
  for (TessellatorConfig const* c : configs) out.value(c->maxNormalAngle());
  if (layout.hasQuality) {
    out.column(configs.size(), 1, [&](std::size_t i) { return configs[i]->quality(); });
  }
  for (std::size_t i = 0; i < items.size(); ++i) {
    out.value(items[i]);
    out.value(static_cast<std::uint32_t>(i + 1));
  }
  out.zeros(layout.numSpareBytes);
  return out;
}

/// Reads the settings. Changes nothing and returns false if any part of the payload is invalid.
bool readConfigs(Layout const& layout, Array<unsigned char> const& payload,
                 TessellatorConfig& config, ItemConfigs& itemConfigs) {
  PayloadReader in(payload);
  if (in.value<std::uint32_t>() != VERSION) return false;
  auto const numItems = in.value<std::uint32_t>(), numConfigs = in.value<std::uint32_t>();
  if (numConfigs == 0 || !in.has(numConfigs, 24 + layout.hasQuality)) return false;
  Array<TessellatorConfig> configs(numConfigs);
  for (TessellatorConfig& c : configs) {
    double const maxDist = in.value<double>();
    if (layout.hasQuality) setMergeDistance(c, maxDist);
    c.setMaxDist(maxDist);
  }
  for (TessellatorConfig& c : configs) c.setMaxLength(in.value<double>());
  for (TessellatorConfig& c : configs) c.setMaxNormalAngle(in.value<double>());
  if (layout.hasQuality) {
    for (TessellatorConfig& c : configs) c.setQuality(static_cast<int>(in.integer(1)));
  }
  if (!in.has(numItems, 8)) return false;
  auto const entries = in.column(2 * std::size_t(numItems), 4);
  for (std::size_t i = 1; i < entries.size(); i += 2) {
    if (entries[i] >= numConfigs) return false;
  }
  config = configs[0];
  for (std::size_t i = 0; i < entries.size(); i += 2) {
    itemConfigs[entries[i]] = configs[entries[i + 1]];
  }
  return true;
}

}  // namespace

void BodyChunk::encodeTessConfig(TessellatorConfig const& bodyConfig,
                                 std::map<unsigned int, TessellatorConfig> const& faceConfigs,
                                 bool multiChunk) const {
  store(TESS_CONFIGS, configPayload(OF_BODY, bodyConfig, faceConfigs).bytes(), multiChunk);
}

bool BodyChunk::decodeTessConfig(TessellatorConfig& bodyConfig,
                                 std::map<unsigned int, TessellatorConfig>& faceConfigs) const {
  setMergeDistance(bodyConfig, bodyConfig.maxDist());
  if (!hasBlock(TESS_CONFIGS)) return true;
  Array<unsigned char> payload;
  return load(TESS_CONFIGS, payload) && readConfigs(OF_BODY, payload, bodyConfig, faceConfigs);
}

void WireSetChunk::encodeTessConfig(
    TessellatorConfig const& config,
    std::map<unsigned int, TessellatorConfig> const& wireConfigs) const {
  compressTessConfigs(configPayload(OF_WIRE_SET, config, wireConfigs).array());
}

bool WireSetChunk::decodeTessConfig(TessellatorConfig& config,
                                    std::map<unsigned int, TessellatorConfig>& wireConfigs) const {
  if (!compressedTessConfigs()) return true;
  Array<unsigned char> payload;
  decompressTessConfigs(payload);
  return readConfigs(OF_WIRE_SET, payload, config, wireConfigs);
}

}  // namespace pxg::geometry
