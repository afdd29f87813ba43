"""Functions that hear of entities, and do their worst meanwhile."""
import atexit
import sys
import weakref

from helpers import *

document, george = new_sample()
helen, karl = get(george)["manages"]
save_document("a.ovx")


class Listener:
    def __init__(self):
        self.events = []

    def hear(self, event):
        self.events.append(event)


# Each mention of a method makes a new object, and the commands must still know it. Testors take part like all entities.
listener = Listener()
for command in ("AddPreChange", "AddPostChange", "AddPostChange"):
    execute("PEntity." + command, "nameValuePairTestor1", listener.hear)
assert put("nameValuePairTestor1", {"int64Value": 1}) == 1
assert [event["event"] for event in listener.events] == ["preChange", "postChange", "postChange"]
assert list(listener.events[0]) == ["event", "transact", "changeTypes", "entity"]
assert [execute("PEntity." + command, "nameValuePairTestor1", listener.hear)
        for command in ("RemovePreDelete", "RemovePostChange", "RemovePreChange")] == ["0", "2", "1"]
fails("must be a Python function", execute, "PEntity.AddPreChange", george, "12345")

# Observers end with their entity and release their functions; an undo doesn't bring them back.
for command in ("AddPostChange", "AddPreDelete"):
    execute("PEntity." + command, "larry", listener.hear)
events, alive = listener.events, weakref.ref(listener)
del listener
events.clear()
start_transaction("Remove")
remove_root("larry")
commit_transaction()
assert alive() is None and [list(event) for event in events] == [["event", "transact", "entity"]]
undo_transaction()
assert put("larry", {"age": 1}) == 1 and len(events) == 1

# One observer raises an exception. Another removes itself while nothing else holds it.
raised = []
sys.unraisablehook = lambda report: raised.append(report.exc_value)


class Once:
    def __call__(self, event):
        execute("PEntity.RemovePreChange", event["entity"], self)
        raise SystemExit("once")


execute("PEntity.AddPreChange", "mike", Once())
assert put("mike", {"age": 2, "name": "M"}) == 2 and [str(error) for error in raised] == ["once"]
raised.clear()


def during(command, entity, function):
    """Has the function called once, at the next such event of the entity."""
    def once(event):
        execute("PEntity.Remove" + command, entity, once)
        function()
        done.append(command)
    execute("PEntity.Add" + command, entity, once)


# Whatever would take the entity away in the middle of its change is refused.
def attack():
    for line in (("PDocument.Close", document), ("PDocument.CloseAll",), ("DocumentMgt.Close", "a.ovx"),
                 ("Document.Close", document), ("PTransaction.Abort",), ("PTransaction.Undo",), ("PTransaction.Redo",),
                 ("Segment.Load", "a.ovx"), ("AssetMgt.Delete", "OrvidaAssetName", "a.ovx")):
        fails("This cannot be done", execute, *line)


done = []
start_transaction("Attack")
during("PreChange", george, attack)
during("PostChange", george, attack)
assert put(george, {"salary": 7}) == 1
commit_transaction()
during("PostChange", george, attack)
undo_transaction()
during("PostChange", george, lambda: fails("during an undo", put, "nick", {"age": 9}))  # nothing would record it
redo_transaction()


class Finalized:
    """Comparing and releasing a function run the script's code too."""
    def __call__(self, event):
        pass

    def __eq__(self, other):
        attack()
        return False

    def __del__(self):
        attack()


start_transaction("Release")
execute("PEntity.AddPostChange", "student", Finalized())
assert execute("PEntity.RemovePostChange", "student", print) == "0" and remove_root("student") == 1
abort_transaction()

# In the middle of a change, the value that is being set is removed, the array and its count change together, and the
# owner is half destroyed.
execute("PEntity.AddEntityCustomProperties", "nick", {"list": [1], "next": 1})
during("PreChange", "nick", lambda: execute("PEntity.RemoveEntityCustomProperties", "nick", ["list"]))
put("nick", {"list": [1, 2, 3], "next": 2})
assert "list" not in get("nick") and get("nick")["next"] == 2
during("PostChange", george, lambda: get(george)["arrayData"][4999])
put(george, {"arrayCount": 5000, "arrayData": [1] * 5000})
during("PreDelete", karl, lambda: get(george, "followRefs"))
put(george, {"manages": [helen]})
during("PostChange", "mike", lambda: remove_root("mike"))
assert put("mike", {"age": 3, "name": "N"}) == 2
start_transaction("Look around")
during("PreDelete", helen, lambda: ([get(entity) for entity in entities()], execute("Segment.List", flags="Full"),
                                    fails("is being deleted", add_root, helen, "again")))
remove_root(george)
abort_transaction()
assert not raised and len(done) == 9, (raised, done)

document = reopen(document)
assert get(george["rootId"])["salary"] == 7
execute("PEntity.AddPreDelete", "nick", lambda event: done.append(get_documents()))
assert close_document(document) == 1 and done[-1] == [] and not raised

# The command goes on, although the function has deleted its people.
document, george = new_sample()
execute("PEntity.AddPostChange", george, lambda event: remove_root(george))
execute("MemberSet.ChangeEmployeeSample", flags="inActiveAsset")


# Exit handlers can still use commands. Whatever runs later is refused.
class Last:
    def __del__(self, fails=fails, new_document=new_document):
        fails("has ended", new_document, "OrvidaAssetType")


last = Last()
sys.unraisablehook = sys.__unraisablehook__
atexit.register(lambda: execute("PEntity.AddPreDelete", new_sample()[1], id))
