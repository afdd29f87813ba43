"""The console's own commands with no parameter, with nonsense and with stale handles."""
from helpers import *

gone = new_document("OrvidaAssetType")
close_document(gone)
document, george = new_sample()
before = execute("Segment.TraverseData")
for command in ("ActiveComponentData.CreateInstance", "Asset.Activate", "Document.Close", "Document.Create",
                "Document.Open", "Document.Save", "Document.SaveAs", "OfflineFileCache.Delete", "Orvida.ImportComponent"):
    for parameters in ((), ("",), ("nonsense",), (gone,), ("nonsense", gone), ("", ""), ("{", -1), (10 ** 20, 10 ** 20)):
        console = os.dup(2)
        with open(os.devnull, "w") as nowhere:  # the open of a file that isn't there raises an alert
            os.dup2(nowhere.fileno(), 2)
            try:
                fails("", execute, command, *parameters)
            finally:
                os.dup2(console, 2)
                os.close(console)
assert get_documents() == [document] and execute("Segment.TraverseData") == before and os.listdir() == ["home"]
