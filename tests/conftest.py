from interpreters import interpreters


def pytest_terminal_summary(terminalreporter):
    """The debugger's modules are tried in every interpreter that the machine has: says which those were."""
    if any("test_tracer" in report.nodeid for report in terminalreporter.stats.get("passed", [])):
        terminalreporter.write_line("debugger tried in CPython " + ", ".join(interpreters()))
