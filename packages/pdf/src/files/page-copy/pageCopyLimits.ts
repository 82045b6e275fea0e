export const PAGE_COPY_LIMITS = {
  /** Objects that one copier numbers. */
  maxObjects: 400_000,
  /** Object text that one copier writes. */
  maxTextBytes: 268_435_456,
  /** Stream data that one copier carries. */
  maxStreamBytes: 4_294_967_296,
  /** The first read of an object. */
  headBytes: 65_536,
  /** Text that a writer gathers before it makes bytes of it. */
  window: 16_777_216,
  /** Levels of a page tree. */
  maxDepth: 32,
  /** A page tree may have twice as many nodes. */
  maxPages: 50_000,
} as const;
