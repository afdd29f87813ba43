/*
 * Keeps finished blocks in the order of their start positions and reads them through a few open
 * streams. A read first tries the stream used last, and otherwise finds the block by binary search
 * and brings its stream to the front. Dropping blocks or spooling all of them closes the streams.
 */
#include "DataModel/entity/Impl/OlderStates.h"

#include "Platform/Streams/ZipBlock.h"

#include <algorithm>

namespace Qv {
namespace {
constexpr std::size_t blocksInMemory = 16;
// A replay alternates between states from before and after its transaction, so several blocks stay open.
constexpr std::size_t openBlocks = 3;
}

void OlderStates::add(uint64 start, ZipContent states) {
  m_blocks.push_back({start, std::move(states)});
  // An abort may have removed the end of the last block.
  for (OpenBlock& block : m_open) block.end = std::min(block.end, start);
  spool(blocksInMemory);
}

void OlderStates::spool(std::size_t blocksToKeep) {
  // With 18 blocks, none of them spooled, and 16 to keep, this spools blocks 0 and 1 and stops, as
  // 2 + 16 is not less than 18.
  for (; m_nSpooled + blocksToKeep < m_blocks.size(); ++m_nSpooled)
    m_blocks[m_nSpooled].states = m_blocks[m_nSpooled].states.spooled();
  if (blocksToKeep == 0) m_open.clear();
}

void OlderStates::dropFrom(uint64 position) {
  while (!m_blocks.empty() && m_blocks.back().start >= position) m_blocks.pop_back();
  m_nSpooled = std::min(m_nSpooled, m_blocks.size());
  // Later blocks may begin at the dropped positions again, and an old stream would then return the
  // wrong states.
  m_open.clear();
}

const ZipSubStream* OlderStates::streamAt(uint64 position) {
  if (m_open.empty() || position < m_open.front().start || position >= m_open.front().end) open(position);
  const OpenBlock& block = m_open.front();
  block.stream->seek(position - block.start);
  return block.stream.get();
}

void OlderStates::open(uint64 position) {
  // The block of a position is the last one that doesn't start after it: with starts 0, 100 and
  // 250, position 100 gives the block at 100. The position must not lie before the first block.
  const auto next = std::ranges::upper_bound(m_blocks, position, {}, &Block::start);
  const Block& block = *std::prev(next);
  auto found = std::ranges::find(m_open, block.start, &OpenBlock::start);
  if (found == m_open.end()) {
    if (m_open.size() == openBlocks) m_open.pop_back();
    const std::shared_ptr<ZipBlock> bytes = block.states.bytes();
    const uint64 end = next == m_blocks.end() ? block.start + block.states.size : next->start;
    m_open.push_back({block.start, end, std::make_unique<ZipSubStream>(bytes, bytes->bytes(), block.states.size)});
    found = std::prev(m_open.end());
  }
  // The streams in front of the found one move back by one place, so the last is the one unused
  // for longest.
  std::rotate(m_open.begin(), found, std::next(found));
}
}
