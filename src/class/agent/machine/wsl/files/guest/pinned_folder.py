"""Folders that are held from the root down, so that nobody can put others in their place unseen."""

import errno
import hashlib
import json
import os
import posixpath
import re

MAX_PATH_LENGTH = 32767
MAX_FOLDERS = 256
REFUSED = re.compile(r"[\x00-\x1f\x7f-\x9f\\]")
FOLDER_FLAGS = os.O_RDONLY | os.O_DIRECTORY | os.O_NOFOLLOW

CODES = {
    "LOCAL_AGENT_PERMISSION_DENIED": (errno.EACCES, errno.EPERM, errno.EROFS),
    "LOCAL_AGENT_FILE_CONFLICT": (errno.ENOENT, errno.ENOTDIR, errno.ELOOP, errno.EEXIST),
    "LOCAL_AGENT_CAPABILITY_UNAVAILABLE": (errno.EXDEV, errno.ENOSYS, errno.ENOTSUP, errno.EINVAL),
}


class FileFailure(Exception):
    def __init__(self, code="LOCAL_AGENT_FILE_CONFLICT"):
        super().__init__(code)
        self.code = code


def require(is_met, *code):
    if not is_met:
        raise FileFailure(*code)


def error_code(error):
    """Only this code of an error leaves the guest: the error's text can name anything."""
    if isinstance(error, FileFailure):
        return error.code
    number = error.errno if isinstance(error, OSError) else None
    known = [code for code, numbers in CODES.items() if number in numbers]
    return known[0] if known else "LOCAL_AGENT_INTERNAL_ERROR"


def valid_path(path):
    """Accepts only the normal form of a path, so that two texts never mean the same file."""
    is_valid = (
        isinstance(path, str)
        and path.startswith("/")
        and not path.startswith("//")
        and path == posixpath.normpath(path)
        and len(path) <= MAX_PATH_LENGTH
        and not REFUSED.search(path)
    )
    require(is_valid, "LOCAL_AGENT_DIRECTORY_INVALID")
    return path


def fingerprint(path, *numbers):
    text = json.dumps([path] + [str(number) for number in numbers], separators=(",", ":"), ensure_ascii=False)
    return hashlib.sha256(text.encode()).hexdigest()


def node_of(status):
    return status.st_dev, status.st_ino, status.st_mode


def folder_version(path, status):
    return fingerprint(path, *node_of(status))


class Pin:
    """Holds the folder at a path open, and all folders above it. The path must lead through no link."""

    def __init__(self, path):
        self.path = valid_path(path)
        self.handles = []
        self.links = []
        names = [name for name in path.split("/") if name]
        require(len(names) <= MAX_FOLDERS, "LOCAL_AGENT_LIMIT_EXCEEDED")
        try:
            self.handles.append(os.open("/", FOLDER_FLAGS))
            for name in names:
                self.enter(name)
            self.status = os.fstat(self.handle)
            self.check()
        except BaseException:
            self.close()
            raise

    @property
    def handle(self):
        return self.handles[-1]

    def enter(self, name):
        parent = self.handle
        self.handles.append(os.open(name, FOLDER_FLAGS, dir_fd=parent))
        self.links.append((parent, name, self.handle, node_of(os.fstat(self.handle))))

    def look(self, name):
        """The status of an entry. Links aren't followed."""
        return os.stat(name, dir_fd=self.handle, follow_symlinks=False)

    def names(self):
        """The names in the folder, unsorted. Listing a folder by its handle needs Python 3.7."""
        with os.scandir("/proc/self/fd/{}".format(self.handle)) as entries:
            for entry in entries:
                yield entry.name

    def check(self):
        for parent, name, handle, node in self.links:
            named = os.stat(name, dir_fd=parent, follow_symlinks=False)
            require(node_of(os.fstat(handle)) == node == node_of(named))

    def sync(self):
        os.fsync(self.handle)

    def close(self):
        is_closed = True
        while self.handles:
            try:
                os.close(self.handles.pop())
            except OSError:
                is_closed = False
        require(is_closed, "LOCAL_AGENT_RESULT_UNKNOWN")

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()
