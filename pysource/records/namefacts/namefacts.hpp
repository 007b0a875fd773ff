// The language in which the analysis remembers and answers: scopes, packed records about names, and answers of the
// inference engine.
#pragma once

#include "pysource/records/namefacts/constants.hpp"
#include "pysource/records/namefacts/disk_files.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"
#include "pysource/records/namefacts/record_kinds.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "pysource/records/namefacts/scope.hpp"
#include "pysource/records/namefacts/scope_names.hpp"
