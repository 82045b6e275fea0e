/** Beyond any of these the clean-up keeps what it would have removed. */
export const CLEANUP_LIMITS = {
  /** Forms that are opened while names are followed through those that share the page's resources. */
  maxForms: 200,
  maxDepth: 8,
  maxFormBytes: 8 * 1024 * 1024,
  /** Appearances and patterns that may use a name of the page. */
  maxUsers: 1000,
  /** Objects of one page that may be deleted. */
  maxRefs: 2000,
  /** Values that are visited to find those objects. */
  walkSteps: 200_000,
  /** Values that are visited to find out what a document still uses: for one page, and for many at once. */
  reachSteps: 5_000_000,
  sharedReachSteps: 40_000_000,
  /** The largest object number for which that is done for one page alone. */
  maxObjectNumber: 200_000,
} as const;
