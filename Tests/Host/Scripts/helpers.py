"""What the test scripts share."""
import json
import os

import vkn_unittest
from vkn_server import *


def ask(command, *parameters, **flags):
    """The JSON answer of a command, read strictly."""
    def unique(pairs):
        assert len(pairs) == len(dict(pairs)), pairs
        return dict(pairs)

    def refuse(word):
        raise ValueError(word)

    return json.loads(execute(command, *parameters, **flags), object_pairs_hook=unique, parse_constant=refuse)


def fails(message, function, *parameters, **flags):
    try:
        answer = function(*parameters, **flags)
    except RuntimeError as error:
        assert message in str(error), (parameters, str(error))
    else:
        raise AssertionError(f"{parameters} answered {answer}")


def get(entity, *flags):
    return ask("PEntity.Properties", entity, flags=flags)


def put(entity, members):
    return int(execute("PEntity.SetProperties", entity, members))


def select(document):
    """Makes the document, its first asset and that one's design segment the current ones."""
    set_current_document(document)
    execute("PAsset.SetCurrent", get_document_properties(document)["assets"][0]["sessionWideID"])
    segments = [get_segment_properties(handle) for handle in ask("PAsset.Properties")["segments"]]
    set_current_segment(next(s["sessionWideID"] for s in segments if "Design" in s["segmentType"]))
    return document


def new_sample():
    """A document with all the samples. Returns it and George, who manages Helen and Karl."""
    document = select(new_document("OrvidaAssetType"))
    execute("MemberSet.CreateEmployeeSample", flags="inActiveAsset")
    george = ask("PAsset.Roots")[0]
    execute("MemberSet.SimpleSample", flags="inActiveAsset")
    vkn_unittest.create_sample_for_test()
    vkn_unittest.create_name_value_map_testor()
    return document, george


def reopen(document):
    path = get_document_properties(document)["path"]
    save_document(documentId=document)
    assert close_document(document) == 1
    return select(open_document(path))


def entities():
    return ask("PAsset.EntityIds")
