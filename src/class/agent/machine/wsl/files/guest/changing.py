"""Changes a file in one step, wholly or not at all. What may be the person's own is never removed."""

import base64
import contextlib
import ctypes
import os
import posixpath
import signal
import stat
import time
import urllib.parse

from inspection import has_old, read_expected, read_old
from pinned_folder import FileFailure, Pin, error_code, node_of, require
from reading import MAX_WHOLE_BYTES, digest_of, file_version, read_at, state_of

RENAME_NOREPLACE = 1
RENAME_EXCHANGE = 2


class Progress:
    """How far a change has come. The host can stop it only before it begins."""

    # True once the person's files hold the change.
    changed = False
    is_wanted = True

    def heed_stop(self):
        """Notes a request to stop. The supervisor kills this process a little later."""
        signal.signal(signal.SIGRTMIN, lambda *_: setattr(self, "is_wanted", False))

    def begin(self):
        """From here on, the change is carried through."""
        require(self.is_wanted, "LOCAL_AGENT_CANCELLED")


def rename_at(source, name, target, new_name, flags):
    try:
        rename = ctypes.CDLL(None, use_errno=True).renameat2
    except AttributeError:
        raise FileFailure("LOCAL_AGENT_CAPABILITY_UNAVAILABLE") from None
    if rename(source.handle, os.fsencode(name), target.handle, os.fsencode(new_name), flags) != 0:
        number = ctypes.get_errno()
        raise OSError(number, os.strerror(number))


def stage(folder, name, data, like=None):
    """Writes a whole new file, with the owner and the rights of another one."""
    handle = os.open(name, os.O_RDWR | os.O_CREAT | os.O_EXCL | os.O_NOFOLLOW, 0o600, dir_fd=folder.handle)
    created = os.fstat(handle)
    try:
        write_all(handle, data)
        if like:
            if (created.st_uid, created.st_gid) != (like.st_uid, like.st_gid):
                os.fchown(handle, like.st_uid, like.st_gid)
            # Set after the owner, because changing the owner takes some rights away.
            os.fchmod(handle, stat.S_IMODE(like.st_mode))
        os.fsync(handle)
        return os.fstat(handle)
    except BaseException:
        remove_owned(folder, name, created)
        raise
    finally:
        os.close(handle)


def write_all(handle, data):
    rest = memoryview(data)
    while rest:
        rest = rest[os.write(handle, rest) :]


def remove_owned(folder, name, status):
    try:
        named = folder.look(name)
    except FileNotFoundError:
        return
    require_same(named, status)
    os.unlink(name, dir_fd=folder.handle)
    folder.sync()


def require_same(named, status):
    is_same = (named.st_dev, named.st_ino) == (status.st_dev, status.st_ino)
    require(is_same, "LOCAL_AGENT_RESULT_UNKNOWN")


class Staged:
    """A new file that is removed at the end, unless it has become part of a change."""

    def __init__(self, progress, folder, name, data, like=None):
        self.progress = progress
        self.folder = folder
        self.name = name
        self.data = data
        self.status = stage(folder, name, data, like)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        if not self.progress.changed:
            remove_owned(self.folder, self.name, self.status)

    def confirm(self, name):
        """Gives the file's status. Fails unless the file has this name and its whole content."""
        status, data = read_at(self.folder, name, whole=True)
        require_same(status, self.status)
        require(data == self.data, "LOCAL_AGENT_RESULT_UNKNOWN")
        return status


def copy_attributes(folder, source, target, source_status, target_status):
    """Copies all extended attributes, which include access lists and security labels."""
    with open_as(folder, source, source_status) as old, open_as(folder, target, target_status) as new:
        wanted = {name: os.getxattr(old, name) for name in os.listxattr(old)}
        present = {name: os.getxattr(new, name) for name in os.listxattr(new)}
        for name in present.keys() - wanted.keys():
            os.removexattr(new, name)
        for name, value in wanted.items():
            # Some attributes can't be set, not even to the value that they have.
            if present.get(name) != value:
                os.setxattr(new, name, value)
        os.fsync(new)


@contextlib.contextmanager
def open_as(folder, name, status):
    handle = os.open(name, os.O_RDONLY | os.O_NOFOLLOW | os.O_NONBLOCK, dir_fd=folder.handle)
    try:
        require(node_of(os.fstat(handle)) == node_of(status))
        yield handle
    finally:
        os.close(handle)


def temporary_name(request):
    return ".kv-agent-{}.tmp".format(request["nonce"])


def mutate(folder, name, path, operation, request, progress, home):
    progress.heed_stop()
    if operation == "create":
        return create(folder, name, path, request, progress)
    old = read_expected(folder, name, path, request)
    if operation == "delete":
        return trash(folder, name, path, old, request, progress, home)
    if operation == "rollback" and not has_old(request):
        return remove_new(folder, name, path, old[0], progress)
    if operation == "rollback":
        installed, data = replace(folder, name, path, old, read_old(request), request, progress)
        return describe_change("rolled_back", path, installed, data)
    return write(folder, name, path, old, request, progress)


def describe_change(status, path, installed, data):
    version = file_version(path, installed)
    return {"status": status, "path": path, "version": version, "sha256": digest_of(data)}


def create(folder, name, path, request, progress):
    folder.check()
    progress.begin()
    data = base64.b64decode(request.get("contentBase64", ""))
    # A new file never replaces another one.
    with Staged(progress, folder, temporary_name(request) if data else name, data) as new:
        if data:
            rename_at(folder, new.name, folder, name, RENAME_NOREPLACE)
        progress.changed = True
        folder.sync()
        return describe_change("applied", path, new.confirm(name), data)


def remove_new(folder, name, path, status, progress):
    """Takes back the creation of a file, which has no old text."""
    progress.begin()
    remove_owned(folder, name, status)
    progress.changed = True
    return {"status": "rolled_back", "path": path}


def write(folder, name, path, old, request, progress):
    data = base64.b64decode(request["contentBase64"])
    require(len(data) <= MAX_WHOLE_BYTES and b"\0" not in data, "LOCAL_AGENT_INVALID_INPUT")
    installed, _ = replace(folder, name, path, old, data, request, progress)
    return describe_change("applied", path, installed, data)


def replace(folder, name, path, old, data, request, progress):
    """Exchanges the names of the old and the new file, so that the name always has a file."""
    status, old_data = old
    with Staged(progress, folder, temporary_name(request), data, status) as new:
        copy_attributes(folder, name, new.name, status, new.status)
        folder.sync()
        folder.check()
        now, _ = read_expected(folder, name, path, request)
        require(state_of(now) == state_of(status))

        progress.begin()
        rename_at(folder, new.name, folder, name, RENAME_EXCHANGE)
        progress.changed = True
        keep_others(folder, name, old, new)
        installed = new.confirm(name)
        folder.sync()
        # Syncing can take a while, in which somebody may have gone on writing.
        keep_others(folder, name, old, new)
        remove_owned(folder, new.name, status)
        return installed, data


def keep_others(folder, name, old, new):
    """Gives the name back to a file that somebody has saved or changed meanwhile."""
    if is_moved(folder, new.name, old):
        return
    new.confirm(name)
    rename_at(folder, new.name, folder, name, RENAME_EXCHANGE)
    new.progress.changed = False
    raise FileFailure()


def is_moved(folder, name, old):
    """Whether the old file has this name now. It was readable, so an unreadable file is another one."""
    try:
        status, data = read_at(folder, name, whole=True)
    except (OSError, FileFailure) as error:
        require(error_code(error) != "LOCAL_AGENT_RESULT_UNKNOWN", "LOCAL_AGENT_RESULT_UNKNOWN")
        return False
    return (moved_state_of(status), data) == (moved_state_of(old[0]), old[1])


def moved_state_of(status):
    """Leaves out the time of the last status change, which the move itself sets."""
    return node_of(status) + (status.st_mtime_ns, status.st_uid, status.st_gid)


def trash(folder, name, path, old, request, progress, home):
    status, _ = old
    new_name = request["nonce"]
    with contextlib.ExitStack() as held:
        files, info = hold_trash(held, home)
        require(files.status.st_dev == status.st_dev, "LOCAL_AGENT_CAPABILITY_UNAVAILABLE")
        held.enter_context(Staged(progress, info, new_name + ".trashinfo", describe_trashed(path)))
        info.sync()
        for pin in (folder, files, info):
            pin.check()
        now, _ = read_expected(folder, name, path, request)
        require(state_of(now) == state_of(status))

        progress.begin()
        rename_at(folder, name, files, new_name, RENAME_NOREPLACE)
        progress.changed = True
        if not is_moved(files, new_name, old):
            rename_at(files, new_name, folder, name, RENAME_NOREPLACE)
            progress.changed = False
            raise FileFailure()
        for pin in (folder, files, info):
            pin.check()
        files.sync()
        folder.sync()
    return {"status": "trashed", "path": path}


def hold_trash(held, home):
    """Uses only a trash that exists already and that nobody else can look into."""
    require(isinstance(home, str) and home.startswith("/"), "LOCAL_AGENT_CAPABILITY_UNAVAILABLE")
    path = posixpath.join(home, ".local/share/Trash")
    pins = [held.enter_context(Pin(folder)) for folder in (path, path + "/files", path + "/info")]
    for pin in pins:
        is_private = pin.status.st_uid == os.getuid() and not pin.status.st_mode & 0o077
        require(is_private, "LOCAL_AGENT_CAPABILITY_UNAVAILABLE")
    return pins[1:]


def describe_trashed(path):
    # Python 3.6 would escape the tilde, too.
    escaped = urllib.parse.quote(os.fsencode(path), safe="/~")
    now = time.strftime("%Y-%m-%dT%H:%M:%S")
    return "[Trash Info]\nPath={}\nDeletionDate={}\n".format(escaped, now).encode()
