import type { ChangeKind, DocMdpLevel, FieldLock, PermissionRating, RevisionChanges } from "./signaturesAndChanges";

/** Changes that a certification level allows; the changed content of a page is allowed by none. */
const ALLOWED: Readonly<Record<DocMdpLevel, readonly ChangeKind[]>> = {
  1: [],
  2: ["validation", "form", "signature", "appearance"],
  3: ["validation", "form", "signature", "appearance", "annotation"],
};

/** Judges the changes after a signature by its own rules. A signature without a level allows what level 3 does. */
export function ratePermission(
  { changes, changedFields }: RevisionChanges,
  docMdp: DocMdpLevel | null,
  lock: FieldLock | null,
  ownField: string,
): PermissionRating {
  if (changes.length === 0) return { status: "unmodified", offending: [], lockedFieldsChanged: [] };
  const offending = changes.filter(({ kind }) => !ALLOWED[docMdp ?? 3].includes(kind));
  const lockedFieldsChanged = changedFields.filter((name) => name !== ownField && locksField(lock, name));
  if (lockedFieldsChanged.length > 0) return { status: "disallowed", offending, lockedFieldsChanged };
  if (offending.length === 0) return { status: "allowed", offending, lockedFieldsChanged };
  return { status: docMdp === null ? "warning" : "disallowed", offending, lockedFieldsChanged };
}

export function locksField(lock: FieldLock | null, name: string): boolean {
  if (!lock) return false;
  // A field that has others under it stands for them all.
  const isNamed = lock.fields.some((field) => name === field || name.startsWith(`${field}.`));
  return lock.action === "All" || isNamed === (lock.action === "Include");
}
