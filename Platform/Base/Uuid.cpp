/*
 * Writes and reads uuids in their 36-character form and makes new ones, either random or derived
 * from a seed. Narrow and wide text share the same templates. Random uuids are cut from a buffer
 * that each thread keeps for itself, so making one takes no lock and seldom calls the kernel.
 * Seeded ones are a hash of a fixed namespace and the seed, so they repeat.
 */
#include "Platform/Base/Uuid.h"

#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"

#include <boost/uuid/name_generator_sha1.hpp>
#include <cerrno>
#include <cstring>
#include <pthread.h>
#include <sys/random.h>
#include <system_error>

namespace Qv {
namespace {
constexpr std::size_t kLength = 36;
constexpr bool isHyphen(std::size_t position) {
  return position == 8 || position == 13 || position == 18 || position == 23;
}

template <class Text>
Text toText(const boost::uuids::uuid& uuid) {
  // The text starts out as hyphens only, so the loop just steps over their places.
  Text text(kLength, '-');
  std::size_t position = 0;
  for (unsigned char byte : uuid) {
    if (isHyphen(position)) ++position;
    text[position++] = "0123456789abcdef"[byte >> 4];
    text[position++] = "0123456789abcdef"[byte & 15];
  }
  return text;
}

template <class Char>
int hexDigit(Char c) {
  if (c >= '0' && c <= '9') return static_cast<int>(c - '0');
  if (c >= 'a' && c <= 'f') return static_cast<int>(c - 'a') + 10;
  if (c >= 'A' && c <= 'F') return static_cast<int>(c - 'A') + 10;
  return -1;
}

// Reads only the form 8-4-4-4-12, in either case.
template <class Text>
bool parse(const Text& text, boost::uuids::uuid& uuid) {
  // This check also keeps each index below inside the text, since 16 bytes and 4 hyphens use up
  // exactly 36 characters.
  if (text.size() != kLength) return false;
  std::size_t position = 0;
  for (unsigned char& byte : uuid) {
    // The position moves on only where a hyphen belongs. On failure the uuid may already hold the
    // first bytes, so callers must not use it then.
    if (isHyphen(position) && text[position++] != '-') return false;
    const int high = hexDigit(text[position++]), low = hexDigit(text[position++]);
    if (high < 0 || low < 0) return false;
    byte = static_cast<unsigned char>(high << 4 | low);
  }
  return true;
}

template <class Text>
boost::uuids::uuid read(const Text& text) {
  boost::uuids::uuid uuid{};
  // Empty text is accepted and gives the nil uuid, whereas isValidUUID() says no to it.
  if (!text.empty() && !parse(text, uuid))
    throw Exception(formatText(L"\"%1%\" is not a valid identifier.", text), "Invalid uuid");
  return uuid;
}

// Random bytes of the kernel, fetched for 32 uuids at once.
struct Random {
  unsigned char bytes[32 * 16];
  // Starts as if all bytes were used, so that a thread's first request fills the buffer.
  std::size_t used = sizeof bytes;
};
thread_local Random t_random;

void fill(Random& random) {
  // A forked process must not continue the series of its parent.
  static const int once = ::pthread_atfork(nullptr, nullptr, [] { t_random.used = sizeof t_random.bytes; });
  static_cast<void>(once);
  // The kernel may deliver fewer bytes than asked for or be interrupted by a signal, so this goes
  // on until the buffer is full. If it throws, the buffer still counts as used up and the next
  // request tries again.
  for (std::size_t done = 0; done < sizeof random.bytes;) {
    const ssize_t got = ::getrandom(random.bytes + done, sizeof random.bytes - done, 0);
    if (got < 0 && errno != EINTR) throw std::system_error(errno, std::generic_category(), "getrandom");
    if (got > 0) done += static_cast<std::size_t>(got);
  }
  random.used = 0;
}

// Must never change: the same seed has to give the same uuid on every machine.
constexpr boost::uuids::uuid kNamespace = {
    {0x5d, 0x1b, 0x7c, 0x42, 0x9e, 0x30, 0x4f, 0x6a, 0xa8, 0x17, 0x2c, 0xe4, 0x6b, 0x90, 0x3d, 0xf5}};
}

std::wstring fromUuid(const boost::uuids::uuid& uuid) { return toText<std::wstring>(uuid); }
std::string HStringfromUuid(const boost::uuids::uuid& uuid) { return toText<std::string>(uuid); }
boost::uuids::uuid fromString(const std::wstring& text) { return read(text); }
boost::uuids::uuid fromString(const std::string& text) { return read(text); }

bool isValidUUID(const std::wstring& text) {
  boost::uuids::uuid uuid;
  return parse(text, uuid);
}

UuidGenerator::UuidGenerator() = default;
UuidGenerator::~UuidGenerator() = default;

boost::uuids::uuid UuidGenerator::generateRandomUuid() {
  Random& random = t_random;
  // The buffer is a whole number of uuids long, so the count meets its size exactly and a test for
  // equality is enough.
  if (random.used == sizeof random.bytes) fill(random);
  boost::uuids::uuid uuid;
  std::memcpy(uuid.data, random.bytes + random.used, uuid.size());
  random.used += uuid.size();
  uuid.data[6] = (uuid.data[6] & 0x0F) | 0x40;  // version 4, random
  // Sets the top two bits to 10, the mark of the standard layout: 0xFF becomes 0xBF. With the
  // version, 6 of the 128 bits are fixed and 122 stay random.
  uuid.data[8] = (uuid.data[8] & 0x3F) | 0x80;
  return uuid;
}

// The seed is hashed as UTF-8, so a change to that conversion would change the uuids of existing
// seeds just as a new namespace would.
boost::uuids::uuid UuidGenerator::generateSeededUuid(const std::wstring& seed) {
  return boost::uuids::name_generator_sha1(kNamespace)(ToHString(seed));
}

boost::uuids::uuid UuidGenerator::generateSeededUuid() { return generateRandomUuid(); }
}
