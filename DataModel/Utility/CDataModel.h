#pragma once
// Exports from the time when the library was made from a project template. Callers may still link to them.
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
