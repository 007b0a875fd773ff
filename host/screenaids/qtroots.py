"""The bases of the user interface's classes."""
from PyQt6.QtCore import QObject
