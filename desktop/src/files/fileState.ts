import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { shouldOpenRanged } from "./rangeRead";

/** How much of the end of a big file tells it from others: whatever writes a PDF changes its end too. */
const TELLING_BYTES = 65_536;

/** What the page knows of a file, by which it shows whether another program has changed the file since. */
export interface FileState {
  readonly size: number;
  /** Of all bytes, or of the last ones of a big file. */
  readonly digest: string;
}

export function stateOf(bytes: Uint8Array): FileState {
  const size = bytes.length;
  const digest = createHash("sha256").update(bytes.subarray(tellingStart(size)));
  return { size, digest: digest.digest("hex") };
}

/** The state of a file that has this size. */
export async function stateOnDisk(path: string, size: number): Promise<FileState> {
  return { size, digest: await digestOnDisk(path, { start: tellingStart(size), end: size - 1 }) };
}

/** Whether a file is as it was. Fails when it can't be written. */
export async function isUnchanged(path: string, { size, digest }: FileState): Promise<boolean> {
  return (await digestOnDisk(path, { start: tellingStart(size), flags: "r+" })) === digest;
}

/** Whether a file still holds what it held, though there may be more behind it. */
export async function isKept(path: string, { size, digest }: FileState): Promise<boolean> {
  return (await stateOnDisk(path, size)).digest === digest;
}

/** Changes whenever a file is written, and sometimes when it isn't: shares and copying programs set the time too. */
export async function stampOf(path: string): Promise<string> {
  const { size, mtimeNs } = await stat(path, { bigint: true });
  return `${size} ${mtimeNs}`;
}

async function digestOnDisk(path: string, part: { start: number; end?: number; flags?: string }): Promise<string> {
  const digest = createHash("sha256");
  for await (const bytes of createReadStream(path, part)) digest.update(bytes);
  return digest.digest("hex");
}

function tellingStart(size: number): number {
  return shouldOpenRanged(size) ? size - TELLING_BYTES : 0;
}
