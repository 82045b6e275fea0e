import { PDFBool, type PDFDict, PDFName, PDFNumber } from "@quorvel/pdf/library/pdfLibrary";
import { LAYER_HIDDEN_KEY } from "./ownKeys";
import { numberEntry } from "./page-measures/readEntries";

const HIDDEN = 2;
const [FLAGS, FORMER] = [PDFName.of("F"), PDFName.of(LAYER_HIDDEN_KEY)];

/**
 * Other programs know nothing of markup layers: for them, each annotation on a hidden one is hidden by its own flag. The
 * markup itself isn't, so its flags of before are kept beside it.
 */
export function hideWithLayer(annotation: PDFDict): void {
  const flags = numberEntry(annotation, "F") ?? 0;
  if ((flags & HIDDEN) !== 0) return;
  annotation.set(FORMER, annotation.get(FLAGS) ?? PDFBool.False);
  annotation.set(FLAGS, PDFNumber.of(flags | HIDDEN));
}

/** Gives an annotation the flags that it has by itself. True when its layer had hidden it. */
export function showWithoutLayer(annotation: PDFDict): boolean {
  const former = annotation.get(FORMER);
  if (!former) return false;
  const [before, now] = [numberEntry(annotation, LAYER_HIDDEN_KEY) ?? 0, numberEntry(annotation, "F") ?? 0];
  annotation.delete(FORMER);
  // Another program may have changed the flags since.
  if (now !== (before | HIDDEN)) annotation.set(FLAGS, PDFNumber.of(now & ~HIDDEN));
  else if (former === PDFBool.False) annotation.delete(FLAGS);
  else annotation.set(FLAGS, former);
  return true;
}
