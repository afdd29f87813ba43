#pragma once
// Lets the application decide whether an edit-in-place session edits a referenced design associatively.

namespace Qv {
class Asset;

// The application derives from this class and stores its one instance in s_this. Without an instance, nothing is edited
// associatively, and hasAssociativeModeRequirement returns eNoRequirement.
class EIPAssociativeOption {
public:
  enum EIPAssociativeRequirement { eNoRequirement = 0, eAssociative = 1, eNonAssociative = 2 };

  static EIPAssociativeOption* get();  // null when the application has registered none
  static void associativeEIP(bool on);
  static bool associativeEIP();
  static EIPAssociativeRequirement hasAssociativeModeRequirement(const Asset* first, const Asset* second);

protected:
  ~EIPAssociativeOption() = default;
  virtual void onAssociativeEIP(bool on) = 0;
  virtual bool onAssociativeEIP() = 0;
  virtual EIPAssociativeRequirement onHasAssociativeModeRequirement(const Asset* first, const Asset* second) = 0;

  static EIPAssociativeOption* s_this;
};
}
