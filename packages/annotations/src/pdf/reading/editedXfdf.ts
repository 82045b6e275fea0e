import { localName } from "@quorvel/core/guardedXml";
import type { Annotation } from "../../model/markupRecord";
import { carriesLabel, withTextElsewhere } from "../../model/operations/labelAndComment";
import { decisionsIn, withDecisions } from "../../model/reviewData";
import { readXfdfElement } from "../../xfdf/documents";
import { PRIVATE_CHILD } from "../../xfdf/elements/privateData";
import { writeXfdfElement } from "../../xfdf/elements/writeElement";
import { mergedMarkup } from "./mergedMarkup";

/**
 * A markup of the drawing as an XFDF text has it that went through another program: with what was changed there, and all that
 * such programs drop of it as it was. One that this program wrote says all by itself.
 */
export function withXfdfEdits(markup: Annotation, read: Annotation): Annotation {
  const isOwn = Object.keys(read.data).some((key) => markup.data[key] !== undefined && !key.startsWith("review."));
  if (isOwn || markup.type === "unknown" || read.type === "unknown") return read;
  const element = writeXfdfElement(markup);
  const isTold = (child: (typeof element.children)[number]) =>
    typeof child === "string" || localName(child.name) !== PRIVATE_CHILD;
  const before = readXfdfElement({ ...element, children: element.children.filter(isTold) });
  if (!before) return read;
  // The text of a measurement is label and comment in one.
  const { contents, richContents } = markup;
  const [then, now] = [before, read].map((told) => (carriesLabel(markup) ? { ...told, contents, richContents } : told));
  const merged = mergedMarkup(markup, {
    before: then,
    now,
    rects: [before.rect, read.rect],
    margins: [[], []],
    shown: null,
  });
  const worded = carriesLabel(markup) ? withTextElsewhere(merged, read.contents, contents) : merged;
  const data = withDecisions(worded.data, decisionsIn(read.data));
  if (worded === markup && data === markup.data) return markup;
  return { ...worded, data, modifiedAt: read.modifiedAt ?? worded.modifiedAt };
}
