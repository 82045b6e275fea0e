import {
  type Annotation,
  MARKUP_TYPE_NAMES,
  type MarkupKind,
  type MarkupType,
} from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";

const SHAPE_WORDS: ReadonlySet<string> = new Set([
  "line",
  "polyline",
  "polygon",
  "square",
  "rectangle",
  "circle",
  "ellipse",
]);

/** What programs write as the subject of a markup when nobody gave it one. */
const GENERIC_WORDS: ReadonlySet<string> = new Set([
  ...SHAPE_WORDS,
  "free text",
  "freetext",
  "text box",
  "textbox",
  "typewriter",
  "callout",
  "perimeter",
  "perimeter measurement",
  "distance",
  "distance measurement",
  "length",
  "length measurement",
  "area",
  "area measurement",
  "polyline measurement",
  "polygon measurement",
  "rectangular area measurement",
  "ellipse measurement",
  "count",
  "count measurement",
  "arrow",
  "cloud",
  "ink",
  "free hand",
  "freehand",
  "note",
  "sticky note",
  "stamp",
]);

/** The subject of a new markup that was given none. */
export function defaultSubjectFor(kind: MarkupKind, type: MarkupType): string {
  const isTextEdit = kind === "insertText" || kind === "replaceText";
  if (isTextEdit && type === "caret") return "Caret";
  if (isTextEdit && type === "strikeout") return "Strikeout";
  return MARKUP_TYPE_NAMES[kind];
}

/** The subject as lists show it: empty where it only repeats a kind. */
export function shownSubject(subject: string | null, isMeasured: boolean, hasNoToolName: boolean): string {
  const word = (subject ?? "").trim().toLowerCase();
  const repeats =
    word === "caret" || (isMeasured && SHAPE_WORDS.has(word)) || (hasNoToolName && GENERIC_WORDS.has(word));
  return repeats ? "" : (subject ?? "");
}

/** Measured polylines of other programs are open runs. */
export function assumedToolName({ type, toolName, measure }: Pick<Annotation, "type" | "toolName" | "measure">) {
  return type === "polyline" && measure && !toolName ? "polylength" : null;
}

export function textEditToolFor(subject: string | null, isReplacement: boolean): "insertText" | "replaceText" {
  return isReplacement || subject?.toLowerCase() === "replace text" ? "replaceText" : "insertText";
}

/** Lets the tools change the author's markups, or with `changesAll` everybody's; true when they could change others before. */
export function setStoreUser(store: AnnotationStore, author: string, changesAll: boolean): boolean {
  const user = author.trim() || null;
  if (store.currentUser === user && store.changesAll === changesAll) return false;
  Object.assign(store, { currentUser: user, changesAll });
  return true;
}
