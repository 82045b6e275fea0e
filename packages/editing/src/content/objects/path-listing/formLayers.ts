/*
 * Opens a form that is met during a walk, so that its items can be walked like those of the page.
 * The budget shared by the whole walk decides: each opening takes operations from it, and a first
 * opening takes bytes as well. Parsed operations are kept for each stream, while they are
 * interpreted anew for each placement, since the matrix may differ.
 */
import type { PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { streamBytesOrEmpty } from "../../../pages/content/streams/streamBytes";
import { scanContentChunks } from "../../stream/boundedScan";
import { interpretContent, type PlacedForm } from "../../stream/interpreter";
import type { ContentOp } from "../../stream/operations/contentOp";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import type { ContentLayer } from "../page-objects/pageState";
import type { WalkBudget } from "./walkBudget";

const MEGABYTE = 1024 * 1024;
export const MAX_STREAM_BYTES = 8 * MEGABYTE;
const MAX_DEPTH = 8;
const SLICE_BYTES = 64 * 1024;

/**
 * What a form draws, in the space of the page. `stack` holds the forms around it. Null for a form that draws itself, is
 * empty, or is beyond the budget.
 */
export function openFormLayer(
  parent: ContentLayer,
  form: PlacedForm,
  stack: readonly PDFStream[],
  budget: WalkBudget,
): ContentLayer | null {
  // The stack holds all the forms around this one, so a loop through several forms is stopped too.
  if (stack.includes(form.stream)) return null;
  const ops = formOps(form.stream, stack.length, budget);
  if (!ops) return null;
  const scope = parent.scope.child(form.stream);
  return { ops, scope, items: interpretContent(ops, scope, { ctm: form.ctm, deadline: budget.limits.deadline }) };
}

function formOps(stream: PDFStream, depth: number, budget: WalkBudget): readonly ContentOp[] | null {
  const refused = () => {
    budget.formsUnopened++;
    return null;
  };
  // Depths 0 to 7 open; a form with eight others around it stays closed.
  if (depth >= MAX_DEPTH) return refused();
  const known = budget.knownForm(stream);
  // Even an empty form takes something, or a page could draw it for ever.
  if (known) return budget.takeOps(Math.max(known.length, 1)) ? known : refused();
  if (!budget.canOpenForm) return refused();
  let bytes = streamBytesOrEmpty(stream);
  // There is nothing to draw, so this doesn't count as unopened.
  if (bytes.length === 0) return null;
  if (bytes.length > MAX_STREAM_BYTES) {
    bytes = budget.limits.cutLargeForms ? firstPart(bytes, budget) : new Uint8Array();
    if (bytes.length === 0) return refused();
  }
  if (bytes.length > budget.formBytesLeft) return refused();
  // Taken before parsing and not given back, even if the operations are then refused.
  budget.formBytesLeft -= bytes.length;
  const ops = parseContentStream(bytes);
  if (!budget.takeOps(ops.length)) return refused();
  budget.formsOpened++;
  budget.keepForm(stream, ops, bytes.length);
  return ops;
}

function firstPart(bytes: Uint8Array, budget: WalkBudget): Uint8Array {
  let at = 0;
  const next = () => {
    // Beyond the end the slice is empty, since `subarray` clamps.
    at += SLICE_BYTES;
    return bytes.subarray(at - SLICE_BYTES, at);
  };
  const { prefix, items, cutItems } = scanContentChunks(next, { windowBytes: MEGABYTE });
  if (prefix.length > 0) {
    budget.isCut = true;
    budget.itemsLeft += Math.max(0, items - cutItems);
  }
  return prefix;
}
