#pragma once
// The member types of single values: numbers, texts, uuids and untyped pointers.
#include "DataModel/MemberSet/MemberMetaType.h"

#include <boost/uuid/uuid.hpp>

namespace Qv {
class IBinaryReadStream;
class IBinaryWriteStream;
class JSONRef;

// All types of single values, each with its kind and its name in texts.
#define QV_INTRINSICS(X)                   \
  X(bool, eBool, "bool")                   \
  X(char, eInt8, "int8")                   \
  X(short, eInt16, "int16")                \
  X(int, eInt32, "int32")                  \
  X(long long, eInt64, "int64")            \
  X(unsigned char, eUint8, "uint8")        \
  X(unsigned short, eUint16, "uint16")     \
  X(unsigned int, eUint32, "uint32")       \
  X(unsigned long long, eUint64, "uint64") \
  X(float, eFloat, "float")                \
  X(double, eDouble, "double")             \
  X(std::string, eHString, "HString")      \
  X(std::wstring, eIString, "IString")     \
  X(boost::uuids::uuid, eUuid, "Uuid")     \
  X(void*, eVoidPtr, "")

class IntrinsicMetaTypeBase : public MemberMetaType {
public:
  enum EIntrinsic : std::uint32_t {
    eBool = 1,
    eInt8,
    eInt16,
    eInt32,
    eInt64,
    eUint8,
    eUint16,
    eUint32,
    eUint64,
    eFloat,
    eDouble,  // collections of the kinds up to here are stored as one block
    eHString,
    eIString,
    eUuid,
    eVoidPtr
  };
  EIntrinsic intrinsic() const { return m_intrinsic; }
  bool isNumber() const { return m_intrinsic <= eDouble; }

  // Compares exactly: NaN equals nothing.
  virtual bool equals(const void* a, const void* b, const VisitorContext& context) = 0;
  virtual bool less(const void* a, const void* b, const VisitorContext& context) = 0;
  virtual void copy(const void* source, void* target, const VisitorContext& context) = 0;
  virtual void restore(void* target, const void* source, const VisitorContext& context) = 0;

  // These functions read and write binary streams directly. readNumbers() and writeNumbers() are for numbers in a
  // contiguous array.
  static void read(EIntrinsic kind, void* p, const IBinaryReadStream* stream);
  static void write(EIntrinsic kind, const void* p, IBinaryWriteStream* stream);
  static void readNumbers(EIntrinsic kind, void* p, std::uint64_t count, const IBinaryReadStream* stream);
  static void writeNumbers(EIntrinsic kind, const void* p, std::uint64_t count, IBinaryWriteStream* stream);
  bool acceptsJSON(const JSONRef& json) const;  // whether the JSON can be read as a value of this type
  // Convert a value to and from its form in XML streams. fromText() throws when the text isn't a value of this kind.
  static std::string toText(EIntrinsic kind, const void* p);
  static void fromText(EIntrinsic kind, void* p, const std::string& text);

protected:
  IntrinsicMetaTypeBase(const UniqueString* identifier, const std::string& name, std::uint32_t version,
                        EIntrinsic intrinsic)
      : MemberMetaType(identifier, name, version, eIntrinsic), m_intrinsic(intrinsic) {}
  void doVisitChildren(void*, Visitor*, const VisitorContext&) override {}
  bool doIncludeJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) override;

private:
  // Calls function(T&) for the value at p.
  template <class Function>
  static auto withValue(EIntrinsic kind, void* p, Function&& function) {
    switch (kind) {
#define X(T, enumerator, text) \
  case enumerator: return function(*static_cast<T*>(p));
      QV_INTRINSICS(X)
#undef X
    }
    __builtin_unreachable();
  }

  EIntrinsic m_intrinsic;
};

// Exists for all types in QV_INTRINSICS.
template <class T>
class IntrinsicMetaType : public IntrinsicMetaTypeBase {
public:
  static IntrinsicMetaType* get();

  bool equals(const void* a, const void* b, const VisitorContext& context) override;
  bool less(const void* a, const void* b, const VisitorContext& context) override;
  void copy(const void* source, void* target, const VisitorContext& context) override;
  void restore(void* target, const void* source, const VisitorContext& context) override;

protected:
  std::uint64_t doSizeInBytes(const VisitorContext&) override { return sizeof(T); }
  void* doConstruct() override;
  void* doConstruct(void* p, const VisitorContext& context) override;  // leaves numbers uninitialized
  void doLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) override;
  void doSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) override;
  std::wstring doToString(const void* p, const VisitorContext& context) override;
  void doDestruct(void* p) override;

private:
  IntrinsicMetaType();
};
using IntrinsicVoidPtrMetaType = IntrinsicMetaType<void*>;
}
