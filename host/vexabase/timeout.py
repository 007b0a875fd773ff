"""Callbacks of the main loop."""
from vexabase.destroyable import NoArgCallback
