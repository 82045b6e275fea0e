/*
 * Turns custom stamps into the JSON text of a file and reads such a text back. Writing drops
 * built-in stamps and leaves out the ids. Reading checks the size, then the shape, then cleans
 * entry by entry, so an unusable entry is counted as skipped and doesn't fail the whole file.
 */
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { type Refusal, refuse } from "../refusal";
import { MAX_CUSTOM_STAMPS, STAMP_FILE_MAX_BYTES } from "./customStamps";
import { cleanStamp, type DynamicStamp } from "./dynamicStamp";

export interface ReadStamps {
  readonly ok: true;
  readonly stamps: readonly DynamicStamp[];
  /** Entries that were unusable or too many. */
  readonly skipped: number;
}

export function readStampFile(text: string): ReadStamps | Refusal {
  // UTF-8 never takes fewer bytes than a string has UTF-16 units, so the length check spares
  // encoding a huge text.
  if (text.length > STAMP_FILE_MAX_BYTES || new TextEncoder().encode(text).length > STAMP_FILE_MAX_BYTES) {
    return refuse("That file is too large for a stamp file (256 KB at most).");
  }
  const entries = stampEntries(text);
  if (!entries) return refuse("That is not a stamp file.");
  // Cutting after the cleaning keeps unusable entries from taking a place.
  const stamps = entries.flatMap((entry) => cleanStamp(entry) ?? []).slice(0, MAX_CUSTOM_STAMPS);
  return { ok: true, stamps, skipped: entries.length - stamps.length };
}

function stampEntries(text: string): readonly unknown[] | null {
  const file = parseJson(text);
  return isPlainObject(file) && Array.isArray(file.stamps) ? file.stamps : null;
}

/** The file that carries custom stamps to other people. */
export function writeStampFile(stamps: readonly DynamicStamp[]): string {
  const entries = stamps
    .filter(({ builtin }) => !builtin)
    .map(({ label, template, status, colour, frame, dateFormat, timeFormat }) => {
      return { label, template, status, colour, frame, dateFormat, timeFormat };
    });
  return JSON.stringify({ format: "quorvel-stamps", version: 1, stamps: entries }, null, 2);
}
