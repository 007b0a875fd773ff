"""Where the installation lies."""
import os

kInstallationDir = os.path.dirname(os.path.dirname(os.path.realpath(__file__)))


def GetVexaFilename(name):
    """The full path of a file given relative to the installation."""
    return os.path.join(kInstallationDir, name)
