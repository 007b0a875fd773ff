"""The main loop's scheduler."""
import pytest

from vexabase import timeout
from vexabase.destroyable import CDestroyable


@pytest.fixture(autouse=True)
def empty_scheduler():
    timeout.Clear()
    yield
    timeout.Clear()


def test_a_pass_runs_due_timers_and_then_each_idle_callback_by_priority():
    ran = []
    timeout.idle_add(lambda: ran.append("low"), priority=timeout.PRIORITY_LOW_IDLE)
    timeout.idle_add(lambda: ran.append("again") or True)
    timeout.timeout_add(0, lambda: ran.append("due"))
    timeout.timeout_add(3_600_000, lambda: ran.append("not due"))
    timeout.RunOnce()
    timeout.RunOnce()
    assert ran == ["due", "again", "low", "again"]


def test_a_callback_ends_when_it_raises_is_removed_or_loses_its_owner(caplog):
    owner, ran = CDestroyable(), []

    def remove_both():
        timeout.idle_remove(own_tag)
        timeout.idle_remove(later_tag)
        owner.destroy()
        return True

    timeout.idle_add(lambda: 1 / 0)
    own_tag = timeout.idle_add(remove_both)
    later_tag = timeout.idle_add(lambda: ran.append("removed"))
    timeout.idle_add_while_alive(lambda: ran.append("orphan"), owner)
    timeout.RunOnce()
    assert (ran, timeout.HasIdleCallbacks(), "ZeroDivisionError" in caplog.text) == ([], False, True)
