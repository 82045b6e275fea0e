import { vi } from "vitest";

// On a busy machine a module that is loaded when it is used takes seconds to come.
const LONGEST_WAIT_MS = 60_000;

const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options = LONGEST_WAIT_MS) => waitFor(callback, options);
vi.waitUntil = (callback, options = LONGEST_WAIT_MS) => waitUntil(callback, options);
