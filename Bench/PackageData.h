/*
 * Builds the contents of package parts as byte strings. Each part has its own generator, seeded
 * with the index of the part, so repeated runs get the same bytes. The index also selects the kind
 * of content, and pieces of that kind are appended until the size is reached, so a part can exceed
 * it by less than one piece.
 */
#pragma once
// What a large design keeps in its package: 92 % entity records, 6 % XML, 2 % images.
#include <cstdint>
#include <cstring>
#include <random>
#include <string>
#include <vector>

namespace Qv::Bench {
class PackageData {
public:
  // One part has 32 MB, the others share the rest of about 200 MB.
  static std::vector<std::string> make(unsigned int parts) {
    std::vector<std::string> all;
    for (unsigned int i = 0; i < parts; ++i) {
      PackageData data(i);
      // (168 << 20) / 400 is 440401 bytes. The divisor is fixed, so the total reaches 200 MB with
      // 400 parts and is smaller with fewer.
      const std::size_t size = i == 1 ? 32u << 20 : (168u << 20) / 400;
      // Of 400 parts, 8 are images, such as 7 and 57. They are random bytes, which don't compress.
      // 25 indexes fit the next condition, but 307 fits both and is an image, which leaves 24 for
      // XML.
      if (i % 50 == 7) {
        while (data.m_bytes.size() < size) data.put(data.m_random());
      } else if (i % 16 == 3) {
        while (data.m_bytes.size() < size) data.addXml();
      } else {
        while (data.m_bytes.size() < size) data.addRecord();
      }
      all.push_back(std::move(data.m_bytes));
    }
    return all;
  }

private:
  explicit PackageData(unsigned int seed) : m_random(seed), m_id(seed * 100000u) {}

  template <class T>
  void put(const T& value) {
    m_bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
  }
  // Length first, then the characters. Without this overload the template would copy the raw bytes
  // of the string object, pointer included.
  void put(const std::string& text) {
    put(static_cast<std::uint32_t>(text.size()));
    m_bytes += text;
  }
  // From -1000 to 999.999 in steps of a thousandth: 1234567 gives 234.567.
  double coordinate() { return static_cast<double>(m_random() % 2000000) / 1000 - 1000; }

  void addRecord() {
    put(std::to_string(256 + m_random() % 40));
    put(++m_id);
    put(std::string());
    put(std::uint32_t(m_random() % 3));
    for (int i = 0; i < 6; ++i) put(coordinate());
    // References to the record itself or to one of the 99 ids before it, so that nearby records
    // share values.
    for (int i = 0; i < 4; ++i) put(m_id - m_random() % 100);
    put(std::string("Body_") + std::to_string(m_id));
    put(m_random() % 2 == 0);
  }
  void addXml() {
    m_bytes += "  <Member name=\"origin\" type=\"Point3d\" id=\"" + std::to_string(++m_id) + "\">\n    <Value x=\"" +
               std::to_string(coordinate()) + "\" y=\"" + std::to_string(coordinate()) + "\"/>\n  </Member>\n";
  }

  std::mt19937_64 m_random;
  std::uint64_t m_id;
  std::string m_bytes;
};
}
