// Node reads files in four threads. Each file on a share that hangs takes one for good, and without one left nothing can be
// read any more. The number counts only until the first file is read, which a module is itself: so this runs before it.
process.env.UV_THREADPOOL_SIZE ??= "32";
