/*
 * Sets up the link resolvers, the link updater and the LinkMgr text commands; the resolvers and
 * commands held as local statics are constructed on the first call, in the order written, and
 * later calls construct none again.
 */
#include "DataModel/Registration.h"

#include "DataModel/Links/Impl/LinkUpdater.h"
#include "DataModel/Links/Impl/RedirectionsStreamLinkResolver.h"
#include "DataModel/Links/TextCommands/TextCmdLinkMgr.h"

namespace Qv {
void registerLinks() {
  static AbsolutePathLinkResolver absolutePaths;
  static NoPathLinkResolver fileNames;
  RedirectionsStreamLinkResolver::get();
  static RelativePathLinkResolver relativePaths;
  LinkUpdater::get();
  static TextCommandSubjectAreaLinkMgr linkMgr;
  static TextCmdLinkMgrCreate create;
  static TextCmdLinkMgrDumpLinkInfoMap dumpLinkInfoMap;
  static TextCmdLinkMgrList list;
  static TextCmdLinkMgrRemove remove;
  static TextCmdLinkMgrRemoveAll removeAll;
  static TextCmdLinkMgrUpdate update;
}
}
