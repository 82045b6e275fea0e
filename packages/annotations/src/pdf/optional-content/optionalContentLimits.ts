export const OPTIONAL_CONTENT_LIMITS = Object.freeze({
  /** Nested visibility expressions. */
  depth: 16,
  /** Nodes read per membership. */
  nodes: 1000,
  /** Layers of one membership. */
  idsPerOcmd: 1000,
  /** Nodes read per file. */
  perFile: 1_000_000,
});
