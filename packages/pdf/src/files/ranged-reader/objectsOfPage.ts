/*
 * Builds a small PDF in memory from chosen widgets, the objects they reach and the form's
 * defaults. The catalog and form come first, so they have their place before widgets use up the
 * object limit. Prefetching then brings in the widgets and what they refer to, and the collector
 * gathers them one by one, each within its own byte budget.
 */
import type { PdfObjects } from "../../objects/reader/pdfObjects";
import { isDictValue, isRefValue, type PdfRef } from "../../objects/syntax/pdfValue";
import { collectReferences } from "../page-extract/collectReferences";
import { ObjectCollector } from "./collector";
import type { RangedReaderState } from "./rangedReaderState";
import { highestNumber, openSmallFile, parseSpan } from "./smallFile";
import { prefetch, prefetchReferences } from "./spans";

const MAX_WIDGETS = 200;
const MAX_REFERENCES = 512;
/** What a form holds besides the defaults that its widgets need. */
const SKIPPED_FORM_KEYS: ReadonlySet<string> = new Set(["Fields", "XFA", "CO", "SigFlags"]);

/** A reader of the widgets given, of what they reach and of the form's defaults; null when nothing of it can be read. */
export async function pageObjects(state: RangedReaderState, refs: readonly PdfRef[]): Promise<PdfObjects | null> {
  const { maxObjects, maxBytesPerWidget } = state.limits;
  const collector = new ObjectCollector(state, { maxObjects });
  const widgets = refs.slice(0, MAX_WIDGETS);
  const root = state.trailer?.entries.get("Root");
  const catalog = isRefValue(root) ? await collector.take(root.num, maxBytesPerWidget) : undefined;
  const form = isDictValue(catalog) ? catalog.entries.get("AcroForm") : undefined;
  // The result is ignored: a form gathered only in part is still used.
  if (form !== undefined) await collector.gather(form, maxBytesPerWidget, SKIPPED_FORM_KEYS);

  await prefetchReferences(state, widgets, maxBytesPerWidget);
  // Has to follow the prefetch of the widgets, because it finds their references in the spans
  // which that left in the state.
  await prefetch(state, referencesOf(state, widgets), maxBytesPerWidget);
  for (const { num } of widgets) {
    if (collector.isFull) break;
    const fetchedBefore = collector.fetchedBytes;
    const widget = await collector.take(num, maxBytesPerWidget);
    if (widget === undefined) continue;
    // The widget's own bytes count: with a budget of 100 and 30 fetched for it, 70 are left for
    // what it reaches.
    const budget = maxBytesPerWidget - (collector.fetchedBytes - fetchedBefore);
    // A widget that lacks some of its parts is left out, though objects gathered for it stay.
    if (!(await collector.gather(widget, budget))) collector.objects.delete(num);
  }

  const { objects } = collector;
  if (objects.size === 0) return null;
  const size = state.trailer?.entries.get("Size");
  // Size must be above the highest number collected: with object 7 in the file, 8 will do and 7
  // won't.
  const isSizeUsable = Number.isSafeInteger(size) && (size as number) > highestNumber(objects.keys());
  return openSmallFile(state, objects, {
    size: isSizeUsable ? (size as number) : 0,
    root: isRefValue(root) && objects.has(root.num) ? root : undefined,
  });
}

/** What the widgets that were prefetched refer to. */
function referencesOf(state: RangedReaderState, widgets: readonly PdfRef[]): number[] {
  const numbers: number[] = [];
  for (const { num } of widgets) {
    const span = state.spans.get(num);
    const widget = span && parseSpan(state, num, span);
    if (widget) collectReferences(widget, numbers, MAX_REFERENCES);
  }
  return numbers;
}
