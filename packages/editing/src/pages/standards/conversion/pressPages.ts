/** Brings the pages of a document into the state that printers ask for. */

import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectIntersection, rectsEqual } from "@quorvel/core/geometry/rect";
import { type PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { pageParts, streamParts } from "../../content/rewriting/contentParts";
import { embedProfile } from "../colour-profiles/outputIntents";
import { srgbProfile } from "../colour-profiles/srgbProfile";
import { holds, inheritedBox, ownBox } from "../pageBoxes";
import type { Fixes } from "./fixes";
import { removeMarkups } from "./markupRemoval";

export function removeMultimedia(document: PDFDocument, kinds: readonly string[], fixes: Fixes): void {
  const isRemoved = (markup: PDFDict) => kinds.includes(nameEntry(markup, "Subtype") ?? "");
  removeMarkups(document, isRemoved, "Sound, video and 3D removed", fixes);
}

/** Below it two boxes are the same, in points. */
const LEAST_CUT = 0.001;

const AREAS = ["ViewArea", "ViewClip", "PrintArea", "PrintClip"];

/** Every page gets a box to be trimmed to, inside what there is of it. */
export function settlePageBoxes(document: PDFDocument, fixes: Fixes): void {
  const preferences = dictEntry(document.catalog, "ViewerPreferences");
  for (const area of AREAS) preferences?.delete(PDFName.of(area));
  for (const { node } of document.getPages()) {
    const media = inheritedBox(node, "MediaBox");
    if (media) settleTrimBox(node, media, fixes);
  }
}

function settleTrimBox(page: PDFDict, media: Rect, fixes: Fixes): void {
  const [ownTrim, art] = [ownBox(page, "TrimBox"), ownBox(page, "ArtBox")];
  if (!ownTrim && art) {
    settleBleedBox(page, media, art, fixes); // it stands for the other
    return;
  }
  if (!ownTrim) fixes.note("Trim box set");
  const wanted = ownTrim ?? inheritedBox(page, "CropBox") ?? media;
  const trim = rectIntersection(wanted, media) ?? media;
  if (!rectsEqual(trim, wanted, LEAST_CUT)) fixes.note("Trim box set");
  setBox(page, "TrimBox", trim);
  if (page.delete(PDFName.of("ArtBox"))) fixes.note("Art box removed");
  settleBleedBox(page, media, trim, fixes);
}

function settleBleedBox(page: PDFDict, media: Rect, trim: Rect, fixes: Fixes): void {
  const bleed = ownBox(page, "BleedBox");
  if (!bleed || (holds(bleed, trim) && holds(media, bleed))) return;
  const inside = rectIntersection(bleed, media);
  setBox(page, "BleedBox", inside && holds(inside, trim) ? inside : trim);
  fixes.note("Bleed box set");
}

function setBox(page: PDFDict, name: string, { x1, y1, x2, y2 }: Rect): void {
  page.set(PDFName.of(name), page.context.obj([x1, y1, x2, y2]));
}

/**
 * Pages and forms may be mixed as groups. Where nothing shows through anything they look the same without, and presses that
 * know no transparency refuse them.
 */
export function dropOpaqueGroups(document: PDFDocument): void {
  const parts = [...pageParts(document), ...streamParts(document)];
  for (const dict of parts.map((part) => (part.kind === "page" ? part.page : part.stream.dict))) {
    const group = dictEntry(dict, "Group");
    if (group && nameEntry(group, "S") === "Transparency") dict.delete(PDFName.of("Group"));
  }
}

const DEFAULT_RGB = PDFName.of("DefaultRGB");

/** Says that red, green and blue are meant as a screen shows them. */
export function tagScreenColours(document: PDFDocument): void {
  const space = document.context.obj(["ICCBased", embedProfile(document, srgbProfile(), 3)]);
  const tagged = document.context.register(space);
  const parts = [...pageParts(document), ...streamParts(document)];
  for (const resources of new Set(parts.map((part) => part.resources))) {
    if (!resources) continue;
    const spaces = dictEntry(resources, "ColorSpace") ?? document.context.obj({});
    if (!spaces.has(DEFAULT_RGB)) spaces.set(DEFAULT_RGB, tagged);
    if (!dictEntry(resources, "ColorSpace")) resources.set(PDFName.of("ColorSpace"), spaces);
  }
}
