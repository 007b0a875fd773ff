"""What is known of files besides their content."""
from vexabase import mime


class CFileFlagKeeper:
    def GetMultipleProbableMimeTypes(self, types_by_loc):
        """Fills in the value of each key."""
        for loc in types_by_loc:
            types_by_loc[loc] = mime.GetMimeType(loc.fUrl)


def GetFileFlagKeeper():
    return CFileFlagKeeper()
