// In binary streams, a collection is stored as the number of its elements (32 bits, unsigned), followed by the elements
// in the order of iteration. The numbers in a vector or counted array are stored as one block, which has the same
// bytes. XmlBulkStream.h describes the XML form.
#include "DataModel/MemberSet/CollectionMetaTypes.h"

#include "DataModel/MemberSet/IntrinsicMetaTypes.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/TemplatizedFunctions.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Stream/JSONGetStream.h"
#include "DataModel/Stream/JSONSetStream.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/Streams.h"

#include <algorithm>
#include <atomic>
#include <limits>

namespace Qv {
namespace {
using Base = CollectionMetaTypeBase;

// This process-wide switch matters only for elements that may take no byte; checkBytes() refuses a
// surplus of other elements whatever its value. It is atomic, so one thread may set it while
// another loads.
constinit std::atomic<bool> g_allowLoadingOfLargeCollections = false;
// The limit applies to the count of a single collection, and only once the running total exceeds
// the stream size. 0x100000 is 1,048,576: that many elements still pass, one more needs the switch
// above.
constexpr std::uint64_t maxElementsWithoutBytes = 0x100000;

// The index is the value of ECollection. That enum begins at 1, so entry 0 is a filler. A new kind
// needs its name at the matching position. The names also serve as identifiers of the types, so
// they must stay distinct.
constexpr const char* kindNames[] = {"",
                                     "Vector",
                                     "List",
                                     "Set",
                                     "Map",
                                     "Array",
                                     "VariableArray",
                                     "PrivatePointer",
                                     "MultiSet",
                                     "MultiMap",
                                     "HashSet",
                                     "HashMap",
                                     "HashMultiSet",
                                     "HashMultiMap",
                                     "UnorderedSet",
                                     "UnorderedMap",
                                     "UnorderedMultiSet",
                                     "UnorderedMultiMap"};

// The type of the elements if they are numbers, otherwise null.
IntrinsicMetaTypeBase* numberType(const TemplatizedFunctions* functions) {
  // A field without functions or without an element type counts as not numeric, so callers may
  // pass null and then take the general path.
  MemberMetaType* const element = functions ? functions->nestedTypeInfo()->valueMetaType : nullptr;
  if (!element || !element->isIntrinsic()) return nullptr;
  auto* const intrinsic = static_cast<IntrinsicMetaTypeBase*>(element);
  return intrinsic->isNumber() ? intrinsic : nullptr;
}

// The smallest number of bytes that a value can take in a binary stream. It is 0 for a value struct, which may have no
// persisted member.
std::uint64_t fewestBytes(MemberMetaType* meta, const TemplatizedFunctions* functions, const VisitorContext& context) {
  // Without a type nothing can be promised about the size. A result of 0 switches off the division
  // in checkBytes().
  if (!meta) return 0;
  switch (meta->type()) {
    case MemberMetaType::eIntrinsic:  // all other single values begin with their length
      return static_cast<IntrinsicMetaTypeBase*>(meta)->isNumber() ? meta->sizeInBytes(context) : 4;
    // A nested collection stores at least its own 32-bit count, even if it is empty.
    case MemberMetaType::eCollection: return 4;
    case MemberMetaType::ePair: {
      if (!functions) return 0;
      // The halves are stored one after the other, so their minimums add up. A 32-bit key with a
      // string takes at least 4 + 4 = 8 bytes. If one half is a value struct, only the other half
      // counts.
      const NestedTypeInfo& halves = *functions->nestedTypeInfo();
      return fewestBytes(halves.keyMetaType, halves.keyTemplatizedFunctions, context) +
             fewestBytes(halves.valueMetaType, halves.valueTemplatizedFunctions, context);
    }
    case MemberMetaType::eValueType: return 0;
    default: return 1;  // a null reference takes one byte
  }
}

// fewestBytes() returns 0 for some types. This function tells whether such a value may really take no byte.
bool mayStoreNothing(MemberMetaType* meta, const VisitorContext& context) {
  // The answer is true wherever the type gives no certainty: for a missing type, for a pair, and
  // during a migration. Only checkBytes() asks, and it uses the answer only if fewestBytes() gave
  // 0.
  return !meta || !meta->isValueType() || context.isMigrating() || static_cast<ValueMetaType*>(meta)->mayStoreNothing();
}

// Checks the count in a file before memory is allocated for it. The size of a struct is unknown, and it may contain
// further collections. But each element, at any depth, takes at least one byte. So there can't be more elements than
// bytes. Streams for an undo or a paste were written by this process and need no check.
void checkBytes(std::uint64_t count, const TemplatizedFunctions& functions, const IBinaryReadStream* stream,
                const VisitorContext& context) {
  const NestedTypeInfo& nested = *functions.nestedTypeInfo();
  const std::uint64_t bytes = fewestBytes(nested.valueMetaType, nested.valueTemplatizedFunctions, context);
  // Dividing the remaining bytes, instead of multiplying the count, can't overflow. With 10 bytes
  // left and 4 bytes per element, 10 / 4 = 2, so a count of 3 is refused.
  if (bytes != 0 && count > (stream->size() - stream->position()) / bytes)
    throwCorruptFile("Read more elements than there are bytes");
  // The length of a fixed array comes from the program, and checkCount() demands exactly that
  // length, so it doesn't enter the total.
  if (context.isUndoRedoOrAbort() || context.isCloning() || functions.fixedArraySize() != 0) return;
  // The context adds up the counts of the whole load, which catches nested collections that look
  // plausible one by one. In a stream of 1000 bytes, 600 structs pass, but a further 500 elements
  // inside them bring the total to 1100.
  const std::uint64_t elements = context.countElements(count);
  if (elements <= stream->size()) return;
  const bool mayBeEmpty = bytes == 0 && mayStoreNothing(nested.valueMetaType, context);
  if (!mayBeEmpty || (count > maxElementsWithoutBytes && !Base::allowLoadingOfLargeCollections()))
    throwCorruptFile("Read more elements than there are bytes");
  // The negated unsigned count wraps around, so adding it subtracts the count again. Elements that
  // may take no byte thus don't use up the total that later collections are measured against.
  context.countElements(-count);
}

// Checks that a damaged count can't give an array another length than its owner assumes.
void checkCount(std::uint64_t count, const TemplatizedFunctions& functions, const VisitorContext& context) {
  // A pointer holds either nothing or one element, so 0 and 1 are the only valid counts.
  if (functions.isPrivatePointer()) {
    if (count > 1) throwCorruptFile("Read more than one element for a pointer");
  } else if (functions.fixedArraySize() != 0) {
    if (count != functions.fixedArraySize()) throwCorruptFile("Read another number of elements than the array has");
  } else if (!functions.countId().empty() && count != functions.arraySize(context)) {
    // The count member must already have its loaded value here. If it is 5, a stored 5 is
    // accepted, 3 throws, and 0 sets the member to 0, because the populated array will be null.
    // During an undo, redo or abort the member is left alone.
    if (count != 0) throwCorruptFile("Read another number of elements than the count member has");
    // The stored array was null, so the count member becomes 0 too.
    if (!context.isUndoRedoOrAbort()) functions.clearCount(context);
  }
}

// Both checks run before the caller gets the count, so templatizedPopulate() never allocates for a
// count that was refused.
std::uint64_t readCount(const TemplatizedFunctions& functions, const IBinaryReadStream* stream,
                        const VisitorContext& context) {
  unsigned int count = 0;
  stream->read(count);
  checkBytes(count, functions, stream, context);
  checkCount(count, functions, context);
  return count;
}

// A larger number would lose its upper bits: 4,294,967,296 would be stored as 0, and a load would
// take the elements for whatever follows. The exception comes before anything is written.
void writeCount(std::uint64_t elements, IBinaryWriteStream* stream) {
  if (elements > std::numeric_limits<unsigned int>::max()) throw Exception(L"A collection is too large to be stored.");
  stream->write(static_cast<unsigned int>(elements));
}

// Gives the address of the first number. Null can mean a vector<bool>, but also an empty vector or
// a null array. So callers must deal with a count of 0 before they conclude from null that the
// field is a vector<bool>.
void* block(const TemplatizedFunctions& functions, const void* p) {
  const auto& callbacks = functions.callbacks();
  return callbacks.block ? callbacks.block(p, functions.variableArray()) : nullptr;
}

// The order is fixed: read the count, resize, then ask for the block. Populating replaces the
// memory, so an address taken earlier would dangle.
void loadBlock(void* p, IntrinsicMetaTypeBase& number, const TemplatizedFunctions& functions,
               const IBinaryReadStream* stream, const VisitorContext& context) {
  const std::uint64_t count = readCount(functions, stream, context);
  functions.templatizedPopulate(p, count, context);
  // An empty vector or a null array may have no block either, and must not reach the cast to
  // vector<bool> below.
  if (count == 0) return;
  if (void* const memberBlock = block(functions, p))
    return IntrinsicMetaTypeBase::readNumbers(number.intrinsic(), memberBlock, count, stream);
  auto& bits = *static_cast<std::vector<bool>*>(p);  // the only vector whose elements can't be read as one block
  for (std::uint64_t i = 0; i < count; ++i) {
    bool bit = false;
    stream->read(bit);
    bits[i] = bit;
  }
}

// The mirror image of loadBlock(). A null array has 0 elements whatever its count member says, and
// checkCount() accepts that 0 when it is loaded.
void saveBlock(const void* p, IntrinsicMetaTypeBase& number, const TemplatizedFunctions& functions,
               IBinaryWriteStream* stream, const VisitorContext& context) {
  const std::uint64_t elements = functions.templatizedElements(p, context);
  writeCount(elements, stream);
  // As in loadBlock(), a missing block identifies a vector<bool> only if there are elements.
  if (elements == 0) return;
  if (const void* const memberBlock = block(functions, p))
    return IntrinsicMetaTypeBase::writeNumbers(number.intrinsic(), memberBlock, elements, stream);
  for (const bool bit : *static_cast<const std::vector<bool>*>(p)) stream->write(bit);
}

// The XML form converts each number from text, so the elements are set one by one even where they
// lie in one block. A count of 0 needs no special case, because the loop doesn't run.
void loadBlock(void* p, IntrinsicMetaTypeBase& number, const TemplatizedFunctions& functions,
               const XmlBulkStream* stream, const VisitorContext& context) {
  const XMLNode node = stream->memberNode(context);
  const std::uint64_t count = stream->readCount(node);
  checkCount(count, functions, context);
  functions.templatizedPopulate(p, count, context);
  auto* const memberBlock = static_cast<char*>(block(functions, p));
  const std::uint64_t size = number.sizeInBytes(context);
  for (std::uint64_t i = 0; i < count; ++i) {
    bool bit = false;
    // Elements lie size bytes apart: with 8-byte numbers, element 3 begins at byte 24. An element
    // of a vector<bool> has no address, so its text is parsed into a local bool and copied
    // afterwards.
    void* const element = memberBlock ? memberBlock + i * size : static_cast<void*>(&bit);
    IntrinsicMetaTypeBase::fromText(number.intrinsic(), element, stream->readElement(node, i));
    if (!memberBlock) (*static_cast<std::vector<bool>*>(p))[i] = bit;
  }
}

// Writes the count first and then each number as text under the node that writeCollection()
// returns, at the same index from which loadBlock() reads it.
void saveBlock(const void* p, IntrinsicMetaTypeBase& number, const TemplatizedFunctions& functions,
               XmlBulkStream* stream, const VisitorContext& context) {
  const std::uint64_t elements = functions.templatizedElements(p, context);
  const XMLNode node = stream->writeCollection(context, elements);
  const auto* const memberBlock = static_cast<const char*>(block(functions, p));
  const std::uint64_t size = number.sizeInBytes(context);
  for (std::uint64_t i = 0; i < elements; ++i) {
    // The cast is valid only for a vector<bool>. The test of memberBlock comes first, so that p is
    // never treated as one when it is something else.
    const bool bit = !memberBlock && (*static_cast<const std::vector<bool>*>(p))[i];
    const void* const element = memberBlock ? memberBlock + i * size : static_cast<const void*>(&bit);
    XmlBulkStream::writeElement(node, i, IntrinsicMetaTypeBase::toText(number.intrinsic(), element));
  }
}
}

// ---- The common functions of all collections ----

void Base::allowLoadingOfLargeCollections(bool allow) { g_allowLoadingOfLargeCollections = allow; }
bool Base::allowLoadingOfLargeCollections() { return g_allowLoadingOfLargeCollections; }

// This relies on the order of the enum: every kind from eMultiSet on is a set or map. A new kind
// of sequence must therefore not be appended at the end.
bool Base::isSetOrMap() const { return m_collection == eSet || m_collection == eMap || m_collection >= eMultiSet; }

// This must agree with the conditions in doLoad(), doSave() and doVisitChildren(). Lists and fixed
// arrays are not blocks, even if they hold numbers.
bool Base::isBlock(const MemberMetaType* meta, const TemplatizedFunctions* functions) {
  if (!meta || !meta->isCollection() || !numberType(functions)) return false;
  const ECollection kind = static_cast<const Base*>(meta)->collection();
  return kind == eVector || kind == eVariableArray;
}

// Descends through nested collections and pairs. A missing type counts as plain, so a collection
// without a key type is judged by its elements alone. A map from numbers to vectors of strings is
// plain; with a value struct anywhere inside it is not. Without functions the contents are
// unknown, and the answer is false.
bool Base::isPlain(const MemberMetaType* meta, const TemplatizedFunctions* functions) {
  if (!meta || meta->isIntrinsic()) return true;
  if ((!meta->isCollection() && !meta->isPair()) || !functions) return false;
  const NestedTypeInfo& nested = *functions->nestedTypeInfo();
  return isPlain(nested.valueMetaType, nested.valueTemplatizedFunctions) &&
         isPlain(nested.keyMetaType, nested.keyTemplatizedFunctions);
}

std::uint64_t Base::doStandardSizeInBytes(const VisitorContext& context) {
  return currentTemplatizedFunctions(context)->templatizedSize(context);
}

void* Base::doStandardConstruct(void* p, const VisitorContext& context) {
  return currentTemplatizedFunctions(context)->templatizedConstruct(p, context);
}

// Reads only the count and makes room for that many default elements. The visit of the children
// then fills them. For a set or map the room is a staging vector, which doPostLoad() moves into
// the container.
void Base::doStandardLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) {
  const TemplatizedFunctions& functions = *currentTemplatizedFunctions(context);
  std::uint64_t count = 0;
  if (const IBinaryReadStream* const binaryStream = binary(stream)) {
    count = readCount(functions, binaryStream, context);
  } else if (const XmlBulkStream* const xmlStream = xml(stream)) {
    count = xmlStream->readCount(xmlStream->memberNode(context));
    checkCount(count, functions, context);
  } else {
    // Other kinds of stream carry no count here, so the container keeps its contents.
    return;
  }
  functions.templatizedPopulate(p, count, context);
}

// Writes only the count; the elements follow when the children are visited. A null array or
// pointer gives 0.
void Base::doStandardSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) {
  const std::uint64_t elements = currentTemplatizedFunctions(context)->templatizedElements(p, context);
  if (IBinaryWriteStream* const binaryStream = binary(stream))
    writeCount(elements, binaryStream);
  else if (XmlBulkStream* const xmlStream = xml(stream))
    xmlStream->writeCollection(context, elements);
}

// While a set or map is being read, this visits the staged elements and not the container.
void Base::doStandardVisitChildren(void* p, Visitor* visitor, const VisitorContext& context) {
  currentTemplatizedFunctions(context)->templatizedInstances(p, context, visitor);
}

// False for an empty container and for a null array or pointer.
bool Base::doInclude(void* p, JSONGetStream*, const VisitorContext& context) {
  return currentTemplatizedFunctions(context)->templatizedElements(p, context) != 0;
}

// In JSON a collection is an array.

void Base::doStartGetJSON(void*, JSONGetStream* stream, const VisitorContext&) { stream->addOpeningText("["); }
void Base::doEndGetJSON(void*, JSONGetStream* stream, const VisitorContext&) { stream->addClosingText("]"); }

// JSONSetMembersVisitor keeps a change scope open until all elements have been set.
void Base::doStartSetJSON(void*, JSONSetStream* stream, const VisitorContext&) { stream->pushDown(); }

// When the stream only compares, the container isn't resized, and a different length is noted as a
// difference. Otherwise it is repopulated, which discards the old elements before the new ones are
// set.
void Base::doSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) {
  const TemplatizedFunctions& functions = *currentTemplatizedFunctions(context);
  const JSONRef& array = stream->currentJSONNode();
  // A fixed array can't change its length, and a JSON value that is not an array is ignored. In
  // both cases the container stays as it is.
  if (!array.isArray() || functions.fixedArraySize() != 0) return;
  // A pointer takes at most one element, so a JSON array of three is cut to one.
  const unsigned int size = functions.isPrivatePointer() ? std::min(array.size(), 1u) : array.size();
  if (!stream->isComparing())
    functions.templatizedPopulate(p, size, context);
  else if (size != functions.templatizedElements(p, context))
    stream->noteDifference();
}

// Staged elements of a set or map enter the container only here, after all of them have been set.
// popBack() undoes the pushDown() of doStartSetJSON().
void Base::doEndSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) {
  currentTemplatizedFunctions(context)->templatizedPostLoad(p, context);
  stream->popBack();
}

// ---- The single kinds of collection ----

template <Base::ECollection kind>
CollectionMetaType<kind>* CollectionMetaType<kind>::Get() {
  // One object serves all fields of this kind, so it must not store anything about a single field.
  // The element types come from the context with each call. The object is created at the first
  // call, and callers don't own it.
  static CollectionMetaType instance;
  return &instance;
}

template <Base::ECollection kind>
CollectionMetaType<kind>::CollectionMetaType()
    : CollectionMetaTypeBase(UniqueString::find(kindNames[kind], true), kindNames[kind], 0, kind) {}

// Numbers in a vector or counted array are read here completely; for everything else only the
// count is read. This choice must match doSave() and doVisitChildren(), or elements would be read
// twice or not at all.
template <Base::ECollection kind>
void CollectionMetaType<kind>::doLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) {
  if constexpr (kind == eVector || kind == eVariableArray) {
    const TemplatizedFunctions* const functions = currentTemplatizedFunctions(context);
    IntrinsicMetaTypeBase* const number = numberType(functions);
    if (const IBinaryReadStream* const binaryStream = number ? binary(stream) : nullptr)
      return loadBlock(p, *number, *functions, binaryStream, context);
    if (const XmlBulkStream* const xmlStream = number ? xml(stream) : nullptr)
      return loadBlock(p, *number, *functions, xmlStream, context);
  }
  doStandardLoad(p, stream, context);
}

// Takes the same branches as doLoad(), so that a field is read back in the form in which it was
// written.
template <Base::ECollection kind>
void CollectionMetaType<kind>::doSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) {
  if constexpr (kind == eVector || kind == eVariableArray) {
    const TemplatizedFunctions* const functions = currentTemplatizedFunctions(context);
    IntrinsicMetaTypeBase* const number = numberType(functions);
    if (IBinaryWriteStream* const binaryStream = number ? binary(stream) : nullptr)
      return saveBlock(p, *number, *functions, binaryStream, context);
    if (XmlBulkStream* const xmlStream = number ? xml(stream) : nullptr)
      return saveBlock(p, *number, *functions, xmlStream, context);
  }
  doStandardSave(p, stream, context);
}

template <Base::ECollection kind>
void CollectionMetaType<kind>::doVisitChildren(void* p, Visitor* visitor, const VisitorContext& context) {
  // The matching end call is in doPostLoad(), which must therefore follow the visit.
  if (isSetOrMap()) context.beginVisitSetOrMapMetaType();
  if constexpr (kind == eVector || kind == eVariableArray) {
    // doLoad() and doSave() have already handled these numbers as a block. Only a visitor that
    // asks for them gets them one by one.
    if (!visitor->wantsIntrinsicCollectionElementVisits() && numberType(currentTemplatizedFunctions(context))) return;
  }
  doStandardVisitChildren(p, visitor, context);
}

template <Base::ECollection kind>
std::wstring CollectionMetaType<kind>::doToString(const void* p, const VisitorContext& context) {
  const TemplatizedFunctions* const functions = currentTemplatizedFunctions(context);
  if (!functions) return L" ";
  return formatText(L"type: %1% size: %2%", kindNames[kind], functions->templatizedElements(p, context));
}

// For a set or map, the staged elements are inserted first, and then the visit begun in
// doVisitChildren() is ended. Where keys must be unique, duplicates are dropped, so the container
// may end up smaller than the stored count.
template <Base::ECollection kind>
void CollectionMetaType<kind>::doPostLoad(void* p, const VisitorContext& context) {
  if (!isSetOrMap()) return doStandardPostLoad(p, context);
  currentTemplatizedFunctions(context)->templatizedPostLoad(p, context);
  context.endVisitSetOrMapMetaType();
}

// Sets and maps are rebuilt, because a key may have changed since its insertion and would then be
// in the wrong place. This works on the container itself, so doPostLoad() must have filled it
// before.
template <Base::ECollection kind>
void CollectionMetaType<kind>::doPostProcess(void* p, const VisitorContext& context) {
  if (!isSetOrMap()) return doStandardPostProcess(p, context);
  currentTemplatizedFunctions(context)->templatizedPostProcess(p, context);
}

// The member functions are defined in this source file, so other files can link only to the kinds
// instantiated here. A new kind needs a line in this list besides its enum value and its name.
#define X(kind) template class CollectionMetaType<Base::kind>;
X(eVector)
X(eList)
X(eSet)
X(eMap)
X(eArray)
X(eVariableArray)
X(ePrivatePointer)
X(eMultiSet)
X(eMultiMap)
X(eHashSet)
X(eHashMap)
X(eHashMultiSet)
X(eHashMultiMap)
X(eUnorderedSet)
X(eUnorderedMap)
X(eUnorderedMultiSet)
X(eUnorderedMultiMap)
#undef X
}
