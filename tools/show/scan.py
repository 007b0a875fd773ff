"""FOLDER: scans a project, and what it imports, into the database"""
import time

from show import common


def main(folder):
    begun = time.perf_counter()
    with common.open_folder(folder) as workspace:
        count = common.scan(workspace)
        database = workspace.fManager.fFactVault.fPath
    print(f"{count} files in {time.perf_counter() - begun:.2f} s, into {database}")
