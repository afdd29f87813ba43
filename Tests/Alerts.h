#pragma once
// Outside the scope of an Alerts object an alert fails the running test (main.cpp).
#include "Platform/Base/BugAlert.h"

#include <mutex>
#include <string>
#include <utility>
#include <vector>

class Alerts {
public:
  Alerts() {
    m_former = Qv::setBugAlertReceiver([this](const Qv::BugAlert& alert) {
      std::lock_guard lock(m_mutex);
      m_texts.push_back(alert.text);
    });
  }
  ~Alerts() { Qv::setBugAlertReceiver(m_former); }
  Alerts(const Alerts&) = delete;
  Alerts& operator=(const Alerts&) = delete;

  std::vector<std::wstring> take() {  // the alerts since the last call
    std::lock_guard lock(m_mutex);
    return std::exchange(m_texts, {});
  }

private:
  std::mutex m_mutex;
  std::vector<std::wstring> m_texts;
  Qv::BugAlertReceiver m_former;
};
