"""Describes what an operation will work on: for the approval, and for a comparison afterwards."""

import base64
import stat

from pinned_folder import folder_version, require
from reading import digest_of, file_version, holds_only_secrets, read_at, read_path, sensitive

FOR_FOLDERS = ("list",)
REPLACING = ("write_atomic", "delete", "rollback")
FOR_FILES = ("read",) + REPLACING
# These operations tell the names of files with secrets, but never their content.
FOR_SECRETS = ("stat", "list")


def kind_of(status):
    if stat.S_ISREG(status.st_mode):
        return "file"
    if stat.S_ISDIR(status.st_mode):
        return "directory"
    return "symlink" if stat.S_ISLNK(status.st_mode) else "other"


def inspect(folder, name, path, operation, request):
    status = find(folder, name, operation)
    kind = kind_of(status) if status else "missing"
    require(kind in ("file", "directory", "missing"), "LOCAL_AGENT_CAPABILITY_UNAVAILABLE")
    require(operation != "create" or kind == "missing")
    require(operation not in FOR_FOLDERS or kind == "directory", "LOCAL_AGENT_DIRECTORY_INVALID")
    require(operation not in FOR_FILES or kind == "file", "LOCAL_AGENT_CAPABILITY_UNAVAILABLE")
    require(operation != "read" or status.st_nlink == 1, "LOCAL_AGENT_CAPABILITY_UNAVAILABLE")
    closed = holds_only_secrets if kind == "directory" else sensitive
    require(operation in FOR_SECRETS or not closed(path), "LOCAL_AGENT_SECRET_FILE")
    found = {
        "path": path,
        "parentIdentity": folder_version(folder.path, folder.status),
        "pathVersion": path_version(path, status),
        "kind": kind,
        "sizeBytes": status.st_size if status else 0,
        "modifiedAt": status.st_mtime_ns // 1000000 if status else 0,
    }
    for field in ("pathVersion", "parentIdentity"):
        require(request.get(field, found[field]) == found[field])
    if operation in REPLACING:
        asked = dict(request, pathVersion=found["pathVersion"])
        old, texts = inspect_replaced(folder, name, path, operation, asked)
        if request.get("showsTexts"):
            found.update(texts)
        if request.get("givesOld"):
            found["oldBase64"] = base64.b64encode(old).decode()
    folder.check()
    return found


def find(folder, name, operation):
    try:
        return folder.look(name)
    except FileNotFoundError:
        if operation != "create":
            raise
        return None


def path_version(path, status):
    if status is None:
        return "missing"
    return (folder_version if stat.S_ISDIR(status.st_mode) else file_version)(path, status)


def inspect_replaced(folder, name, path, operation, request):
    """Gives the file's bytes, and its text before and after the operation."""
    status, data = read_expected(folder, name, path, request)
    require(request.get("expectedVersion", request["pathVersion"]) == request["pathVersion"])
    require(status.st_mode & 0o222, "LOCAL_AGENT_PERMISSION_DENIED")
    texts = {"before": text_of(data, request.get("encoding", "utf-8"))}
    if operation == "write_atomic":
        require(texts["before"] is not None, "LOCAL_AGENT_CAPABILITY_UNAVAILABLE")
    if operation == "rollback" and has_old(request):
        texts["after"] = text_of(read_old(request))
    return data, texts


def read_expected(folder, name, path, request):
    """Reads the file. Fails unless it is the one that was approved."""
    status, data = read_at(folder, name, whole=True)
    require(file_version(path, status) == request["pathVersion"])
    require(digest_of(data) == request["expectedSha256"])
    return status, data


def has_old(request):
    """Whether there is an old text to restore. A new file has none."""
    return "oldBase64" in request or "backupPath" in request


def read_old(request):
    """Reads the old text, which earlier versions of the program left in a file beside the changed one."""
    if "oldBase64" in request:
        data = base64.b64decode(request["oldBase64"])
        require(digest_of(data) == request["originalSha256"])
        return data
    path = request["backupPath"]
    status, data = read_path(path)
    version = file_version(path, status)
    # When the person takes a change back, no version is given: the right content is enough.
    require(request.get("backupVersion", version) == version)
    require(digest_of(data) == request["originalSha256"])
    return data


def text_of(data, encoding="utf-8"):
    """None when the data isn't text."""
    try:
        return None if b"\0" in data else data.decode(encoding)
    except UnicodeDecodeError:
        return None
