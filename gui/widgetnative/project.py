"""The generator's view of this project: classes of Qt objects, described on top of PyQt6's own descriptions."""
import pathlib

import PyQt6
from sipbuild import Project
from sipbuild.plugin.pyqt_plugin import PyQtPlugin


class WidgetNative(Project):
    def __init__(self, **options):
        super().__init__(**options)
        self.plugins = [PyQtPlugin(6)]
        self.sip_include_dirs = [str(pathlib.Path(PyQt6.__file__).parent / "bindings")]
