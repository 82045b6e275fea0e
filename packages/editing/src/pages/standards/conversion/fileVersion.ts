import { contentBytes, contentText } from "../../content/streams/streamTokens";

const START = "%PDF-";

/** The version that a file starts with, "1.7" for instance. */
export function headerVersion(bytes: Uint8Array): string | null {
  return /^%PDF-(\d\.\d)/.exec(contentText(bytes.subarray(0, 8)))?.[1] ?? null;
}

/** Writes another version into the start of a file that was just saved. */
export function setHeaderVersion(bytes: Uint8Array, version: "1.3" | "1.6" | "1.7"): void {
  if (headerVersion(bytes)) bytes.set(contentBytes(version), START.length);
}
