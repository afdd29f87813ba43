/*
 * Lets library code ask about configuration tables without depending on the application that
 * implements them. Callers fetch the current object with get() and call its virtual functions; the
 * constructor and destructor keep track of which object that is. A function that isn't overridden
 * answers with false, zero, null or an empty value, and leaves its output arguments as they were.
 */
#pragma once
// The tables of configured designs, which the application implements for its add-ins. The functions here answer as if
// there were no tables.
#include "Platform/Graph/Cloud.h"

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace Qv {
class Asset;
class Document;
class Entity;
class MetaType;
class Object;
class Selection;
class UniqueString;

// The library calls the application's object from its construction to its destruction, as with IConfigMemberUtil.
class IConfigTableUtil {
public:
  static IConfigTableUtil* get();  // never null
  IConfigTableUtil();
  // A copy doesn't register itself, so get() never switches to it.
  IConfigTableUtil(const IConfigTableUtil&) = default;
  IConfigTableUtil& operator=(const IConfigTableUtil&) = default;
  virtual ~IConfigTableUtil();

  using Text = const std::wstring&;
  using Id = const std::string&;
  using Rows = std::vector<std::pair<std::wstring, std::wstring>>;

  // ---- Names ----
  virtual Text topTableDefaultName() { return noText(); }
  // Text and Id are reference types. An override that returns one must refer to a string that
  // outlives the call, not to a local variable.
  virtual Text configurablePropertyName(EConfigurableProperty) { return noText(); }
  virtual Id interReferenceNameAnimation() { return noId(); }
  virtual Id interReferenceNameCAM() { return noId(); }
  virtual Id interReferenceNameSIMGEN() { return noId(); }
  virtual std::wstring animationAssetName(Text) { return {}; }
  virtual std::wstring animationAssetRowID(const Asset*) { return {}; }

  // ---- Tables ----
  virtual bool isConfigured(const Asset*) { return false; }
  // A literal nullptr fits both overloads and doesn't compile without a cast. A derived class that
  // overrides just one of them hides the other from calls made through the derived type.
  virtual bool isConfigured(const Document*) { return false; }
  virtual bool isConfigTopTable(const Object*) { return false; }
  virtual Entity* getConfigTopTable(const Asset*) { return nullptr; }
  virtual Entity* getConfigTopTable(const Document*) { return nullptr; }
  virtual UniqueString* configTableClassInterfaceId() { return nullptr; }
  virtual MetaType* configTableClassMetaType() { return nullptr; }
  virtual void getTableDataFromConfigTable(Entity*, Rows&) {}
  // The default returns false and doesn't clear the rows, so a caller that reuses a vector still
  // finds its old content there.
  virtual bool getTableDataFromDoc(const Document*, Rows&, std::wstring*, std::wstring*) { return false; }
  virtual bool getTableDataFromPIM(Text, std::wstring&, Rows&) { return false; }

  // ---- Rows ----
  virtual std::uint64_t getRowCountFromConfigTable(Entity*, std::vector<std::wstring>*) { return 0; }
  virtual Text getActiveRowId(const Asset*) { return noText(); }
  virtual Text getActiveRowName(const Asset*) { return noText(); }
  virtual Text getFirstRowId(const Asset*) { return noText(); }
  virtual Text getRowIdByName(const Asset*, Text) { return noText(); }
  virtual Text getActiveRowIdFromConfigTable(Entity*) { return noText(); }
  virtual Text getDefaultRowIdFromConfigTable(Entity*) { return noText(); }
  virtual Text getRowNameByIdFromConfigTable(Entity*, Text) { return noText(); }
  // Returned by value, unlike the active row's id above, so an override may build the string on
  // the spot.
  virtual std::wstring getSavedActiveRowId(const Asset*) { return {}; }
  virtual void setSavedActiveRowId(const Asset*) {}
  virtual bool isValidConfigTableRowSelection(Selection*) { return false; }

  // ---- Revisions of rows ----
  virtual Id getRowRevisionId(const Asset*, Text) { return noId(); }
  virtual bool setRowRevisionIdTracked(const Asset*, Text) { return false; }
  virtual void revisionTableRow(Entity*, Text, Id) {}
  virtual void revisionAllTableRows(const Document*, Text) {}

  // ---- Factories ----
  virtual std::shared_ptr<CloudService::CloudFile> getFactoryCloudFile(Text) { return {}; }
  virtual void saveAsConfigurationDesign(Document*, bool&) {}
  virtual void updateCDLiveInterRefCount(const Document*, Id, Id, bool, bool) {}

private:
  // Private, so an override can't return these and needs a lasting string of its own.
  static Text noText();
  static Id noId();
};
}
