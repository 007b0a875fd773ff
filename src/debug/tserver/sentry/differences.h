// eventsentry and eventsentrygen are one model with two faces: the files of this folder are compiled once for each, and
// this is the list of what they do differently. Where a whole task is done in another way, each module has a file for
// it in its own folder:
//
//   log.cpp          where lines of the log go, and what becomes of failures
//   pathnames.cpp    canonical pathnames: the debugger's shared library, or a manager that Python can see
//   thread_end.cpp   how a thread's state goes away with its thread
//   module.cpp       the module object, and the functions that only one of them has
#pragma once

#if !defined(EVENTSENTRYGEN)
#define EVENTSENTRYGEN 0
#endif

#if EVENTSENTRYGEN
#define MODULE_NAME "eventsentrygen"
#else
#define MODULE_NAME "eventsentry"
#endif

template <typename T>
consteval T Either(T eventsentry, T eventsentrygen) {
  return EVENTSENTRYGEN ? eventsentrygen : eventsentry;
}

// clang-format off
// --- failures                                                 eventsentry  eventsentrygen
// Every operation that a failure passes through names itself in the log.
constexpr bool kFailuresAreLogged                     = Either(true,        false);
// An event's failure is reported to the debug server, or raised in the program.
constexpr bool kCallbackNeverRaises                   = Either(true,        false);
constexpr bool kArgumentTypesAreTested                = Either(false,       true);
// Constructors, and functions whose argument errors aren't logged, have them in the interpreter's words.
constexpr bool kInterpreterCountsArguments            = Either(true,        false);
constexpr bool kFieldTypesAreTested                   = Either(true,        false);  // of flags and numbers
constexpr bool kDeletedRegistriesAreMadeAnew          = Either(true,        false);

// --- events
// The first argument of an event may be something else than code, which is then switched off.
constexpr bool kOtherThanCodeIsDisabled               = Either(true,        false);
// The debug policy of a thread is asked for at its first event, or filled in by the server.
constexpr bool kEventsAskForPolicy                    = Either(true,        false);
constexpr bool kLineWithoutNumberIsQuiet              = Either(false,       true);
constexpr bool kErrnoIsKept                           = Either(true,        false);
constexpr bool kKeywordsArePassedOn                   = Either(true,        false);

// --- Python's view of classes
constexpr bool kInternalsAreShown                     = Either(false,       true);  // functions under #if, too
constexpr bool kModuleIsShown                         = Either(true,        false);  // as attribute of some objects
constexpr bool kKeywordsReachConstructors             = Either(false,       true);
constexpr bool kInitGivesZero                         = Either(false,       true);
constexpr bool kFindThreadNameGivesZero               = Either(true,        false);
constexpr bool kClassesAreSubclassable                = Either(true,        false);
constexpr bool kClassesAreCollected                   = Either(false,       true);  // and take weak references
constexpr bool kClassesHaveFinalAttributes            = Either(false,       true);  // by a metaclass for each
constexpr bool kMethodsAreNamedWithClass              = Either(false,       true);
constexpr const char* kNoDoc                          = Either<const char*>(nullptr, "");
constexpr const char* kPerFileDict                    = Either("_fPerFilesDict", "_fPerFileDict");

// --- frames and files
constexpr const char* kFrozenPrefix                   = Either("<frozen",   "<frozen ");
constexpr bool kCodeOfFrameIsSearched                 = Either(false,       true);  // up to 100 frames further out
constexpr bool kIsInternalFrameMakesState             = Either(true,        false);
constexpr bool kCodeIsTestedAtOnce                    = Either(true,        false);  // else the first use of it fails
constexpr bool kFrameCountsHave32Bits                 = Either(true,        false);
constexpr bool kEmptySlotMeansUnknown                 = Either(false,       true);  // else the registry is asked, too
constexpr bool kOptimizedNamesArePruned               = Either(false,       true);  // ".pyo"
constexpr int  kLongestNameNotPruned                  = Either(4,           0);     // ".pyc" itself stays as it is

// --- threads
constexpr bool kThreadFlagsAreNumbers                 = Either(true,        false);
constexpr bool kOwnIdIsLookedUpInSlot                 = Either(true,        false);  // else only None is
