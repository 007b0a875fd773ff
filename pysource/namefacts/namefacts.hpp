// The language in which the analysis remembers and answers: scopes, packed records about names, and answers of the
// inference engine.
#pragma once

#include "pysource/namefacts/constants.hpp"
#include "pysource/namefacts/disk_files.hpp"
#include "pysource/namefacts/expression_text.hpp"
#include "pysource/namefacts/fully_scoped_name.hpp"
#include "pysource/namefacts/location_prefixes.hpp"
#include "pysource/namefacts/record_kinds.hpp"
#include "pysource/namefacts/records.hpp"
#include "pysource/namefacts/resolved_info.hpp"
#include "pysource/namefacts/scope.hpp"
#include "pysource/namefacts/scope_names.hpp"
