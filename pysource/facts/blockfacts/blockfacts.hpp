// What scans have learned, scope by scope: the facts, the cache that holds and merges them, and caches of what is
// worked out from them.
//
// The states of facts, of which several can hold at once, and of scopes:
//
//               what it means                                         set by                ended by
//   registered  the index knows their key                             a lookup, a scan      trimming
//   held        it has them decoded, too                              a lookup, a scan      trimming
//   serialized  the store has them as a record                        a lookup, a scan      trimming, an edit
//   to write    their row is missing or older                         a scan                the write, a mark
//   set aside   trimmed, though nothing else has them                 trimming              a lookup, the write
//   unwatched   trimmed, while answers may still rest on them         trimming              a lookup, AnnounceUnwatched
//   incomplete  lines of their scope couldn't be parsed               their scan            their next scan
//   transient   they rest on text that no file has: never written     their scan, an edit   the save, their next scan
//   marked      their scan has to run again: they rest on what has    AddNeedsScanInfoKey   their next scan
//               changed, and are hidden from lookups
//   to refine   marked, but only as others have learned more: not     MarkToRefine          their next scan, an edit
//               hidden, as most often they are still right
//   spared      marked by an edit alone, so their row stays           QueueDeletion         ReviewSpared
//
//   to run      of a scope: it will be scanned again, as was asked    ScanAgain, its scan   its next scan
//   again       or as callers are awaited: more news costs no turn
//               once none is awaited any more
//   told anew   of a def: passed something else, so that what it      TellAnew, its scan    its next scan
//               passes on will be news, even if it is as before
#pragma once

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/facts/blockfacts/dependency_set.hpp"
#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/facts/blockfacts/scope_dependant_cache.hpp"
