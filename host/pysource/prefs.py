"""The keys of the user's preferences, and their values."""
kAnalyzeFunctionCalls = "pysource.analyze-function-calls"

kDefaults = {kAnalyzeFunctionCalls: True}
