"""Questions about logical lines."""


def TextFromTokens(logical):
    """The source text of a logical line; one that was made without it is put together from its tokens."""
    if logical.fLineText is not None:
        return logical.fLineText
    return " ".join(tok for tok in logical.fToks if tok)
