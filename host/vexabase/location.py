"""Where resources lie: files and everything else that has a URL."""
import weakref

_gLocations = weakref.WeakValueDictionary()


def CreateFromUrl(url):
    """The location of a URL. There is one object a URL, so that locations are compared by identity."""
    loc = _gLocations.get(url)
    return loc if loc is not None else _gLocations.setdefault(url, CResourceLocation(url))


class CResourceLocation:
    """Made by CreateFromUrl only."""
    __slots__ = ("fUrl", "__weakref__")

    def __init__(self, url):
        self.fUrl = url

    def __lt__(self, other):
        return self.fUrl < other.fUrl if isinstance(other, CResourceLocation) else NotImplemented

    def __str__(self):
        return self.fUrl

    def __repr__(self):
        return f"CreateFromUrl({self.fUrl!r})"

    def __reduce__(self):
        return CreateFromUrl, (self.fUrl,)
