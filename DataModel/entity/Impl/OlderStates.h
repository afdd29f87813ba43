#pragma once
// The older entity states of a history, in blocks. Nothing is added to a finished block. Beyond 32 MB, the oldest
// blocks are moved to the temporary folder, so that a long history needs little memory. If the folder is full, they
// stay in memory.
#include "Platform/Streams/ZipContent.h"
#include "Platform/Streams/ZipSubStream.h"

#include <memory>
#include <vector>

namespace Qv {
class OlderStates {
public:
  // The size of a huge page. A block is larger only when it holds a single large state.
  static constexpr std::size_t blockSize = 2 << 20;

  void add(uint64 start, ZipContent states);  // the new states must follow all earlier ones
  void dropFrom(uint64 position);             // drops the blocks that begin at this position or later
  bool takesMemory() const { return m_nSpooled != m_blocks.size(); }
  void spool(std::size_t blocksToKeep = 0);
  // A stream that begins at the position and ends with its block. It is valid until the next call. Throws when the
  // block can't be read.
  const ZipSubStream* streamAt(uint64 position);

private:
  struct Block {
    uint64 start;
    ZipContent states;
  };
  struct OpenBlock {
    uint64 start, end;  // the range of positions that this stream can read
    std::unique_ptr<const ZipSubStream> stream;
  };

  void open(uint64 position);  // moves the block of the position to the front of m_open

  std::vector<Block> m_blocks;
  std::size_t m_nSpooled = 0;     // The number of blocks in the temporary folder. These are the first ones.
  std::vector<OpenBlock> m_open;  // the blocks that were read last, the latest first
};
}
