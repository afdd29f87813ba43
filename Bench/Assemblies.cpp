// Documents that reference others, beside as many files that don't. The files are opened from a real disk.
#include "Bench/Bench.h"
#include "Bench/SampleEntity.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MultiThread/DocumentOpener.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "DataModel/Utility/MissingXRefUtil.h"
#include "Host/Types.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Event.h"
#include "Platform/Events/OptionGroups.h"

#include <filesystem>
#include <map>
#include <stdexcept>
#include <unistd.h>

namespace Qv::Bench {
namespace {
constexpr unsigned subAssemblies = 32, diamondLevels = 24, assemblyRuns = 7;

void requireSuccess(const Status& status) {
  if (!status.isOk()) throw std::runtime_error(ToHString(status.toString()));
}

void closeAssemblies() {
  const DocumentMgr* const mgr = DocumentMgr::get();
  while (mgr->documents() != 0) mgr->document(mgr->documents() - 1)->close();
}

// The files are made in memory, where flushing costs nothing, and are copied to the disk afterwards.
class Project {
public:
  ~Project() {
    std::filesystem::remove_all(m_workshop);
    std::filesystem::remove_all(m_folder);
  }

  Document* create(const std::string& name, unsigned entities = 100) const {
    Status status;
    Document* const document =
        DocumentMgr::get()->create(AssetTypeMgr::get()->assetType("OrvidaAssetType"), status, L"");
    SampleEntity::makeMany(document->activeAsset()->segment(SegmentType::eDesign), entities, 256);
    document->path((m_workshop / (name + ".ovx")).wstring());
    return document;
  }

  static Document* reference(Document* document, const std::vector<Document*>& parts) {
    for (const Document* const part : parts)
      if (!document->activeAsset()->addAssetRef(part->activeAsset(), LinkMgmtType::ELinkType::eAssociative,
                                                LinkMgmtType::EPathType::eRelative))
        throw std::runtime_error("A reference was refused");
    document->activeAsset()->markDirty(/*newRevision*/ true);
    return document;
  }

  static Document* saveWith(Document* document, const std::vector<Document*>& parts) {
    Status status;
    reference(document, parts)->save(status, nullptr);
    requireSuccess(status);
    return document;
  }

  Document* make(const std::string& name, const std::vector<Document*>& parts = {}) const {
    return saveWith(create(name), parts);
  }

  void publish() const {
    closeAssemblies();
    std::filesystem::copy(m_workshop, m_folder);
  }
  const std::filesystem::path& folder() const { return m_folder; }
  std::wstring file(const std::string& name) const { return (m_folder / (name + ".ovx")).wstring(); }

  Document* open(const std::string& name, unsigned expected) const {
    Status status;
    Document* const document = DocumentMgr::get()->open(file(name), status, nullptr);
    requireSuccess(status);
    DelayedEventMgr::get()->fireEvents();
    if (DocumentMgr::get()->documents() != expected) throw std::runtime_error("Documents are missing");
    return document;
  }

  void openUnlinked(unsigned count, DocumentOpener::EOpenOption options) const {
    std::vector<boost::filesystem::path> paths;
    for (unsigned i = 0; i < count; ++i) paths.push_back(file("part" + std::to_string(i)));
    Status status;
    DocumentOpener(paths, paths, /*forReference*/ false).open(status, options, /*checkStatus*/ true);
    requireSuccess(status);
    DelayedEventMgr::get()->fireEvents();
  }

private:
  const std::string m_name = "qvbench-assemblies-" + std::to_string(getpid());
  const std::filesystem::path m_folder = "/var/tmp/" + m_name;
  const std::filesystem::path m_workshop =
      (std::filesystem::exists("/dev/shm") ? "/dev/shm" : std::filesystem::temp_directory_path()) / m_name;
};

// The steps take turns, so that a busy machine slows all of them alike.
class StepTimes {
public:
  template <class Work>
  void time(const std::string& step, Work work) {
    if (!m_times.contains(step)) m_steps.push_back(step);
    m_times[step].push_back(seconds(work));
  }
  void reportMedians() {
    for (const std::string& step : m_steps) {
      std::vector<double>& times = m_times[step];
      std::sort(times.begin(), times.end());
      report(step, times[times.size() / 2]);
    }
  }

private:
  std::vector<std::string> m_steps;
  std::map<std::string, std::vector<double>> m_times;
};

void makeAssemblyFiles(const Project& project, unsigned n, StepTimes& times) {
  std::vector<Document*> parts;
  for (unsigned i = 0; i < n + subAssemblies + 1; ++i) parts.push_back(project.make("part" + std::to_string(i)));
  parts.resize(n);
  std::vector<Document*> subs;
  for (unsigned sub = 0; sub < subAssemblies; ++sub) {
    std::vector<Document*> used;
    for (unsigned i = 0; i < n; ++i)
      if (i % subAssemblies == sub || (i + 1) % subAssemblies == sub) used.push_back(parts[i]);
    subs.push_back(project.make("sub" + std::to_string(sub), used));
  }
  project.make("top", subs);
  for (unsigned run = 0; run < assemblyRuns; ++run) {
    Document* const flat = project.create("flat" + std::to_string(run));
    times.time("insert", [&] { Project::saveWith(flat, parts); });
    flat->close();
  }

  std::vector<Document*> below;
  for (unsigned i = n; i-- > 0;) below = {Project::reference(project.make("link" + std::to_string(i)), below)};
  Project::saveWith(below.front(), {});  // saves the document and all documents below it
  below.clear();
  for (unsigned level = 0; level < diamondLevels; ++level)
    below = {project.make("left" + std::to_string(level), below), project.make("right" + std::to_string(level), below)};
  project.make("diamonds", below);
  project.publish();
}

void askEverything(Document* top) {
  const auto never = [](const std::shared_ptr<LinkInfo>&) { return false; };
  bool missing = false;
  MissingXRefUtil::hasMissingXRefs(top, missing);
  std::vector<Document*> children;
  Utility::getTopologicallySortedChildren(top, children);
  Utility::getDepthOfExternalComponentsInAssembly(top, {});
  std::wstring message;
  if (missing || top->activeAsset()->needAudit() || LinkUtility::hasLink(top, never, /*recursive*/ true) ||
      !LinkUtility::getLinksFromDocumentRecursively(top, never).empty() ||
      LinkUtility::isDesignRefdBy(top->path(), L"none") ||
      LinkUtility::isSourceDocIndirectlyOOD(LinkMgr::get(top)->allLinkInfos().begin()->second, true) ||
      Utility::hasDirtyXRefs(top) || Utility::hasGatedRefdDoc(top) || !Utility::validateBackRefs(top, message))
    throw std::runtime_error("A question about the assembly has the wrong answer");
}
}

QV_BENCH(assemblies, 1000) {
  Host::registerTypes();
  const Project project;
  StepTimes times;
  makeAssemblyFiles(project, n, times);
  const unsigned all = n + subAssemblies + 1;
  for (unsigned run = 0; run < assemblyRuns; ++run) {
    times.time("plain", [&] { project.openUnlinked(all, DocumentOpener::EOpenOption(0)); });
    times.time("plainClose", closeAssemblies);
    const std::filesystem::path copies = project.folder() / "_XRef_";
    std::filesystem::remove_all(copies);
    std::filesystem::create_directory(copies);
    times.time("plainCopy", [&] {
      for (unsigned i = 0; i < all; ++i)
        std::filesystem::copy_file(project.file("part" + std::to_string(i)), copies / std::to_string(i));
    });
    std::filesystem::remove_all(copies);
    times.time("cold", [&] { project.open("top", all); });
    closeAssemblies();
    times.time("warm", [&] { project.open("top", all); });
    times.time("close", closeAssemblies);
    times.time("diamonds", [&] {
      askEverything(project.open("diamonds", 2 * diamondLevels + 1));
      closeAssemblies();
    });

    const ReferenceSpecificVersionSwitch inPlace(false);
    times.time("open", [&] { project.open("top", all); });
    closeAssemblies();
    times.time("plainChain", [&] {
      project.openUnlinked(n, DocumentOpener::eForceNotUseMT);
      closeAssemblies();
    });
    times.time("chain", [&] { project.open("link0", n)->close(); });
  }
  times.reportMedians();
}
}
