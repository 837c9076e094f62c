"""Reads files, and only the very file that was looked at."""

import hashlib
import os
import posixpath
import re
import stat

from file_limits import MAX_WHOLE_BYTES
from pinned_folder import Pin, fingerprint, node_of, require, valid_path
from secret_paths import PRIVATE_PATH, SECRET_PATH

PIECE_BYTES = 65536
MAX_FILE_BYTES = 2**40

# The host uses the same patterns, and passes them in.
SECRET = re.compile(SECRET_PATH)
PRIVATE = re.compile(PRIVATE_PATH)


def sensitive(path):
    return holds_only_secrets(path) or bool(PRIVATE.search(key_of(path)))


def holds_only_secrets(path):
    """Whether a folder holds nothing but secrets, so that a search skips it."""
    return bool(SECRET.search(key_of(path)))


def key_of(path):
    return path.replace("\\", "/").lower()


def digest_of(data):
    return hashlib.sha256(data).hexdigest()


def state_of(status):
    return node_of(status) + (status.st_size, status.st_mtime_ns, status.st_ctime_ns, status.st_nlink)


def file_version(path, status):
    return fingerprint(path, *state_of(status)[:-1])


def is_longer(now, before):
    """Whether this is the same file, and has more bytes than before."""
    return node_of(now) == node_of(before) and now.st_size > before.st_size


def read_at(folder, name, offset=0, limit=MAX_WHOLE_BYTES, whole=False, may_grow=False):
    """Gives a file's status and a part of it. Fails when somebody changes or replaces it meanwhile.

    With `may_grow` the file may become longer, as a log does all the time.
    """

    def require_same(now, before):
        require(state_of(now) == state_of(before) or (may_grow and is_longer(now, before)))

    folder.check()
    before = folder.look(name)
    require(stat.S_ISREG(before.st_mode))
    handle = os.open(name, os.O_RDONLY | os.O_NOFOLLOW | os.O_NONBLOCK, dir_fd=folder.handle)
    try:
        opened = os.fstat(handle)
        require_same(opened, before)
        is_supported = opened.st_nlink == 1 and opened.st_size <= (MAX_WHOLE_BYTES if whole else MAX_FILE_BYTES)
        require(is_supported, "LOCAL_AGENT_CAPABILITY_UNAVAILABLE")
        length = max(0, opened.st_size - offset)
        data = read_bytes(handle, offset, length if whole else min(length, limit))
        require_same(os.fstat(handle), opened)
        require_same(folder.look(name), before)
        folder.check()
    finally:
        os.close(handle)
    return opened, data


def read_bytes(handle, offset, length):
    data = bytearray()
    while len(data) < length:
        piece = os.pread(handle, min(PIECE_BYTES, length - len(data)), offset + len(data))
        require(piece)
        data += piece
    return bytes(data)


def read_path(path):
    """Reads a whole file other than the one that the request is about."""
    require(not sensitive(valid_path(path)), "LOCAL_AGENT_DIRECTORY_INVALID")
    with Pin(posixpath.dirname(path)) as folder:
        return read_at(folder, posixpath.basename(path), whole=True)
