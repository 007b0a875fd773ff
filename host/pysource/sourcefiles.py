"""Source files on disk. In memory a text has "\\n" as its only line end."""
import codecs
import errno
import os
import re
import stat

kCodingLine = re.compile(rb"(?:[ \t\f]*(?:#[^\r\n]*)?(?:\r\n?|\n))??[ \t\f]*#[^\r\n]*?coding[:=][ \t]*([-\w.]+)")
kLineEnd = re.compile(rb"\r\n?|\n")


def NormalizeLineEnds(text):
    return text.replace("\r\n", "\n").replace("\r", "\n") if "\r" in text else text


def ReadSource(path):
    """Raises OSError for what can't be read, ValueError for what is no text. Bad bytes are replaced."""
    data = _ReadBytes(path)
    if b"\0" in data:
        raise ValueError(f"Not a source file: {path!r}")
    return NormalizeLineEnds(data.decode(_FindEncoding(data), "replace"))


def WriteSource(path, text):
    """Keeps the file's encoding, line ends and mode. The file is replaced in one step, or stays as it was."""
    path = os.path.realpath(path)
    try:
        old, mode = _ReadBytes(path), stat.S_IMODE(os.stat(path).st_mode)
        if not os.access(path, os.W_OK):
            raise PermissionError(errno.EACCES, os.strerror(errno.EACCES), path)
    except FileNotFoundError:
        old, mode = b"", None
        os.makedirs(os.path.dirname(path), exist_ok=True)
    line_end = found[0].decode() if (found := kLineEnd.search(old)) else "\n"
    encoding = "utf-8-sig" if old.startswith(codecs.BOM_UTF8) else _FindEncoding(text.encode(errors="replace"))
    try:
        data = text.replace("\n", line_end).encode(encoding)
    except UnicodeError as error:
        raise ValueError(f"The text can't be written as {encoding}: {path!r}") from error
    _Replace(path, data, mode)


def _ReadBytes(path):
    with open(path, "rb", buffering=0, opener=lambda name, flags: os.open(name, flags | os.O_NONBLOCK)) as file:
        if not stat.S_ISREG(os.fstat(file.fileno()).st_mode):  # reading a pipe might never end
            raise ValueError(f"Not a source file: {path!r}")
        return file.readall()


def _FindEncoding(data):
    if data.startswith(codecs.BOM_UTF8):
        return "utf-8-sig"
    if found := kCodingLine.match(data):
        try:
            if found[0].decode(found[1].decode(), "replace").endswith(found[1].decode()):  # it must read its own name
                return found[1].decode()
        except (LookupError, ValueError):
            pass
    return "utf-8"


def _Replace(path, data, mode):
    draft = os.path.join(os.path.dirname(path), f".saving-{os.urandom(6).hex()}")
    descriptor = os.open(draft, os.O_WRONLY | os.O_CREAT | os.O_EXCL, 0o666 if mode is None else 0o600)
    try:
        with open(descriptor, "wb") as file:
            file.write(data)
            file.flush()
            if mode is not None:
                os.fchmod(descriptor, mode)
            os.fsync(descriptor)
        os.replace(draft, path)
    except BaseException:
        os.unlink(draft)
        raise
