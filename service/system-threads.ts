// The same few threads of the system decode pictures, read files and check passwords: pictures must not take them all.
// Their number counts from the first time that one is needed, so this comes before all other imports.
process.env.UV_THREADPOOL_SIZE ??= '16';
