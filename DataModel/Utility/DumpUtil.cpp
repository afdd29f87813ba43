/*
 * Writes a matrix as text, one row to a line, in a number format that doesn't depend on the
 * program's locale.
 */
#include "DataModel/Utility/DumpUtil.h"

#include <iomanip>
#include <locale>
#include <sstream>

namespace Qv::DumpUtil {
std::string formatMatrix(const TqGeMatrix3d& matrix) {
  std::ostringstream text;
  // A new stream takes the global locale, which could write 1234.5 as 1.234,5.
  text.imbue(std::locale::classic());
  text << std::fixed << std::setprecision(17);
  for (const auto& row : matrix.entry)
    text << "\t(" << row[0] << ' ' << row[1] << ' ' << row[2] << ' ' << row[3] << ")\n";
  return text.str();
}
}
