"""Qt's main loop."""
import threading

from PyQt6 import QtCore


class _CPump(QtCore.QObject):
    fCall = QtCore.pyqtSignal(object)

    def __init__(self, thread):
        super().__init__()
        self.moveToThread(thread)
        self.fCall.connect(self._CB_Call, QtCore.Qt.ConnectionType.QueuedConnection)

    @QtCore.pyqtSlot(object)
    def _CB_Call(self, function):
        function()


_gMainThread = threading.main_thread().ident
_gPump = None


def OnMainThread():
    return threading.get_ident() == _gMainThread


def RunLaterOnMainThread(function):
    """Calls it from the main loop. A process that has no application has no loop either: there it runs at once."""
    global _gPump
    app = QtCore.QCoreApplication.instance()
    if app is None:
        return function()
    if _gPump is None:
        _gPump = _CPump(app.thread())
    _gPump.fCall.emit(function)
