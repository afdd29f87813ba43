#pragma once
// The rules of configured designs, which the application implements. The answers here are those for no rules.
#include <string>

namespace Qv {
class Asset;
class Document;
class Status;

// The application's object is asked from its construction to its destruction, as with IConfigMemberUtil.
class IConfigRulesUtil {
public:
  static IConfigRulesUtil* get();  // never null
  IConfigRulesUtil();
  IConfigRulesUtil(const IConfigRulesUtil&) = default;
  IConfigRulesUtil& operator=(const IConfigRulesUtil&) = default;
  virtual ~IConfigRulesUtil();

  // The message and the code of the error that tells of violated rules.
  const std::wstring& configurationRulesViolation() const;
  const std::string& configurationRulesViolationCode() const;

  virtual void addViolatedRulesAspect(const std::wstring&) {}
  virtual void clearViolatedRulesAspects() {}
  // Asked after each change request. When it is true the handler is called: what it puts into the status goes to the
  // request's, and its answer says whether the user has been told.
  virtual bool hasViolatedRulesAspects() const { return false; }
  virtual bool handleViolatedRulesAspects(Status&) { return false; }
  virtual bool isRulesViolationErrorSuppressed() const { return false; }
  virtual void suppressRulesViolationError(bool) {}

  virtual bool hasConfigRulesData(const Document*) { return false; }
  virtual bool getNeedRerunRules() const { return false; }
  virtual void setNeedRerunRules(bool) {}
  virtual bool rerunRules(const Asset*, Status&) { return false; }
};
}
