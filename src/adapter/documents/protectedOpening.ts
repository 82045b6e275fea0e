import { protectionHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { askForPassword, needsPasswordText } from "@app/state/engine-access/passwordPrompt";
import { hexText } from "@quorvel/core/hexText";
import { unlockWithPassword } from "@quorvel/forms/digital/encryption/opening-worker/unlockWithPassword";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isStringValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";

/** A protected file without its protection, and what puts that back. */
export interface UnlockedFile {
  readonly bytes: Uint8Array;
  readonly lock: DocumentSecurity;
  /** Nobody opens the file without a password or a certificate. */
  readonly hasPassword: boolean;
}

const MAX_REMEMBERED = 64;
const ID_BYTES = 64;

/** The passwords that opened files since the page started, by identity key; the newest stand last. Never stored. */
const passwordMemory = new Map<string, string>();

globalThis.addEventListener?.("pagehide", (event) => {
  // A page that is only set aside comes back as it was.
  if (!(event as PageTransitionEvent).persisted) forgetPasswords();
});

/** As many wrong passwords were given as could be tried. */
export class WrongPasswordsError extends Error {}

/**
 * Takes the protection off a file, asking for its password, as often as needed unless `tries` limits that. Null for a
 * file without one, and for a protection that isn't known here. Fails with `needsPasswordText` when the person gives up.
 */
export async function openProtectedBytes(
  bytes: Uint8Array,
  name: string,
  signal?: AbortSignal,
  tries = Number.POSITIVE_INFINITY,
): Promise<UnlockedFile | null> {
  const result = await unlockWithPassword(bytes);
  if (result.status === "unlocked") return { ...result, hasPassword: false };
  if (result.status === "unsupported") {
    const opened = await protectionHooks.openForCertificate?.(bytes, name, signal);
    return opened ? { ...opened, hasPassword: true } : null;
  }
  if (result.status === "plain") return null;

  const keys = await fileIdentityKeys(bytes, trailerIdBytes(bytes));
  for (const password of rememberedPasswords(keys)) {
    const opened = await unlockWithPassword(bytes, password);
    if (opened.status !== "unlocked") continue;
    rememberPassword(keys, password);
    return { ...opened, hasPassword: true };
  }
  for (let tried = 0; tried < tries; tried++) {
    const password = await askForPassword(name, tried > 0, signal);
    if (password === null) throw new Error(needsPasswordText);
    const opened = await unlockWithPassword(bytes, password);
    if (opened.status === "password") continue;
    if (opened.status !== "unlocked") return null;
    rememberPassword(keys, password);
    return { ...opened, hasPassword: true };
  }
  throw new WrongPasswordsError(`${name} needs another password.`);
}

/** By which a file is known again: by its own id, which outlives saves, and by what it holds. */
export async function fileIdentityKeys(bytes: Uint8Array, idBytes: Uint8Array | null): Promise<readonly string[]> {
  const keys = idBytes ? [`id:${hexText(idBytes)}`] : [];
  try {
    const digest = await crypto.subtle.digest("SHA-256", bytes as Uint8Array<ArrayBuffer>);
    keys.push(`sha256:${hexText(new Uint8Array(digest))}`);
  } catch {
    // Pages without a secure origin have no digests: the file's own id has to do.
  }
  return keys;
}

/** Null for a file without an id. */
export function trailerIdBytes(bytes: Uint8Array): Uint8Array | null {
  const objects = PdfObjects.open(bytes);
  const [id] = objects.array(objects.trailer?.entries.get("ID")) ?? [];
  return isStringValue(id) ? id.bytes.subarray(0, ID_BYTES) : null;
}

export function rememberPassword(keys: readonly string[], password: string): void {
  for (const key of keys) {
    passwordMemory.delete(key);
    passwordMemory.set(key, password);
  }
  for (const key of passwordMemory.keys()) {
    if (passwordMemory.size <= MAX_REMEMBERED) break;
    passwordMemory.delete(key);
  }
}

/** Each once, in the order of the keys. */
export function rememberedPasswords(keys: readonly string[]): readonly string[] {
  const known = keys.map((key) => passwordMemory.get(key)).filter((password) => password !== undefined);
  return [...new Set(known)];
}

export function forgetPasswords(): void {
  passwordMemory.clear();
}
