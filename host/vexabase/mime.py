"""Kinds of file."""
kPythonMimeType = "text/x-python"
kAnalyzableMimeTypes = frozenset({kPythonMimeType})
kPythonSuffixes = (".py", ".pyi", ".pyw")


def GetMimeType(name):
    """Goes by the name alone; None for what isn't known."""
    return kPythonMimeType if name.endswith(kPythonSuffixes) else None
