"""Source files on disk. In memory a text has "\\n" as its only line end."""
import codecs
import contextlib
import errno
import os
import re
import stat

kCodingLine = re.compile(rb"(?:[ \t\f]*(?:#[^\r\n]*)?(?:\r\n?|\n))??[ \t\f]*#[^\r\n]*?coding[:=][ \t]*([-\w.]+)")
kLineEnd = re.compile(rb"\r\n?|\n")
kMaxSize = 1 << 28
kMaxUntold = 1 << 20  # of a file that has no size, as those in /proc, some of which never end
kMaxInPassing = 1 << 18  # what is larger came with a repository to hold us up, or tells nothing that is sought
kUnsupported = errno.EINVAL, errno.ENOSYS, errno.ENOTTY, errno.EOPNOTSUPP  # by the file system
# Why a file that can be written can't be replaced: its folder is another's, or its owner is, or it is mounted by itself.
kNotReplaceable = errno.EACCES, errno.EPERM, errno.EROFS, errno.EBUSY, errno.EXDEV, *kUnsupported


def NormalizeLineEnds(text):
    return text.replace("\r\n", "\n").replace("\r", "\n") if "\r" in text else text


def ReadSource(path):
    """Raises OSError for what can't be read, ValueError for what is no text. Bad bytes are replaced."""
    data = _ReadBytes(path)
    if b"\0" in data:
        raise _NotSource(path)
    return _Decode(data)


def ReadIfThere(path):
    """The text of what may also be missing, no text or too large to be read in passing: it has none then."""
    try:
        return ReadSource(path) if os.path.getsize(path) <= kMaxInPassing else ""
    except (OSError, ValueError):
        return ""


def WriteSource(path, text):
    """Keeps the file's encoding, line ends, owner, mode and attributes. The file is replaced in one step, or stays as it was.

    One that can't be replaced is written in place.
    """
    path = os.path.realpath(path)
    try:
        old, status = _ReadBytes(path), os.stat(path)
        if not os.access(path, os.W_OK):
            raise PermissionError(errno.EACCES, os.strerror(errno.EACCES), path)
    except FileNotFoundError:
        old, status = b"", None
        os.makedirs(os.path.dirname(path), exist_ok=True)
    line_end = found[0].decode() if (found := kLineEnd.search(old)) else "\n"
    encoding = "utf-8-sig" if old.startswith(codecs.BOM_UTF8) else _FindEncoding(text.encode(errors="replace"))
    data = _Encode(text, encoding, line_end)
    if data is None:
        raise ValueError(f"The text can't be written as {encoding}: {path!r}")
    try:
        _Replace(path, data, status)
    except OSError as error:
        if status is None or error.errno not in kNotReplaceable:
            raise
        try:
            _Overwrite(path, data)
        except OSError:
            with contextlib.suppress(OSError):
                _Overwrite(path, old)
            raise


def _ReadBytes(path):
    with open(path, "rb", opener=lambda name, flags: os.open(name, flags | os.O_NONBLOCK)) as file:
        status, data = os.fstat(file.fileno()), None
        if stat.S_ISREG(status.st_mode) and status.st_size <= kMaxSize:  # reading a pipe might never end
            data = file.read(-1 if status.st_size else kMaxUntold)
    if data is None:  # the kernel's log gives that when it has nothing new
        raise _NotSource(path)
    return data


def _NotSource(path):
    return ValueError(f"Not a source file: {path!r}")


def _Decode(data):
    return NormalizeLineEnds(data.decode(_FindEncoding(data), "replace"))


def _Encode(text, encoding, line_end):
    """None when it wouldn't be read as it was typed: some codings write even the line that names them in other bytes."""
    try:
        data = text.replace("\n", line_end).encode(encoding)
    except UnicodeError:
        return None
    holds = _Decode(data) == text and b"\0" not in data and data.count(line_end.encode()) == text.count("\n")
    return data if holds else None


def _FindEncoding(data):
    if data.startswith(codecs.BOM_UTF8):
        return "utf-8-sig"
    if found := kCodingLine.match(data):
        name = found[1].decode()
        try:
            # It must read its own name. Punycode, in which no interpreter takes sources, needs minutes for that.
            if codecs.lookup(name).name != "punycode" and found[0].decode(name, "replace").endswith(name):
                return name
        except (LookupError, ValueError):
            pass
    return "utf-8"


def _Replace(path, data, status):
    draft = os.path.join(os.path.dirname(path), f".saving-{os.urandom(6).hex()}")
    descriptor = os.open(draft, os.O_WRONLY | os.O_CREAT | os.O_EXCL, 0o666 if status is None else 0o600)
    try:
        with open(descriptor, "wb") as file:
            file.write(data)
            file.flush()
            if status is not None:
                # Also where they look the same: network folders of a desktop show each file as the user's, and refuse.
                os.fchown(descriptor, status.st_uid, status.st_gid)
                _CopyAttributes(path, descriptor)
                os.fchmod(descriptor, stat.S_IMODE(status.st_mode))
            _Sync(file)
        os.replace(draft, path)
    except BaseException:
        os.unlink(draft)
        raise


def _CopyAttributes(path, draft):
    """The access control list is one of them. A draft may have got another from its folder."""
    try:
        old, new = _ReadAttributes(path), _ReadAttributes(draft)
        for name in new.keys() - old:
            os.removexattr(draft, name)
        for name, value in old.items() - new.items():
            os.setxattr(draft, name, value)
    except OSError as error:  # whatever it is, they stay if the file does
        raise PermissionError(errno.EPERM, os.strerror(errno.EPERM), path) from error


def _ReadAttributes(file):
    try:
        names = os.listxattr(file)
    except OSError:  # the file system has none
        return {}
    return {name: os.getxattr(file, name) for name in names}


def _Overwrite(path, data):
    try:
        file = open(path, "r+b")
    except OSError as error:
        if error.errno != errno.EOPNOTSUPP:
            raise
        file = open(path, "wb")  # GNOME's network folders know no other way
    with file:
        file.write(data)
        if os.fstat(file.fileno()).st_size > len(data):  # KDE's refuse that for another user's file
            file.truncate()
        _Sync(file)


def _Sync(file):
    file.flush()
    try:
        os.fsync(file.fileno())
    except OSError as error:
        if error.errno not in kUnsupported:
            raise
