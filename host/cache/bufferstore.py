"""The editor's buffers."""
from vexautils import savable


class CBufferStore(savable.CSavable):
    """The unsaved text of a file. "text-modified" (buffer): what counts as the file's text has changed."""

    def __init__(self, loc):
        super().__init__(loc, ("text-modified",))
        self.fText = ""
        self.fLooksDifferent = False  # from the file, to its readers: they are owed

    def IsModified(self):
        """There is a buffer only from the first edit until it is saved or closed."""
        return True

    def AnnounceText(self):
        self.emit("text-modified", self)
