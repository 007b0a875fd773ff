"""Qt's main loop."""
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


_gPump = None


def OnMainThread():
    """Whether this is the thread of the application; without an application none is."""
    app = QtCore.QCoreApplication.instance()
    return app is not None and QtCore.QThread.currentThread() == app.thread()


def RunLaterOnMainThread(function):
    global _gPump
    if _gPump is None:
        _gPump = _CPump(QtCore.QCoreApplication.instance().thread())
    _gPump.fCall.emit(function)
