"""Members of entities as JSON."""
from helpers import *

document, george = new_sample()
helen, karl = get(george)["manages"]
count = len(entities())


def other(value):
    """Another value of the same form. References stay."""
    if isinstance(value, list):
        return [other(part) for part in value]
    if isinstance(value, dict):
        return value if "segId" in value else {key: other(part) for key, part in value.items()}
    return not value if isinstance(value, bool) else value + ("x" if isinstance(value, str) else 1)


# An undo brings back every member of every sample.
for entity in entities():
    before = get(entity)
    changed = {key: other(value) for key, value in before.items()}
    start_transaction("Change all")
    put(entity, changed)
    commit_transaction()
    after = get(entity)
    assert {key for key in before if after[key] == before[key] != changed[key]} <= {"interfaceId", "segment", "arrayCount"}
    undo_transaction()
    assert get(entity) == before, entity

heard = []
for entity in entities():
    for command in ("AddPreChange", "AddPostChange", "AddPreDelete"):
        execute("PEntity." + command, entity, heard.append)

# A member that is read is valid JSON, and writing it back changes nothing.
assert put("nick", {"name": 'a\n"b"\\\x01ü'}) == 1 and get("nick")["name"] == 'a\n"b"\\\x01ü'
custom = {'q"x': 1, "flag": True, "ratio": 2.0, "text": "t", "who": helen, "ints": [1, 2], "mixed": [1.5, "x"],
          "texts": ["a"], "all": [helen, {"segId": 999, "entityId": 1, "rootId": ""}]}
assert execute("PEntity.AddEntityCustomProperties", "nick", custom) == "9"
assert get("nick", "customOnly").items() >= (custom | {"mixed": [1.5], "all": [helen]}).items()
heard.clear()
for entity in entities():
    for flags in ((), ["followRefs"], ["skipNulls"], ["customOnly"], ["noCustom"], ["limited", "manages", "dob"]):
        assert put(entity, get(entity, *flags)) == 0, (entity, flags)
        assert put(entity, execute("PEntity.Properties", entity, flags=flags)) == 0, (entity, flags)
assert not heard and len(entities()) == count
assert get(george, "limited", "hireDate")["hireDate"] == get(george)["hireDate"] != {}
assert get(george, "followRefs")["manages"][0]["name"] == "Helen"

# A value that doesn't fit leaves the member as it is.
stale = {"segId": 999, "entityId": 1, "rootId": ""}
simple = ask("PAsset.Roots")[ask("PAsset.RootIds").index("nick")]
for entity, members in ((george, {"manages": 5}), (george, {"manages": None}), (george, {"manages": [helen, stale]}),
                        (george, {"manages": [simple]}), (george, {"manages": [7]}), (helen, {"rManagedBy": stale}),
                        (helen, {"rManagedBy": {"segId": 1}}), (karl, {"wageRate": 1e300}), (karl, {"wageRate": None}),
                        (george, {"arrayCount": 9}), ("nick", {"children": "x"}), ("nick", {"parentsAges": {"a": 1}}),
                        ("nick", {"parentsAges": [57, 58]}), ("nick", {"ints": 5})):
    assert put(entity, members) == 0, members
assert not heard
for bad in ({"ints": 1}, {"age": 1}, {"empty": []}, {"nobody": stale}):
    fails("Failed to add property", execute, "PEntity.AddEntityCustomProperties", "nick", bad)
fails("Bad json provided for update", put, george, [1])

# No save could write a reference into an asset that this asset doesn't reference.
other, foreigner = new_sample()
select(document)
assert put(helen, {"rManagedBy": foreigner}) == 0
fails("Failed to add property", execute, "PEntity.AddEntityCustomProperties", helen, {"far": foreigner})
close_document(other)
transient = {"segId": ask("PAsset.Properties")["segments"][-1], "entityId": 0, "rootId": ""}
assert get(transient) and get_segment_properties(transient["segId"])["isTransient"]
fails("Failed to add property", execute, "PEntity.AddEntityCustomProperties", helen, {"far": transient})
assert put("nick", {"who": transient}) == 0

# A list keeps the entities that it still names. A list that only shrinks has changed, too.
assert put(george, {"manages": [karl, helen]}) == 2 and len(entities()) == count
assert put("nick", {"parentsAges": [], "ratio": 2.5}) == 2
start_transaction("Dismiss")
assert put(george, {"manages": [helen]}) == 1 and len(entities()) == count - 1
commit_transaction()
undo_transaction()
assert get(george)["manages"] == [karl, helen] and get(karl)["name"] == "Karl"
start_transaction("Remove")
remove_root(george)
commit_transaction()
undo_transaction()
assert get(helen)["rManagedBy"] == george

# A walk ends at a circle.
assert put(helen, {"groups": [george]}) == 1
assert get(george, "followRefs")["manages"][1]["groups"] == [george]
assert put(helen, {"groups": []}) == 1

assert execute("PEntity.RemoveEntityCustomProperties", "nick", ["flag", 5, "none"]) == "1"
assert ask("PEntity.GetEntityInterfaces", george)[:2] == ["Qv::Manager", "Qv::Employee"]
assert ask("PEntity.IsEntityOfAnyInterfaces", karl, ["None", 5, "Qv::Worker"]) == 1
assert ask("PEntity.IsEntityOfInterface", karl, "Qv::Manager") == 0
assert ask("PEntity.EntitiesOfInterface", [george, karl, helen], "Qv::Manager") == [george, helen]
fails("Bad entity ref at index 1", execute, "PEntity.EntitiesOfAnyInterfaces", [george, stale], ["Qv::Entity"])
assert (ask("PEntity.ID", karl), ask("PEntity.Segment", karl)) == (karl["entityId"], karl["segId"])
