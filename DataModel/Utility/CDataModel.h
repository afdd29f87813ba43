#pragma once
// Exports from the days when the library was a template of a project. Callers may still link to them.
namespace Qv {
extern int nDataModel;
int fnDataModel();

class CDataModel {
public:
  CDataModel();
  int X()
  const;

private:
  const int m_n;
};
}
