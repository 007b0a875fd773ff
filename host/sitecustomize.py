"""Lets modules load while functions that they call are still being written: such a call fails only when it is made."""
import os
import sys

sys.setdlopenflags(os.RTLD_LAZY)
