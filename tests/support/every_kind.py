"""A small project that gives every module of the analysis something to do: lib.py and main.py."""
LIB = '''\
import enum
from typing import Generic, NamedTuple, TypedDict, TypeVar, overload
__all__ = ["Box", "Colour"] + ["Point", "Row", "pick", "untyped"]
T = TypeVar("T")
class Box(Generic[T]):
    def __init__(self, item: T):
        self.item = item
    @property
    def both(self) -> tuple[T, int]: ...
class Colour(enum.Enum):
    red = 1
class Point(NamedTuple):
    x: float
class Row(TypedDict):
    key: str
@overload
def pick(a: int) -> str: ...
@overload
def pick(a: str) -> Point | None: ...
def untyped(a):
    return a
'''
MAIN = '''\
from lib import *
type Rows = list[Row]
rows: Rows
box = Box(untyped("a"))
box.extra = circle = circle.x
'''
