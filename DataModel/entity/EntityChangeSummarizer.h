/*
 * Holds the details, kinds and timing of a change for a summary, while a subclass supplies the
 * reaction before and after it.
 */
#pragma once
// Add a summarizer to an EntityChange. At the end of that scope it is told all kinds of change that were made inside.
#include "Platform/Objects/DataChange.h"

namespace Qv {
class EntityChangeSummarizer {
public:
  virtual ~EntityChangeSummarizer();

private:
  // Subclasses must implement both hooks. Being private, these can't be called from outside, where
  // only preChange() and postChange() are available.
  virtual void onPreChange(DataChange::EChangeType type) = 0;
  virtual void onPostChange(DataChange::EChangeType type) = 0;

public:
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

  void preChange(const DataChange::EChangeType& type, DataChange::ETiming timing);
  void postChange(const DataChange::EChangeType& type, DataChange::ETiming timing);
  DataChange* details() const { return m_pDetails; }
  void details(DataChange* details) { m_pDetails = details; }
  DataChange::EChangeType changeType() const { return m_changeType; }
  DataChange::EChangeType postType() const { return m_postType; }
  void postType(const DataChange::EChangeType& type) { m_postType = type; }
  DataChange::ETiming timing() const { return m_timing; }

protected:
  // Keeps the pointer without cloning the details, so they must exist as long as they are read.
  // The post type isn't set here, only through postType().
  EntityChangeSummarizer(DataChange* details, DataChange::EChangeType type, DataChange::ETiming timing)
      : m_pDetails(details), m_changeType(type), m_timing(timing) {}

private:
  DataChange* m_pDetails;
  DataChange::EChangeType m_changeType;
  DataChange::EChangeType m_postType;
  DataChange::ETiming m_timing;
};
}
