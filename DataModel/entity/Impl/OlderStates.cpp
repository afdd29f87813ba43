#include "DataModel/entity/Impl/OlderStates.h"

#include "Platform/Streams/ZipBlock.h"

#include <algorithm>

namespace Qv {
namespace {
constexpr std::size_t blocksInMemory = 2;
constexpr std::size_t openBlocks = 3;  // a replay reads states of before and after its transaction by turns
}

void OlderStates::add(uint64 start, ZipContent states) {
  m_blocks.push_back({start, std::move(states)});
  if (m_blocks.size() <= blocksInMemory) return;
  ZipContent& old = m_blocks[m_blocks.size() - 1 - blocksInMemory].states;
  old = old.spooled();
}

void OlderStates::dropFrom(uint64 position) {
  while (!m_blocks.empty() && m_blocks.back().start >= position) m_blocks.pop_back();
  std::erase_if(m_open, [&](const OpenBlock& block) { return block.start >= position; });
}

std::shared_ptr<const ZipSubStream> OlderStates::streamAt(uint64 position) {
  const Block& block = *std::prev(std::ranges::upper_bound(m_blocks, position, {}, &Block::start));
  auto open = std::ranges::find(m_open, block.start, &OpenBlock::start);
  if (open == m_open.end()) {
    if (m_open.size() == openBlocks) m_open.pop_back();
    const std::shared_ptr<ZipBlock> bytes = block.states.bytes();
    m_open.push_back({block.start, std::make_shared<ZipSubStream>(bytes, bytes->bytes(), block.states.size)});
    open = std::prev(m_open.end());
  }
  std::rotate(m_open.begin(), open, std::next(open));
  m_open.front().stream->seek(position - block.start);
  return m_open.front().stream;
}
}
