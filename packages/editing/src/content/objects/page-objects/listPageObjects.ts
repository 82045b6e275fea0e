import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { ContentItem } from "../../stream/interpreter";
import type { ContentOp } from "../../stream/operations/contentOp";
import { removeObjects } from "../object-edits/changeObjects";
import { pictureObjectRecord, textObjectRecord } from "./objectRecords";
import type { PictureObject, TextObject } from "./pageObject";
import { type ReadOptions, readPageToLeave, takePageState } from "./pageState";

/** A page that was read once, for looking at its objects and deleting some of them. */
export interface OpenPage {
  readonly objects: readonly (TextObject | PictureObject)[];
  readonly items: readonly ContentItem[];
  readonly ops: readonly ContentOp[];
  /** Keeps what was read for the next call that lists or edits this page. */
  leave(): void;
  /** Deletes the objects from the page and gives its new operations. */
  remove(ids: readonly string[]): readonly ContentOp[];
}

/** The texts and pictures of a page's own content in the order in which they are drawn. */
export function listPageObjects(document: PDFDocument, index: PageIndex): (TextObject | PictureObject)[] {
  return objectsOf(index, takePageState(document, index).items);
}

export function openPageObjects(document: PDFDocument, index: PageIndex, options?: ReadOptions): OpenPage {
  const { state, leave } = readPageToLeave(document, index, options);
  const { items, ops } = state;
  const remove = (ids: readonly string[]) => removeObjects(state, ids);
  return { objects: objectsOf(index, items), items, ops, leave, remove };
}

function objectsOf(page: PageIndex, items: readonly ContentItem[]): (TextObject | PictureObject)[] {
  const objects: (TextObject | PictureObject)[] = [];
  for (const item of items) {
    const text = item.kind === "text" ? textObjectRecord(page, item) : null;
    if (text) objects.push(text);
    if (item.kind === "image") objects.push(pictureObjectRecord(page, item));
  }
  return objects;
}
