import { markupsKept } from "@app/model/measuring/rules/leftOutMarkups";
import type { SavePicture } from "@app/state/drawing/savePicture";
import type { WrittenMarkups } from "@app/state/engine-access/operations/saving";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { MarkupWriteOptions } from "@quorvel/annotations/pdf/writing/markupWriteOptions";
import { writeXfdfElement } from "@quorvel/annotations/xfdf/elements/writeElement";
import { makeElement, type XmlElement } from "@quorvel/core/guardedXml";
import { linkFromXfdf } from "@quorvel/core/links/linkRecord";
import { isUpdatedFile } from "@quorvel/pdf/objects/syntax/startxref";
import { withLayersOf } from "../../markups/exchange/drawingElements";
import { isSignedFileBytes } from "./signedOriginals";

/** What of a picture goes into the file. */
export interface Written {
  readonly markups: readonly Annotation[];
  readonly options: MarkupWriteOptions;
  /** What was deleted earlier isn't to be found in the file either. */
  readonly forgets?: boolean;
}

export function writtenOf(
  { markups, options, unseen, bytes }: Pick<SavePicture, "markups" | "options" | "unseen" | "bytes">,
  mode: WrittenMarkups = false,
): Written {
  if (mode === true) return withUnannotated(hidden(markups, options));
  const kept = mode && mode !== "all" ? markupsKept(markups, mode, unseen) : markups;
  // What was deleted isn't to be found in a copy either. A signed file keeps its signed part, and `withoutRemains` clears
  // one that isn't held.
  const canForget = mode !== false && bytes instanceof Uint8Array && !isSignedFileBytes(bytes);
  const holdsDeleted = canForget && hasDeleted(markups, options);
  const forgets = holdsDeleted || (canForget && isUpdatedFile(bytes));
  const leftOut = kept.length < markups.length || holdsDeleted;
  if (!leftOut || mode === "all") return { ...withUnannotated({ markups: kept, options }), forgets };
  const other = options.other && withLayersOf(kept, options.other);
  const chosen = { ...options, leftOut, leavesBeside: false, ...(other && { other }) };
  return { ...withUnannotated({ markups: kept, options: chosen }), forgets };
}

function hasDeleted(markups: readonly Annotation[], { heldIds }: MarkupWriteOptions): boolean {
  const left = new Set(markups.map(({ id }) => id));
  return [...(heldIds ?? [])].some((id) => !left.has(id));
}

/** Markups of other programs keep their look while they are hidden. */
function hidden(markups: readonly Annotation[], options: MarkupWriteOptions): Written {
  const originals = new Map(
    markups.map((markup) => {
      const copy = markup.flags.hidden ? markup : { ...markup, flags: { ...markup.flags, hidden: true } };
      return [copy, markup];
    }),
  );
  const isSame = (markup: Annotation) => originals.get(markup) === markup;
  return {
    markups: [...originals.keys()],
    options: {
      ...options,
      untouched: (markup) => isSame(markup) && options.untouched?.(markup) === true,
      keepOwn: (markup) => options.keepOwn?.(originals.get(markup) ?? markup) === true,
    },
  };
}

function withUnannotated({ markups, options }: Written): Written {
  const list = unannotated(markups);
  if (list.length === 0) return { markups, options };
  const { other } = options;
  return { markups, options: { ...options, ...(other ? { other: [...other, ...list] } : { added: list }) } };
}

/** Marks for redaction and elements that nobody knows have no annotation in PDF: the file keeps them beside the others. */
export function unannotated(markups: readonly Annotation[]): XmlElement[] {
  const elements = markups.filter(isUnannotated).map((markup) => writeXfdfElement(markup));
  return elements.length > 0 ? [makeElement("annots", [], elements)] : [];
}

export function isUnannotated(markup: Annotation): boolean {
  return markup.type === "redact" || (markup.type === "unknown" && !linkFromXfdf(markup.element));
}
