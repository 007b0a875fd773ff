"""Small helpers about the language itself."""


def isbasestring(o):
    return isinstance(o, (str, bytes))
