#pragma once
// The data that a transactor keeps with a transaction, for one asset or for the document.
#include "Platform/Objects/Locks.h"

#include <string>

namespace Qv {
class Asset;
class Transaction;

class TransactionPacket : public VelkornObjectsCounter<TransactionPacket> {
public:
  virtual ~TransactionPacket();
  // Packets are found by the address of this string.
  virtual const std::string& identifier() const = 0;
  virtual bool isChanged() const { return true; }
  virtual bool isSick() const { return false; }

private:
  virtual std::wstring onToString() const = 0;

public:
  std::wstring toString() const { return onToString(); }
  void destroy();
  Asset* asset() const { return m_pAsset; }
  Transaction* transaction() const { return m_pTransaction; }  // null until Transaction::add
  static int getObjectCount() { return s_nObjectCount; }

protected:
  explicit TransactionPacket(Asset* asset);

private:
  friend VelkornObjectsCounter<TransactionPacket>;
  friend class TransactionImpl;
  static std::atomic<std::int32_t> s_nObjectCount;
  void transaction(Transaction* transaction) { m_pTransaction = transaction; }

  Transaction* m_pTransaction = nullptr;
  Asset* m_pAsset;
};
}
