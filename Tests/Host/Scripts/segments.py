"""Segments shown, written to files of their own and read back; the dumps."""
import xml.etree.ElementTree
import zipfile

from helpers import *

document, george = new_sample()
data = execute("Segment.TraverseData")
count = len(entities())
listing = execute("Segment.List", flags=["Full", "RefCounts"])
assert listing.count(", Entity Id: ") >= count and "   , Root Entity Id: nick, Root Entity: SimplePerson" in listing
assert "Karl" in execute("Segment.TraverseData", 0) and "Karl" not in execute("Segment.TraverseData", 0, flags="NoStrongRefs")
fails("No entity found", execute, "Segment.TraverseData", 999)
assert execute("Segment.AnalyzeEntities").endswith("Leaked entities: \r\n")
fails("already exists", add_root, "nick", "mike")
fails("is not a root", remove_root, get(george)["manages"][0])
save_document("a.ovx")

# A half-open document writes all that it has, and is whole afterwards.
for line, flags in ((("Segment.Save", "segment.zip"), ()), (("DocumentMgt.SaveToSimpleFile", "simple.xml"), ()),
                    (("DocumentMgt.SaveToSimpleFile", "simple.dat"), "binary")):
    close_document(document)
    document = select(open_document("a.ovx", "NoGraphics"))
    execute(*line, flags=flags)
    assert execute("Segment.TraverseData") == data and os.path.getsize(line[1]) > 500
    fails("", execute, line[0], "/proc/none/file", flags=flags)
assert "Karl" in open("simple.xml").read() and open("simple.xml").read().count("<?xml") > 2
fails("holds entities", execute, "Segment.Load", "segment.zip", flags="Bulk")
close_document(document)

document = select(new_document("OrvidaAssetType"))
save_document("b.ovx")
for path in ("none.zip", "simple.xml"):
    fails("holds no segment", execute, "Segment.Load", path, flags="Bulk")
console = os.dup(2)
with open("log.txt", "w") as log:  # this failure is logged
    os.dup2(log.fileno(), 2)
    fails("meta stream", execute, "Segment.Load", "a.ovx", flags="Bulk")
    os.dup2(console, 2)
assert all("Error loading Segment" in line for line in open("log.txt"))
for flags in ((), "Meta", "Bulk"):
    execute("Segment.Load", "segment.zip", flags=flags)
    assert get_segment_properties(properties="isBulkLoaded") == {"isBulkLoaded": True}
document = reopen(document)
assert execute("Segment.TraverseData") == data

design, scratch = get_current_segment(), create_transient_segment("scratch")
fails("already exists", create_transient_segment, "scratch")
assert get_segment_properties(scratch, ["isStandalone", "assetSessionWideID"]) == {"assetSessionWideID": 0, "isStandalone": True}
assert "scratch" in execute("Segment.ListTransientStandalone")
assert set_current_segment(scratch) == design != get_current_segment() == scratch
assert delete_transient_segment("scratch") == 1 and get_current_segment() == 0
fails("no active segment", get_segment_properties)
fails("No segment found", set_current_segment, document)
assert "OrvidaDesignSegmentType" in execute("SegmentTypes.List") and "OrvidaAssetType" in execute("AssetMgt.AssetTypes")

# The dumps also know classes without entities, and leave no document behind.
assert "PersonAMetaType" in ask("MetaTypes.DumpMemberScriptIds")["friends"]
execute("MetaTypes.DumpData", "types.xml")
types = xml.etree.ElementTree.parse("types.xml").getroot()
manager = types.find("ID_B7E8995A707F4096B6E8C6ECF4A6000D")
assert manager.get("Name") == "ManagerMetaType" and manager.text.endswith("Names=dept groups manages salary")
assert types.find("SegmentVersionNumber").text == "8" and types.find("AssetTypeMigratorNumbers/ID_OrvidaAssetType") is not None
assert get_documents() == [document]

with zipfile.ZipFile("previews.zip", "w") as package:
    package.writestr("Animation[Active]/Previews/small.png", "picture")
    package.writestr("OrvidaAssetName/Manifest.dat", "x")
fails("Not found Animation folder", execute, "PDocument.CopyPreviews", "b.ovx")
with zipfile.ZipFile("b.ovx", "a") as package:
    package.writestr("Animation/Previews/small.png", "picture")
fails("is open", execute, "PDocument.CopyPreviews", "b.ovx")
execute("PDocument.CopyPreviews", "previews.zip")
assert zipfile.ZipFile("previews.zip").read("OrvidaAssetName/Previews/small.png") == b"picture"
assert [execute("HealthCheck.validate", word)[-8:] for word in ("OFF", "onn", "on")] == ["disabled", "disabled", " enabled"]
