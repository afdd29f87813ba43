/*
 * Handles pairs without knowing their key and value types. The one shared instance stores nothing
 * about a pair, but asks the context for the templatized functions of the pair at hand. These give
 * its size, construct it and find its halves, which are then visited as nested members.
 */
#include "DataModel/MemberSet/PairMetaType.h"

#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/MemberSet/TemplatizedFunctions.h"
#include "DataModel/Stream/JSONGetStream.h"
#include "DataModel/Stream/JSONSetStream.h"
#include "DataModel/Stream/XmlBulkStream.h"

namespace Qv {
PairMetaType::PairMetaType() : MemberMetaType(UniqueString::find("PairMetaType", true), "PairMetaType", 0, ePair) {}

PairMetaType* PairMetaType::get() {
  static PairMetaType instance;
  return &instance;
}

std::uint64_t PairMetaType::doSizeInBytes(const VisitorContext& context) {
  return currentTemplatizedFunctions(context)->templatizedSize(context);
}

void* PairMetaType::doConstruct(void* p, const VisitorContext& context) {
  return currentTemplatizedFunctions(context)->templatizedConstruct(p, context);
}

void PairMetaType::doLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) {
  if (const XmlBulkStream* const xmlStream = xml(stream)) xmlStream->memberNode(context);
  currentTemplatizedFunctions(context)->templatizedPopulate(p, 1, context);
}

void PairMetaType::doSave(const void*, IWriteStreamBase* stream, const VisitorContext& context) {
  // Other streams get nothing for the pair itself, since its halves write their own data.
  if (XmlBulkStream* const xmlStream = xml(stream)) xmlStream->appendMember(context);
}

void PairMetaType::doVisitChildren(void* p, Visitor* visitor, const VisitorContext& context) {
  // The context must belong to this very pair, since p alone doesn't tell where the value lies.
  const TemplatizedFunctions& functions = *currentTemplatizedFunctions(context);
  std::pair<void*, void*> halves;
  functions.templatizedPair(p, halves, context);
  const NestedTypeInfo& types = *functions.nestedTypeInfo();
  NestedMember key(halves.first, types.keyMetaType, types.keyTemplatizedFunctions, true, 0, types.keyAcceptsTarget);
  NestedMember value(halves.second, types.valueMetaType, types.valueTemplatizedFunctions, true, 1,
                     types.valueAcceptsTarget);
  // The key must go first, as the order is part of the stored form: key 3 with value 7 is [3, 7]
  // in JSON.
  key.visit(visitor);
  value.visit(visitor);
}

// In JSON a pair is an array of two values.
void PairMetaType::doStartGetJSON(void*, JSONGetStream* stream, const VisitorContext&) { stream->addOpeningText("["); }
void PairMetaType::doEndGetJSON(void*, JSONGetStream* stream, const VisitorContext&) { stream->addClosingText("]"); }
// Needs the matching popBack, or the stream would stay inside this pair.
void PairMetaType::doStartSetJSON(void*, JSONSetStream* stream, const VisitorContext&) { stream->pushDown(); }
void PairMetaType::doEndSetJSON(void*, JSONSetStream* stream, const VisitorContext&) { stream->popBack(); }
}
