"""What a command says it did, the next save keeps; a wrong id or path hits no other document."""
from helpers import *

document, george = new_sample()
save_document("a.ovx")


def assets():
    return [asset["name"] for asset in get_document_properties(document)["assets"]]


for change, look, expected in (
        (lambda: put("nick", {"age": 36}), lambda: get("nick")["age"], 36),
        (lambda: execute("PEntity.AddEntityCustomProperties", "nick", {"n": 1}), lambda: get("nick").get("n"), 1),
        (lambda: execute("PEntity.RemoveEntityCustomProperties", "nick", ["n"]), lambda: "n" in get("nick"), False),
        (lambda: add_root(get(george["rootId"])["manages"][1], "3"), lambda: "3" in ask("PAsset.RootIds"), True),
        (lambda: remove_root("mike"), lambda: "mike" in ask("PAsset.RootIds"), False),
        (lambda: execute("PAsset.Create", "Orvida"), lambda: len(assets()), 2),
        (lambda: execute("PAsset.SetProperties", {"name": "First"}), lambda: "First" in assets(), True),
        (lambda: execute("AssetMgt.Create", "a.ovx", "OrvidaAssetType", ""), lambda: len(assets()), 3),
        (lambda: execute("AssetMgt.Create", "a.ovx", "OrvidaAssetType", "H", flags="Hidden"), lambda: len(assets()), 3),
        (lambda: execute("AssetMgt.Unhidden", "H"), lambda: "H" in assets(), True),
        (lambda: execute("AssetMgt.Rename", "H", "a.ovx", "B"), lambda: "B" in assets(), True),
        (lambda: set_document_properties({"displayName": "Wing"}), lambda: execute("PDocument.CheckDocumentDirty"),
         "The document is clean")):
    document = reopen(document)
    change()
    fails("has been dirtied", execute, "PDocument.CheckDocumentDirty")
    document = reopen(document)
    assert look() == expected, (expected, look())
assert get(ask("PAsset.Roots")[0])["name"] == "Karl"  # the root "3", not the entity 3
fails("is a root already", add_root, "nick", "again")
assert execute("AssetMgt.Create", "a.ovx", "OrvidaAssetType", "Unsaved") is None
assert execute("AssetMgt.CloseUnreferencedAssets").startswith("There 3 ") and assets() == ["First", "Unsaved"]

# An undo makes the document clean again, even if that was only loaded and not initialised.
close_document(document)
execute("DocumentMgt.Open", "a.ovx", flags="fullyLoad")
document = select(get_document_id("a.ovx"))
start_transaction("Age")
put("nick", {"age": 37})
commit_transaction()
undo_transaction()
assert get("nick")["age"] == 36 and get_document_properties(document, "isDirty") == {"isDirty": False}
fails("nothing to undo", undo_transaction)
assert ask("PAsset.SetProperties", {"name": "Second", "isDirty": False, "isVisible": False}) == 1
assert ask("PAsset.Properties", flags=["limited", "name", "isDirty"]) == {"name": "Second", "isDirty": False}

unsaved, gone = new_document("OrvidaAssetType"), new_document("OrvidaAssetType")
assert close_document(gone) == 1
for function, *parameters in ((close_document, gone), (save_document, None, gone), (save_document, "b.ovx", gone),
                              (set_document_properties, {"isDirty": True}, gone)):
    fails("No document matches that sessionWideId", function, *parameters)
assert get_document_properties(gone)["sessionWideID"] == unsaved
fails("You need to specify a path", save_document)
fails("A document has same path", save_document, "a.ovx", unsaved)
save_document(documentId=document)
for handle in (document, unsaved):
    name = get_document_properties(handle, "displayName")
    fails("", save_document, "/proc/none/b.ovx", handle)
    assert get_document_properties(handle, "displayName") == name
assert get_document_properties(unsaved, "path") == {"path": ""} and get_documents() == [document, unsaved]
assert get_document_properties(document, "isDirty") == {"isDirty": False}
fails("", execute, "Document.Save", "/proc/none/b.ovx", unsaved)
assert get_document_properties(unsaved, "path") == {"path": ""}
for command in ("AssetMgt.Copy", "AssetMgt.Move"):
    fails("No asset found", execute, command, "None", "a.ovx", "a.ovx")
assert save_document(documentId=document).endswith("a.ovx") and sorted(os.listdir()) == ["a.ovx", "home"]

# The path means the file there, not an open document of that name.
close_all_documents()
os.mkdir("far")
os.link("a.ovx", "far/a.ovx")
document = open_document("far/a.ovx")
assert execute("AssetMgt.Delete", "B", "a.ovx").startswith("Deleted Asset: B from Document: ")
assert "B" in assets()
close_all_documents()
document = open_document("a.ovx")
assert "B" not in assets() and get_current_document() == document == clear_current_document()
assert get_current_document() == 0

# The copy of a referenced file is not the latest document. No command changes it, since it is made anew from the file.
close_all_documents()
execute("Document.Create", "OrvidaAssetType")
save_document("assembly.ovx")
execute("Orvida.ImportComponent", "a.ovx")
assembly, copy = get_documents()
execute("MemberSet.SimpleSample", flags="inActiveAsset")
assert "nick" in ask("PAsset.RootIds")
assert "Nick" in execute("DocumentMgt.TraverseDocumentData") and "George" not in execute("Segment.AnalyzeEntities")
select(copy)
for line in (("PEntity.SetProperties", "nick", {"age": 1}), ("Segment.RemoveRoot", "nick"), ("PAsset.Create", "Orvida"),
             ("PAsset.SetProperties", {"name": "N"}), ("PDocument.SetProperties", {"displayName": "N"}, copy),
             ("PDocument.Save", "c.ovx", copy), ("LinkMgr.Create", "link", "a.ovx")):
    fails("only as a copy", execute, *line)

# No command changes an asset whose creation is undone.
select(assembly)
start_transaction("Asset")
asset = ask("PAsset.Create", "Orvida")
commit_transaction()
undo_transaction()
fails("has been deleted", execute, "PAsset.SetProperties", {"name": "N"}, asset)

# No undo takes back a link or the document's name, so the next save writes them.
for command, parameters, listing, expected in (
        ("LinkMgr.Create", ["bolt", "a.ovx"], "LinkMgr.List", "Name: bolt"),
        ("LinkMgr.Remove", ["bolt"], "LinkMgr.List", "Persistent Links: 1,"),
        ("PDocument.SetProperties", [{"displayName": "Tail"}], "DocumentMgt.List", "name: Tail")):
    assembly = reopen(assembly)
    start_transaction("Lasting")
    execute(command, *parameters)
    commit_transaction()
    undo_transaction()
    assembly = reopen(assembly)
    assert expected in execute(listing), execute(listing)
