const MiB = 1_048_576;

/** What a reader may cost. A caller may raise some of them. */
export const RANGED_READER_LIMITS = {
  /** Read at the file's end to find "startxref". */
  tailBytes: 4096,
  /** Cross-reference sections followed from the newest back. */
  maxSections: 32,
  maxXrefBytes: 16 * MiB,
  maxEntries: 500_000,
  /** Decoded data of all object streams together. */
  maxDecodedBytes: 64 * MiB,
  maxObjectBytes: 8 * MiB,
  /** Objects collected for one small file. */
  maxObjects: 4000,
  /** Fetched for one widget with what it reaches. */
  maxBytesPerWidget: 8 * MiB,
  /** Fetched in all, besides the file's end and its cross-reference data. */
  maxBytes: 32 * MiB,
  maxReads: 2000,
  /** Nesting followed from an object to what it reaches. */
  maxDepth: 32,
  /** Objects with at most this many bytes between them are read together. */
  mergeGap: 16_384,
  maxMergedBytes: MiB,
  maxMarkupPages: 32,
  /** Page tree nodes visited for one markup file. */
  maxPageNodes: 1024,
  maxAnnotsPerPage: 20_000,
  /** Newly fetched for one markup file. */
  maxMarkupBytes: 16 * MiB,
  /** Fetched for one annotation with what it reaches. */
  maxBytesPerMarkup: 262_144,
  /** Objects collected for one markup file. */
  maxMarkupObjects: 60_000,
  /** A larger appearance gets no placeholder in a markup file. */
  maxAppearanceBytes: 4 * MiB,
};

export type RangedReaderLimits = Readonly<Record<keyof typeof RANGED_READER_LIMITS, number>>;

/**
 * For reading every markup of a drawing. Each appended save adds a cross-reference section, which costs up to 64 KiB of
 * reading, and a markup carries its pictures as text, four bytes a character.
 */
export const MARKUP_FILE_LIMITS: RangedReaderLimits = {
  ...RANGED_READER_LIMITS,
  maxSections: 1024,
  maxXrefBytes: 64 * MiB,
  maxObjectBytes: 64 * MiB,
  maxObjects: 400_000,
  maxBytes: 64 * MiB,
  maxReads: 400_000,
  maxMarkupPages: 50_000,
  maxPageNodes: 100_000,
  maxMarkupBytes: 64 * MiB,
  maxBytesPerMarkup: 64 * MiB,
  maxMarkupObjects: 400_000,
};
