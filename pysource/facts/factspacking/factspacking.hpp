// Facts as compact bytes, and as the rows that travel to the database and back.
//
// Texts are cut into tokens and written as the tokens' numbers. A record's tokens lie in the table of its file, so
// equal facts give equal bytes for as long as the table lives; dependencies carry a table of their own.
#pragma once

#include "pysource/facts/factspacking/serializer.hpp"
#include "pysource/facts/factspacking/tokens.hpp"
