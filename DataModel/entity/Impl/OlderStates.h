#pragma once
// The part of a history's entity states that is no longer appended to, in blocks of whole states. Beyond 32 MB the
// oldest blocks go to the temporary folder, so that a long history costs little memory; when the folder takes no more,
// they stay.
#include "Platform/Streams/ZipContent.h"
#include "Platform/Streams/ZipSubStream.h"

#include <memory>
#include <vector>

namespace Qv {
class OlderStates {
public:
  // The size of a huge page. Only a block that holds a single, larger state exceeds it.
  static constexpr std::size_t blockSize = 2 << 20;

  void add(uint64 start, ZipContent states);  // they follow all that were added before
  void dropFrom(uint64 position);             // the blocks that start there or later
  bool takesMemory() const { return m_nSpooled != m_blocks.size(); }
  void spool(std::size_t blocksToKeep = 0);
  // Stands at the position, ends with its block, and lives until the next call. Throws when the block can't be read.
  const ZipSubStream* streamAt(uint64 position);

private:
  struct Block {
    uint64 start;
    ZipContent states;
  };
  struct OpenBlock {
    uint64 start, end;  // of the positions that lead into it
    std::unique_ptr<const ZipSubStream> stream;
  };

  void open(uint64 position);  // makes its block the first of the open ones

  std::vector<Block> m_blocks;
  std::size_t m_nSpooled = 0;     // the first blocks
  std::vector<OpenBlock> m_open;  // the last few that were read, the latest first
};
}
