"""Looks at files and folders, and changes nothing."""

import base64
import fnmatch
import os
import posixpath
import re

from inspection import kind_of
from pinned_folder import FileFailure, Pin, error_code, folder_version, require
from reading import MAX_WHOLE_BYTES, digest_of, file_version, holds_only_secrets, read_at, sensitive
from searched_files import (
    HEADING_LENGTH,
    LOG_NAMES,
    MAX_SEARCHED_MIB,
    MAX_TOLD_PATHS,
    PACKED_NAMES,
    SYSTEM_FILES,
)

MAX_SCANNED = 10000
MAX_FAILURES = 20
MAX_SEARCHED_FILE_BYTES = MAX_SEARCHED_MIB * 1024 * 1024
MAX_SEARCHED_BYTES = 256 * 1024 * 1024
# Folders with copies of what is found elsewhere, and with much that nobody here wrote.
SKIPPED_NAMES = (".git", "node_modules")
# Characters given on each side of a match. The host recognises secrets by what stands around them, and
# shortens the text itself. The longest answer has room for this much.
CONTEXT_LENGTH = 3000


def read_operation(folder, name, path, operation, request, found):
    operations = {"stat": describe, "read": read_page, "list": list_folder, "search": search}
    result = operations[operation](folder, name, path, request, found)
    return dict(result, path=path, version=found["pathVersion"])


def describe(folder, name, path, request, found):
    result = {field: found[field] for field in ("kind", "sizeBytes", "modifiedAt")}
    is_short = found["kind"] == "file" and found["sizeBytes"] <= MAX_WHOLE_BYTES
    if is_short and not sensitive(path) and folder.look(name).st_nlink == 1:
        status, data = read_at(folder, name, whole=True)
        require(file_version(path, status) == found["pathVersion"])
        result["sha256"] = digest_of(data)
    return result


def read_page(folder, name, path, request, found):
    offset, limit = request["offset"], request["limit"]
    status, data = read_at(folder, name, offset, limit)
    require(file_version(path, status) == found["pathVersion"])
    text = base64.b64encode(data).decode()
    return {"bytesBase64": text, "offset": offset, "limit": limit, "sizeBytes": status.st_size}


def pin_found(path, found):
    folder = Pin(path)
    if folder_version(path, folder.status) == found["pathVersion"]:
        return folder
    folder.close()
    raise FileFailure()


def list_folder(_, name, path, request, found):
    offset, limit = request["offset"], request["limit"]
    entries = []
    truncated = False
    with pin_found(path, found) as folder:
        for index, entry in enumerate(folder.names()):
            truncated = len(entries) == limit
            if truncated:
                break
            if index >= offset:
                status = folder.look(entry)
                entry_path = posixpath.join(path, entry)
                facts = {"sizeBytes": status.st_size, "kind": kind_of(status)}
                if facts["kind"] == "symlink":
                    facts["link"] = os.readlink(entry, dir_fd=folder.handle)
                entries.append(dict(facts, name=entry, path=entry_path))
        folder.check()
    return {"entries": entries, "offset": offset, "nextOffset": offset + len(entries), "truncated": truncated}


def search(folder, name, path, request, found):
    run = Search(request)
    if found["kind"] == "file":
        run.search_entry(folder, name, 0)
    else:
        run.search_tree(path, found)
    return {
        "mode": request["mode"],
        "query": request["query"],
        "matches": run.matches,
        "scanned": run.scanned,
        "skipped": run.skipped,
        "truncated": run.truncated,
        "partial": bool(run.failures),
        "failures": run.failures,
        "notSearched": run.not_searched,
        "linked": places_behind(run.links, path),
    }


def may_be_read(path):
    """Whether this is a file or a folder. In a closed folder nobody knows: whoever opens it hears the reason."""
    try:
        return kind_of(os.stat(path)) in ("file", "directory")
    except PermissionError:
        return True
    except OSError:
        return False


def places_behind(links, searched):
    """The files and folders outside the searched one that links lead to.

    Ends when it has as many as are ever told, besides the system's own.
    """
    places = []
    made = 0
    for link in links:
        place = os.path.realpath(link)
        is_inside = place == searched or place.startswith(searched.rstrip("/") + "/")
        if may_be_read(place) and not is_inside and place not in places:
            places.append(place)
            made += not re.match(SYSTEM_FILES, place)
        if made > MAX_TOLD_PATHS:
            break
    return places


def is_named(name, patterns):
    return any(fnmatch.fnmatchcase(name.lower(), pattern) for pattern in patterns)


def forms_of(query, encodings):
    """The query as bytes in each encoding, except those that lack one of its characters."""
    forms = []
    for encoding in encodings:
        try:
            forms.append(query.encode(encoding))
        except UnicodeEncodeError:
            pass
    return forms


class Search:
    def __init__(self, request):
        self.query = request["query"]
        self.encodings = request["encodings"]
        self.forms = forms_of(self.query, self.encodings)
        self.is_for_names = request["mode"] == "name"
        self.limit = request["limit"]
        self.max_depth = request["maxDepth"]
        self.matches = []
        self.failures = []
        self.folders = []
        # Folders that lie too deep, files that are too long, packed, or have several names, and folders that the
        # search didn't get to.
        self.not_searched = []
        # Links aren't followed, because the person's yes is to a path.
        self.links = []
        self.scanned = 0
        # Number of entries that were passed over: links, secrets and files that aren't text.
        self.skipped = 0
        self.bytes_read = 0
        # True once a limit has ended the search.
        self.truncated = False

    def search_tree(self, root, found):
        self.folders.append((root, 0))
        while self.folders and not self.truncated:
            # Folders near the top come first, since what people have made themselves lies there.
            path, depth = self.folders.pop(0)
            try:
                with Pin(path) if depth else pin_found(path, found) as folder:
                    self.search_folder(folder, depth)
                    folder.check()
            except (OSError, FileFailure) as error:
                self.note_failure(path, error_code(error))

    def note_failure(self, path, code):
        require(code != "LOCAL_AGENT_RESULT_UNKNOWN", code)
        self.failures.append({"path": path, "code": code})
        self.truncated = self.truncated or len(self.failures) == MAX_FAILURES

    def search_folder(self, folder, depth):
        for name in folder.names():
            if self.scanned == MAX_SCANNED:
                self.truncated = True
                self.not_searched += [folder.path] + [path for path, _ in self.folders]
            if self.truncated:
                return
            self.scanned += 1
            self.search_entry(folder, name, depth)

    def search_entry(self, folder, name, depth):
        path = posixpath.join(folder.path, name)
        status = folder.look(name)
        kind = kind_of(status)
        closed = holds_only_secrets if kind == "directory" else sensitive
        if kind == "other" or closed(path) or name in SKIPPED_NAMES:
            self.skipped += 1
            return
        if kind == "directory":
            if depth + 1 < self.max_depth:
                self.folders.append((path, depth + 1))
            else:
                self.not_searched.append(path)
        if kind == "symlink":
            self.skipped += 1
            self.links.append(path)
        if self.is_for_names:
            # Names from older systems are stored in other encodings.
            if any(form in os.fsencode(name) for form in self.forms) and not sensitive(path):
                self.add(path, None, None)
        elif kind == "file":
            self.search_file(folder, name, path, status)

    def search_file(self, folder, name, path, status):
        size = status.st_size
        is_long = size > MAX_SEARCHED_FILE_BYTES or self.bytes_read + size > MAX_SEARCHED_BYTES
        # A file with several names isn't read here: one of them could be that of a secret.
        if is_long or is_named(name, PACKED_NAMES) or status.st_nlink != 1:
            self.not_searched.append(path)
            return
        self.bytes_read += size
        _, data = read_at(folder, name, limit=MAX_SEARCHED_FILE_BYTES, may_grow=True)
        if b"\0" in data:
            if not is_named(name, LOG_NAMES):
                self.skipped += 1
                return
            # A log that was emptied while a program went on writing to it begins with many zero bytes.
            data = data.lstrip(b"\0")
        if not any(form in data for form in self.forms):
            return
        # The text is read in the encoding in which the query was found.
        texts = (data.decode(encoding, "replace") for encoding in self.encodings)
        text = next((text for text in texts if self.query in text), "")
        # The first line may say what the columns of all others hold.
        heading = text[:HEADING_LENGTH].partition("\n")[0]
        for number, line in enumerate(text.splitlines(), 1):
            start = line.find(self.query)
            if start >= 0:
                part = line[max(0, start - CONTEXT_LENGTH) : start + CONTEXT_LENGTH]
                self.add(path, number, part, heading)
            if self.truncated:
                return

    def add(self, path, line, preview, heading=""):
        self.matches.append({"path": path, "line": line, "preview": preview, "heading": heading})
        self.truncated = len(self.matches) == self.limit
