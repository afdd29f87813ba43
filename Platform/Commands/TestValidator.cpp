#include "Platform/Commands/TestValidator.h"

#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Commands/TextCommand.h"

#include <boost/filesystem/operations.hpp>

namespace Qv::Test {
TestValidator::TestValidator(const std::wstring& name, const std::wstring& parameter, const std::wstring& extension)
    : m_name(name), m_parameter(parameter), m_extension(extension) {}

TestValidator::~TestValidator() = default;
void TestValidator::onSortNodes() {}
bool TestValidator::compareAttriValue(const std::wstring& baseline, const std::wstring& result) const {
  return baseline == result;
}
bool TestValidator::isIgnoredAttribute(const std::wstring&) const { return false; }
bool TestValidator::baselineFileMustExist() const { return true; }

bool TestValidator::validate(Status& status) {
  const std::wstring fileName = m_name + L'_' + m_parameter + m_extension;
  const TestScratchFile result(fileName, /*startClean*/ true, false);
  writeResult(m_parameter, result, status);
  if (!status.isOk()) return false;

  const auto baseline = boost::filesystem::current_path() / "baselines" / boost::filesystem::path(fileName).filename();
  if (boost::filesystem::exists(baseline))
    compareWithBaseline(m_parameter, result, baseline.wstring(), status);
  else if (baselineFileMustExist())
    status.addError(formatText(L"There is no baseline %1%. If the result is right, copy it from %2%",
                               baseline.wstring(), result.toString()));
  return status.isOk();
}

namespace Validation {
namespace {
// The command "Test.Validate NAME [parameters]". It is registered with the first validator.
class TextCmdTestValidate : public TextCommand {
public:
  TextCmdTestValidate() : TextCommand(L"Test", L"Validate", L"") {}
  std::vector<ValidationDef*> m_definitions;

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    for (const ValidationDef* definition : m_definitions) {
      if (ToIString(definition->name()) != parameters[0]) continue;
      TextCommandParameters own;
      for (unsigned i = 1; i < parameters.parameters(); ++i) own.addParameter(parameters[i]);
      for (const std::wstring& flag : parameters.flags()) own.addFlag(flag);
      Status status;
      const bool good = definition->run(own, status);
      return {good ? 0 : 1, good ? L"Valid" : status.toString(), nullptr, status};
    }
    return {1, L"Unknown validation: " + parameters[0]};
  }
  std::wstring onHelpText() const override {
    std::wstring text = L"<name> [parameters] Compares the present state with a baseline file:";
    for (const ValidationDef* definition : m_definitions) text += L"\n" + definition->help();
    return text;
  }
};

TextCmdTestValidate& command() {
  static auto& validate = *new TextCmdTestValidate;
  return validate;
}
}

ValidationDef::ValidationDef(const std::string& name, const std::string& category, const std::string& description,
                             Run run, std::vector<FlagDef> flags, std::vector<ParamDef> parameters, Check check)
    : m_name(name),
      m_category(category),
      m_description(description),
      m_run(std::move(run)),
      m_flags(std::move(flags)),
      m_parameters(std::move(parameters)),
      m_check(std::move(check)) {
  command().m_definitions.push_back(this);
}

ValidationDef::~ValidationDef() { std::erase(command().m_definitions, this); }

ValidationDef::Check ValidationDef::defaultValidationFunc() {
  return [](const TextCommandParameters&, Status&) { return true; };
}

std::wstring ValidationDef::help() const {
  std::wstring text = formatText(L"%1% (%2%): %3%", m_name, m_category, m_description);
  for (const ParamDef& parameter : m_parameters)
    text += formatText(L"\n  [%1%=%2%] %3%", parameter.displayName, parameter.defaultValue, parameter.hint);
  for (const FlagDef& flag : m_flags) text += formatText(L"\n  [/%1%] %2%", flag.name, flag.hint);
  return text;
}

bool ValidationDef::run(const TextCommandParameters& parameters, Status& status) const {
  TextCommandParameters complete = parameters;
  for (std::size_t i = complete.parameters(); i < m_parameters.size(); ++i)
    complete.addParameter(ToIString(m_parameters[i].defaultValue));
  if (!m_check(complete, status)) return false;
  m_run(complete, status);
  return status.isOk();
}
}
}
