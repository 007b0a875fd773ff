"""Links to other machines. This host has none, but the analysis modules import the name."""
