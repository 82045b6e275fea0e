/** Of one page. Whatever needs more is drawn as a picture. */
export const VECTOR_LIMITS = {
  operators: 400_000,
  /** Forms within forms. */
  depth: 8,
  /** Of the program. */
  bytes: 48_000_000,
  /** Samples of pictures and of their masks. */
  imageBytes: 32_000_000,
  imageSide: 65_535,
  glyphs: 250_000,
  /** What PostScript takes as one string. */
  stringBytes: 65_535,
  /** Numbers and operators of a procedure. */
  procedureItems: 65_535,
} as const;

/** Something that a program can't draw as the page has it. The message is a short reason without a full stop. */
export class VectorRefusal extends Error {
  override readonly name = "VectorRefusal";
}

export function refuseVector(reason: string): never {
  throw new VectorRefusal(reason);
}
