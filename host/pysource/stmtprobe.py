"""Questions about logical lines."""


def TextFromTokens(logical):
    """The source text of a logical line; one that was made without it is put together from its tokens."""
    text = getattr(logical, "fLineText", None)
    if text is not None:
        return text
    return " ".join(tok for tok in logical.fToks if tok)
