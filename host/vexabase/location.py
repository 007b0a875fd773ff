"""Where resources lie: files, and everything else that has a URL."""
import errno
import functools
import os
import re
import time
import weakref

kFileScheme = "file:"
kStandInTime = 2.0  # times up to 1.0 have meanings of their own
kEarliestTime = 3.0  # of a file, though images that are built reproducibly say 0
kClockTick = 0.02  # file systems take their times from a clock that may be this coarse
kSizesTold = 1 << 16  # apart by the fraction of a second, where the times of files have none

# The answers of a file system that mean that there is no such file for us. Any other, as of a lost connection, tells nothing.
kGone = errno.ENOENT, errno.ENOTDIR, errno.EISDIR, errno.ENXIO, errno.ELOOP, errno.ENAMETOOLONG, errno.EACCES, errno.EPERM

kToEscape = re.compile("[%\udc80-\udcff]")  # a name may hold bytes that are no UTF-8; the URLs in records must not
kEscape = re.compile("%(25|[89A-F][0-9A-F])")

_gLocations = weakref.WeakValueDictionary()
_gIsStandIn = None
_gIsProjectAway = None


def CreateFromUrl(url):
    """The location of a URL. There is one object a URL, so that locations are compared by identity."""
    loc = _gLocations.get(url)
    if loc is None:
        loc = _gLocations[url] = (CLocalFileLocation if url.startswith(kFileScheme) else CResourceLocation)(url)
    return loc


def CreateFromFilename(filename):
    """The location of an absolute, normalized path."""
    return CreateFromUrl(kFileScheme + Escape(filename))


def Escape(name):
    return kToEscape.sub(lambda found: f"%{os.fsencode(found[0])[0]:02X}", name)


def _Unescape(name):
    return kEscape.sub(lambda found: os.fsdecode(bytes.fromhex(found[1])), name) if "%" in name else name


def IsOutOfReach(error):
    """Whether a file can't be asked for now, which doesn't mean that it's gone."""
    return isinstance(error, OSError) and (error.errno not in kGone or _gIsProjectAway is not None and _gIsProjectAway())


@functools.cache
def _HasChangeTimes(device):
    """KDE's network folders give the time at which they last looked, so that every file would seem to change all the time."""
    place = f" {os.major(device)}:{os.minor(device)} "
    try:
        with open("/proc/self/mountinfo", errors="replace") as mounts:
            return not any(place in line and " fuse.kio-fuse " in line for line in mounts)
    except OSError:
        return True


def SetPresenceTests(is_stand_in, is_project_away):
    """Says who knows which missing files count as present: those that stand in for a module without source, and any of them
    while the project is away."""
    global _gIsStandIn, _gIsProjectAway
    _gIsStandIn, _gIsProjectAway = is_stand_in, is_project_away


def GetLocalName(loc):
    return loc.fUrl.rpartition("/")[2]


def IsAsyncInspectLocation(loc):
    """Only remote locations are, and there are none."""
    return False


def _WaitForInspectMultiple(locations, callback, force=False):
    callback(False)


class CResourceLocation:
    """Made by CreateFromUrl only."""
    __slots__ = ("fUrl", "__weakref__")

    def __init__(self, url):
        self.fUrl = url

    @property
    def fName(self):
        return GetLocalName(self)

    def IsReady(self):
        return True

    def __lt__(self, other):
        return self.fUrl < other.fUrl if isinstance(other, CResourceLocation) else NotImplemented

    def __str__(self):
        return self.fUrl

    def __repr__(self):
        return f"CreateFromUrl({self.fUrl!r})"

    def __reduce__(self):
        return CreateFromUrl, (self.fUrl,)


class CLocalFileLocation(CResourceLocation):
    """A file or folder of this machine, whether or not it exists."""
    __slots__ = ("fFilename", "_fLastTime")

    def __init__(self, url):
        super().__init__(url)
        self.fFilename = _Unescape(url[len(kFileScheme):])
        self._fLastTime = 0.0  # that could be asked for

    def GetParentDir(self, resolve=True):
        folder = os.path.dirname(self.fFilename)
        return CreateFromFilename(folder) if folder != self.fFilename else None

    def DoesResourceExist(self):
        try:
            os.stat(self.fFilename)
        except (OSError, ValueError) as error:
            return self.IsStandIn() or IsOutOfReach(error)
        return True

    def IsStandIn(self):
        return _gIsStandIn is not None and _gIsStandIn(self)

    def GetLastModificationTime(self):
        """A time that no other content of the file has had or will have; 0 without a file.

        The modification time alone can be set to anything. And a file that has only just been written could be written
        again within the same tick of the clock, so that tick is waited out.
        """
        for _ in range(5):
            try:
                status = os.stat(self.fFilename)
            except (OSError, ValueError) as error:
                if self.IsStandIn():
                    self._fLastTime = kStandInTime
                elif not IsOutOfReach(error):
                    self._fLastTime = 0.0
                return self._fLastTime
            changed = status.st_ctime if _HasChangeTimes(status.st_dev) else status.st_mtime
            age = time.time() - changed
            if not 0 <= age < kClockTick:
                break
            time.sleep(kClockTick - age)
        latest = max(status.st_mtime, changed, kEarliestTime)
        if latest % 1 == 0:  # within a whole second only the size tells that it was written again
            latest += status.st_size % kSizesTold / kSizesTold
        self._fLastTime = latest
        return latest


class CRemoteFileLocation(CResourceLocation):
    """A file on another machine. This host makes none."""
    __slots__ = ()


class CMappedFileLocation(CResourceLocation):
    """A file in a container. This host makes none."""
    __slots__ = ()
