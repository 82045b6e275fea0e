/** The folder in which several people share the drawing in front. */
export interface ReviewFolder {
  /** Any file of the folder, null for one that isn't there or is larger. Only folders picked in the browser have it. */
  readBytes?(name: string, maxBytes: number): Promise<Uint8Array | null>;
}

/** Filled by the shared review while one runs. */
export const reviewHooks: { folder?: () => ReviewFolder | null } = {};

export function sharedReviewFolder(): ReviewFolder | null {
  return reviewHooks.folder?.() ?? null;
}
