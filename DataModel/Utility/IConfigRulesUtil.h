#pragma once
// The rules of configured designs, which the application implements. The functions here answer as if there were no
// rules.
#include <string>

namespace Qv {
class Asset;
class Document;
class Status;

// The library calls the application's object from its construction to its destruction, as with IConfigMemberUtil.
class IConfigRulesUtil {
public:
  static IConfigRulesUtil* get();  // never null
  IConfigRulesUtil();
  IConfigRulesUtil(const IConfigRulesUtil&) = default;
  IConfigRulesUtil& operator=(const IConfigRulesUtil&) = default;
  virtual ~IConfigRulesUtil();

  // The message and the code of the error for violated rules.
  const std::wstring& configurationRulesViolation() const;
  const std::string& configurationRulesViolationCode() const;

  virtual void addViolatedRulesAspect(const std::wstring&) {}
  virtual void clearViolatedRulesAspects() {}
  // Called after each change request. When it returns true, the handler is called. Whatever that puts into its status
  // goes into the request's status. The handler's answer says whether the user has been told.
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
