#pragma once
// The smallest client of the transactions: named texts whose changes are recorded as bulletins.
#include "DataModel/Transactions/Bulletin.h"
#include "DataModel/Transactions/ITransactor.h"

namespace Qv {
class TransactedStringBulletin;

class BulletinTransactor : public ITransactor {
public:
  explicit BulletinTransactor(TransactionMgr* mgr) : ITransactor(mgr, nullptr) {}
  ~BulletinTransactor() override;  // from now on the remaining strings record nothing
  const std::string& identifier() const override;
  void preStart() override {}
  void postStart() override {}
  void preCommit() override {}
  void postCommit() override {}
  void preAbort() override {}
  void abort() override {}
  void postAbort() override {}
  void preAbortUnidentifiedChanges() override {}
  void postAbortUnidentifiedChanges() override {}
  void preUndo() override {}
  void undo() override {}
  void postUndo() override {}
  void preRedo() override {}
  void redo() override {}
  void postRedo() override {}
};

// The string is registered under its id in the whole process, and owned by whoever makes it. A silent string does not
// record its creation and deletion.
class TransactedString {
public:
  TransactedString(ITransactor* transactor, const std::wstring& value, const std::string& id, bool silent);
  ~TransactedString();
  TransactedString(const TransactedString&) = delete;
  TransactedString& operator=(const TransactedString&) = delete;

  static TransactedString* get(const std::string& id);
  static void deleteAll();  // this isn't recorded
  static std::wstring listAll();

  const std::wstring& value() const { return m_value; }
  TransactedStringBulletin* bulletin() const { return m_pBulletin; }  // null when the next change will make one
  void randomlyChangeString();                                        // sets a value that the string has never had
  std::wstring toString() const;

private:
  friend class BulletinTransactor;
  friend class TransactedStringBulletin;
  void deleteSilently();

  ITransactor* m_pTransactor;
  std::wstring m_value;
  TransactedStringBulletin* m_pBulletin = nullptr;
  bool m_bSilent;
  std::string m_id;
};

class TransactedStringBulletin : public Bulletin {
public:
  TransactedStringBulletin(ITransactor* transactor, TransactedString* string, EAction action);

private:
  friend class TransactedString;
  ~TransactedStringBulletin() override;
  void onPreStart(Transaction*) override { detach(); }
  void onPostStart(Transaction*) override {}
  void onPreCommit(Transaction*) override { detach(); }
  void onPostCommit(Transaction*) override {}
  void onPreAbort(Transaction*) override;
  void onPostAbort(Transaction*) override {}
  void onPreUndo(Transaction*) override;
  void onPostUndo(Transaction*) override {}
  void onPreRedo(Transaction*) override;
  void onPostRedo(Transaction*) override {}
  void onPreNotifyChange(bool) override {}
  void onPostNotifyChange(bool) override {}
  bool onIsSameTypeChange(Bulletin*) const override { return false; }
  std::wstring onToString() const override;
  bool onHandleAssetDelete(Asset*) override { return true; }

  TransactedString* string() const;  // null once the string is deleted
  void detach();
  TransactedString* recreate();
  void saveAndDelete();
  void swapValues();
  void repoint(std::span<const Change> changes, TransactedString* string) const;

  TransactedString* m_pString;
  std::wstring m_value;
  std::string m_id;
};
}
