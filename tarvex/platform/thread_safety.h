#pragma once

// How the code says which lock guards what. `make lint` has clang check it; other compilers see
// nothing. A class with a mutex of its own has it in tarvex/platform/mutex.h. An object that is its
// own lock (see tarvex/core/lockable_impl.h) names itself:
//
//    class Visitors : public System::LockableObjectImpl {
//    public:
//       void Add(const std::string& name) {
//          const System::Synchronized lock(this);
//          _names.push_back(name);
//          Trim();
//       }
//
//    private:
//       void Trim() TARVEX_REQUIRES(this);
//
//       std::vector<std::string> _names TARVEX_GUARDED_BY(this);
//    };
//
// The check follows one function at a time, and none through a constructor or destructor of the
// object. It knows a lock by the expression that names it, so use one expression for the lock and
// for the field. A lambda does not know what its maker holds: one that runs at once under the lock
// says so, as in `[&]() TARVEX_REQUIRES(this) { ... }`.
#ifdef __clang__
#define TARVEX_THREAD_SAFETY(attribute) __attribute__((attribute))
#else
#define TARVEX_THREAD_SAFETY(attribute)
#endif

// Fields: they are read and changed only with the lock; with a reader-writer lock held for reading,
// only read. PT means what a pointer leads to.
#define TARVEX_GUARDED_BY(lock) TARVEX_THREAD_SAFETY(guarded_by(lock))
#define TARVEX_PT_GUARDED_BY(lock) TARVEX_THREAD_SAFETY(pt_guarded_by(lock))

// Functions: the caller holds the lock (SHARED: at least for reading), or must not hold it.
#define TARVEX_REQUIRES(...) TARVEX_THREAD_SAFETY(requires_capability(__VA_ARGS__))
#define TARVEX_REQUIRES_SHARED(...) TARVEX_THREAD_SAFETY(requires_shared_capability(__VA_ARGS__))
#define TARVEX_EXCLUDES(...) TARVEX_THREAD_SAFETY(locks_excluded(__VA_ARGS__))

// Lock classes, what holds a lock for a scope, and their functions. Without an argument these mean
// the object itself, or the lock that it holds.
#define TARVEX_CAPABILITY(kind) TARVEX_THREAD_SAFETY(capability(kind))
#define TARVEX_SCOPED_CAPABILITY TARVEX_THREAD_SAFETY(scoped_lockable)
#define TARVEX_ACQUIRE(...) TARVEX_THREAD_SAFETY(acquire_capability(__VA_ARGS__))
#define TARVEX_ACQUIRE_SHARED(...) TARVEX_THREAD_SAFETY(acquire_shared_capability(__VA_ARGS__))
#define TARVEX_TRY_ACQUIRE(...) TARVEX_THREAD_SAFETY(try_acquire_capability(__VA_ARGS__))
#define TARVEX_TRY_ACQUIRE_SHARED(...) \
   TARVEX_THREAD_SAFETY(try_acquire_shared_capability(__VA_ARGS__))
#define TARVEX_RELEASE(...) TARVEX_THREAD_SAFETY(release_capability(__VA_ARGS__))
// Ends a hold of either kind.
#define TARVEX_RELEASE_ANY(...) TARVEX_THREAD_SAFETY(release_generic_capability(__VA_ARGS__))

// A function whose body is beyond the check. Say why.
#define TARVEX_UNCHECKED_LOCKS TARVEX_THREAD_SAFETY(no_thread_safety_analysis)
