import { isSignedFileBytes } from "@app/adapter/documents/saving/signedOriginals";
import type { Drawing } from "@app/state/drawing/drawing";
import { makeJsonElement, textOf, type XmlElement } from "@quorvel/core/guardedXml";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";

/**
 * A saved drawing tells which versions of the shared markups it holds. Whoever changes one of them without taking part had
 * that version before them, and no other. Files hold the name: never renamed.
 */
const NAME = "quorvel-shared-versions";

/** The marks of the versions by their markups' ids. */
export type SavedMarks = ReadonlyMap<string, readonly string[]>;

export function readSavedMarks(beside: readonly XmlElement[]): SavedMarks {
  const element = beside.find(({ name }) => name === NAME);
  const told = element && parseJson(textOf(element));
  if (!isPlainObject(told)) return new Map();
  return new Map(Object.entries(told).map(([id, marks]) => [id, typeof marks === "string" ? marks.split(" ") : []]));
}

/** What a save writes beside the markups. In a signed file only those may change, and one read by ranges may be signed. */
export function withSavedMarks(drawing: Drawing, beside: readonly XmlElement[], marks: SavedMarks): XmlElement[] {
  const file = drawing.disk?.plain ?? drawing.bytes;
  if (!file || isSignedFileBytes(file)) return [...beside];
  const others = beside.filter(({ name }) => name !== NAME);
  const told = Object.fromEntries(Array.from(marks, ([id, list]) => [id, list.join(" ")]));
  return marks.size === 0 ? others : [...others, makeJsonElement(NAME, told)];
}
