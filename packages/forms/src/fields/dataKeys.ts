/** What markups that stand for a signature say of it in their data. Files hold the names: never renamed. */
export const SIGNATURE_DATA_KEYS = {
  /** "signature" or "initials". */
  role: "quorvel.signature.role",
  /** The form field that the picture belongs to. */
  field: "quorvel.signature.field",
} as const;
