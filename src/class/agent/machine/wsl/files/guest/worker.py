"""Does one thing to a file or a folder, or looks whether it could be done."""

import os
import posixpath

from browsing import read_operation
from changing import Progress, mutate
from inspection import FOR_SECRETS, REPLACING, inspect
from pinned_folder import FileFailure, Pin, error_code, fingerprint, require, valid_path
from reading import sensitive


class LeadsElsewhere(FileFailure):
    def __init__(self, real_path):
        super().__init__()
        self.real_path = real_path


def require_real_path(path, operation):
    """Refuses a path that leads through a link, except a link that is itself to be deleted."""
    folder, name = posixpath.split(path)
    real = posixpath.join(os.path.realpath(folder), name) if operation == "delete" else os.path.realpath(path)
    if real != path:
        # The name of a link can tell of secrets where that of its file doesn't.
        require(operation in FOR_SECRETS or not sensitive(path), "LOCAL_AGENT_SECRET_FILE")
        raise LeadsElsewhere(real)


def work(request, home, progress):
    path = valid_path(request["path"])
    operation = request["operation"]
    # A path that was resolved before can have no link, unless somebody has changed it since.
    if operation != "rollback" and "pathVersion" not in request:
        require_real_path(path, operation)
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
    except LeadsElsewhere as error:
        return {"ok": False, "code": error.code, "outcomeUnknown": False, "realPath": error.real_path}
    except Exception as error:
        code = "LOCAL_AGENT_RESULT_UNKNOWN" if progress.changed else error_code(error)
        return {"ok": False, "code": code, "outcomeUnknown": code == "LOCAL_AGENT_RESULT_UNKNOWN"}


emit(answer(input, safe_environment.get("HOME")))
