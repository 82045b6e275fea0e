import type { Drawing } from "@app/state/drawing/drawing";
import { looksSigned } from "@quorvel/forms/digital/verification/looksSigned";
import { doFileWork } from "./file-work/fileWork";

/** Big files take a moment to look through, and they are asked for at every save. */
const answers = new WeakMap<Uint8Array, boolean>();

export function isSignedFileBytes(bytes: Uint8Array): boolean {
  const answer = answers.get(bytes) ?? looksSigned(bytes);
  answers.set(bytes, answer);
  return answer;
}

/**
 * The signed file that every save of a drawing has to begin with, unlocked; null when there is none. A redaction takes it
 * away, since it would keep what was blacked out.
 */
export function signedOriginal({ disk }: Pick<Drawing, "disk">): Uint8Array | null {
  return disk && isSignedFileBytes(disk.plain) ? disk.plain : null;
}

/** The bytes as a revision after the signed ones; null when there is nothing to add, or nothing signed. */
export async function signedRevision(original: Uint8Array | null, bytes: Uint8Array): Promise<Uint8Array | null> {
  if (!original || original === bytes || !isSignedFileBytes(original)) return null;
  return (await doFileWork({ kind: "revise", original, edited: bytes, encrypted: null }, null)).bytes;
}
