/*
 * Implements the base of all packets, which keeps a pointer to its asset without owning it.
 */
#include "DataModel/Transactions/TransactionPacket.h"

namespace Qv {
constinit std::atomic<std::int32_t> TransactionPacket::s_nObjectCount{0};

TransactionPacket::TransactionPacket(Asset* asset) : m_pAsset(asset) {}
TransactionPacket::~TransactionPacket() = default;
void TransactionPacket::destroy() { delete this; }
}
