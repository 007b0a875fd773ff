"""What fits nowhere else."""
import logging


def LogException():
    """Logs the exception being handled."""
    logging.exception("Unexpected exception")
