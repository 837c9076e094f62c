"""Does one thing to a file or a folder, or looks whether it could be done."""

import posixpath

from browsing import read_operation
from changing import Progress, mutate
from inspection import REPLACING, inspect
from pinned_folder import Pin, error_code, fingerprint, require, valid_path


def work(request, home, progress):
    path = valid_path(request["path"])
    operation = request["operation"]
    # The root folder has no name in another one.
    name = posixpath.basename(path) or "."
    with Pin(request["cwd"]) as working, Pin(posixpath.dirname(path)) as folder:
        identity = fingerprint(working.path, working.status.st_dev, working.status.st_ino)
        require(identity == request["cwdIdentity"], "LOCAL_AGENT_DIRECTORY_INVALID")
        found = inspect(folder, name, path, operation, request)
        if request["phase"] == "prepare":
            return found
        require(request["phase"] == "execute", "LOCAL_AGENT_INVALID_INPUT")
        working.check()
        folder.check()
        if operation == "create" or operation in REPLACING:
            result = mutate(folder, name, path, operation, request, progress, home)
        else:
            result = read_operation(folder, name, path, operation, request, found)
        working.check()
        folder.check()
        return result


def answer(request, home):
    progress = Progress()
    try:
        return {"ok": True, "data": work(request, home, progress)}
    except Exception as error:
        code = "LOCAL_AGENT_RESULT_UNKNOWN" if progress.changed else error_code(error)
        return {"ok": False, "code": code, "outcomeUnknown": code == "LOCAL_AGENT_RESULT_UNKNOWN"}


emit(answer(input, safe_environment.get("HOME")))
