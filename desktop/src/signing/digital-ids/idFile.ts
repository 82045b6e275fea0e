import { mkdir, open, rename, rm, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { type DigitalId, ID_LIMITS } from "@quorvel/core/bridge/signing";
import { isPlainObject } from "@quorvel/core/plainObject";
import { writeFlushed } from "../../files/access/atomicWrite";
import { isFingerprint, isThumbprint } from "./idReferences";

/** A digital ID with its certificates as DER. */
export interface KeptId {
  readonly facts: DigitalId;
  readonly certificate: Uint8Array;
  readonly chain: readonly Uint8Array[];
  /** Sealed for a saved ID; for one that is only kept in memory the DER PrivateKeyInfo itself. */
  readonly key: Uint8Array;
}

const MAX_FILE_BYTES = 16 * 2 ** 20;
const MAX_BLOB_TEXT = 4 * ID_LIMITS.maxBytes;
const MAX_NAME = 512;
export const MAX_CHAIN = 10;

/** `isWhole`: nothing in the file was left out. */
export interface SavedIds {
  readonly ids: readonly KeptId[];
  readonly isWhole: boolean;
}

/** Reads the saved IDs. A missing file has none; null when what is there can't be read. */
export async function readSavedIds(path: string): Promise<SavedIds | null> {
  try {
    const file = await open(path, "r");
    try {
      const found = await file.stat();
      if (!found.isFile() || found.size > MAX_FILE_BYTES) return null;
      const rows: unknown = JSON.parse(await file.readFile("utf8"));
      if (!Array.isArray(rows)) return null;
      const ids = rows.slice(0, ID_LIMITS.maxIds).flatMap((row) => parseRow(row) ?? []);
      return { ids, isWhole: ids.length === rows.length };
    } finally {
      await file.close();
    }
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? { ids: [], isWhole: true } : null;
  }
}

function parseRow(row: unknown): KeptId | null {
  if (!isPlainObject(row)) return null;
  const { id, thumbprint, subject, issuer, notBefore, notAfter, chain } = row;
  const isName = (text: unknown): text is string => typeof text === "string" && text.length <= MAX_NAME;
  const certificate = blob(row.certificate);
  const key = blob(row.key);
  if (!isFingerprint(id) || !isThumbprint(thumbprint) || !isName(subject) || !isName(issuer)) return null;
  if (typeof notBefore !== "number" || typeof notAfter !== "number" || !certificate || !key) return null;
  return {
    facts: { id, thumbprint, subject, issuer, notBefore, notAfter, fingerprint: id, saved: true },
    certificate,
    chain: Array.isArray(chain) ? chain.slice(0, MAX_CHAIN).flatMap((item) => blob(item) ?? []) : [],
    key,
  };
}

function blob(text: unknown): Uint8Array | null {
  if (typeof text !== "string" || text.length > MAX_BLOB_TEXT || !/^[A-Za-z0-9+/]+={0,2}$/.test(text)) return null;
  const bytes = new Uint8Array(Buffer.from(text, "base64"));
  return bytes.length > 0 ? bytes : null;
}

/** Replaces the file in one step, for nobody but the user to read. */
export async function writeIdFile(path: string, ids: readonly KeptId[]): Promise<void> {
  const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");
  const rows = ids.map(({ facts, certificate, chain, key }) => {
    return { ...facts, certificate: base64(certificate), chain: chain.map(base64), key: base64(key) };
  });
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const temporary = `${path}.tmp`;
  await rm(temporary, { force: true });
  await writeFlushed(temporary, Buffer.from(JSON.stringify(rows)), 0o600);
  await rename(temporary, path);
}

/** Puts a file that couldn't be read whole out of the way of the next one, where nothing is in its place yet. */
export async function setIdFileAside(path: string): Promise<void> {
  for (let number = 1; ; number++) {
    const aside = number === 1 ? `${path}.bad` : `${path}.${number}.bad`;
    const isTaken = await stat(aside).then(
      () => true,
      () => false,
    );
    if (!isTaken) return rename(path, aside);
  }
}
