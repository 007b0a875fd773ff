"""Small helpers about the language itself."""

long = int


def isbasestring(o):
    return isinstance(o, (str, bytes))
