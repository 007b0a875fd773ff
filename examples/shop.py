"""A shop: what can be said of a program's names without running it? See ./vexa --help"""
import decimal
from collections.abc import Iterable as Many
from dataclasses import dataclass, field

type Prices = dict[str, decimal.Decimal]

TAX = 0.19
opened = False


@dataclass
class Item:
    name: str
    price: decimal.Decimal
    tags: list["Tag"] = field(default_factory=list)

    def describe(self, width=20):
        text = self.name.ljust(width)
        return f"{text} {self.price:>8}"


class Tag(str):
    pass


class Shop:
    def __init__(self, items: Many[Item], *, discount=None):
        self.items = {item.name: item for item in items}
        self.discount = discount or 0
        self.sold = []  # type: list[Item]

    def sell(self, name: str, count: int) -> decimal.Decimal:
        global opened
        opened = True
        item = self.items[name]
        if isinstance(count, float):
            raise TypeError(f"{count} of {item.name}?")
        for _ in range(count):
            self.sold.append(item)
        total = item.price * count
        total -= self.discount
        return total


def main():
    shop = Shop([Item("tea", decimal.Decimal("3.20"))])
    print(shop.sell("tea", 2), shop.items["tea"].describe())
    print(receipt(shop.sold))


def receipt(items):
    """No annotation says what the items are: the call above does."""
    return [item.describe() for item in items]


if __name__ == "__main__":
    main()
