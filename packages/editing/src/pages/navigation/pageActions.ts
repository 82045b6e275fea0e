/** What a file does when one of its pages opens or closes. Pages are counted from 0. */

import { dictEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, type PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { addressEntry, literalString } from "../frame/dictionaryEntries";
import { loadPdf, loadPdfToChange, savePdf } from "../frame/loadAndSavePdf";
import { PagesError } from "../frame/pagesError";
import { DestinationLookup, resolveDest } from "./destinations/destination";
import {
  MAX_URI_LENGTH,
  type OpenCloseActions,
  type PageAction,
  type PageActionEdit,
  safeUri,
  type WritablePageAction,
} from "./pageActionRules";

/** Pages whose actions are read, and destinations that are looked up by name for them. */
const MAX_ACTION_PAGES = 20_000;
const MAX_NAMED_LOOKUPS = 64;

const MAX_NAME_CHARACTERS = 40;

export async function readPageActions(bytes: Uint8Array): Promise<OpenCloseActions[]> {
  return readPageActionsOf(await loadPdf(bytes));
}

function readPageActionsOf(document: PDFDocument): OpenCloseActions[] {
  const reader = new ActionReader(new DestinationLookup(document));
  return document
    .getPages()
    .slice(0, MAX_ACTION_PAGES)
    .map(({ node }) => {
      const actions = dictEntry(node, "AA");
      if (!actions) return { open: null, close: null };
      return { open: reader.read(dictEntry(actions, "O")), close: reader.read(dictEntry(actions, "C")) };
    });
}

class ActionReader {
  #lookupsLeft = MAX_NAMED_LOOKUPS;

  constructor(private readonly lookup: DestinationLookup) {}

  read(action: PDFDict | null): PageAction | null {
    if (!action) return null;
    const type = nameEntry(action, "S") ?? "";
    // Of a chain of actions only the first would be told.
    const readable = action.has(PDFName.of("Next")) ? null : this.#readable(action, type);
    const name = type.replace(/[^\w.-]/g, "").slice(0, MAX_NAME_CHARACTERS) || "Action";
    return readable ?? { kind: "unsupported", name };
  }

  #readable(action: PDFDict, type: string): PageAction | null {
    if (type === "URI") {
      const uri = safeUri(addressEntry(action, "URI") ?? "");
      return uri === null ? null : { kind: "uri", uri };
    }
    const page = type === "GoTo" ? this.#pageOf(action) : null;
    return page === null ? null : { kind: "goto", page };
  }

  #pageOf(action: PDFDict): number | null {
    const destination = entryOf(action, "D");
    if (destination instanceof PDFArray) {
      return destination.size() > 0 ? this.lookup.pageOf(destination.get(0)) : null;
    }
    if (!destination || this.#lookupsLeft === 0) return null;
    this.#lookupsLeft--;
    return resolveDest(this.lookup, destination)?.page ?? null;
  }
}

export async function writePageActions(
  bytes: Uint8Array,
  edits: readonly PageActionEdit[],
  options: { readonly allowSigned?: boolean } = {},
): Promise<Uint8Array> {
  const document = await loadPdfToChange(bytes, options.allowSigned);
  for (const { page, open, close } of edits) {
    const { node } = pageAt(document, page);
    // Pages may share their actions: from here on this one has its own.
    const actions = dictEntry(node, "AA")?.clone() ?? document.context.obj({});
    setAction(document, actions, "O", open);
    setAction(document, actions, "C", close);
    if (actions.keys().length > 0) node.set(PDFName.of("AA"), actions);
    else node.delete(PDFName.of("AA"));
  }
  return savePdf(document);
}

function setAction(document: PDFDocument, actions: PDFDict, key: string, action?: WritablePageAction | null): void {
  if (action) actions.set(PDFName.of(key), writtenAction(document, action));
  else if (action === null) actions.delete(PDFName.of(key));
}

function writtenAction(document: PDFDocument, action: WritablePageAction): PDFDict {
  const { context } = document;
  switch (action.kind) {
    case "goto": {
      const { ref } = pageAt(document, action.page);
      return context.obj({ Type: "Action", S: "GoTo", D: [ref, "XYZ", null, null, null] });
    }
    case "uri": {
      const uri = safeUri(action.uri);
      if (uri === null) {
        const limit = `at most ${MAX_URI_LENGTH} characters`;
        throw new PagesError("range", `Only an http or https address of ${limit} can be a page action.`);
      }
      return context.obj({ Type: "Action", S: "URI", URI: literalString(new URL(uri).href) });
    }
    default:
      throw new PagesError("range", "This kind of action cannot be written.");
  }
}

function pageAt(document: PDFDocument, index: number) {
  const page = document.getPages()[index];
  if (page) return page;
  throw new PagesError("range", `Page ${index + 1} is not in this drawing.`);
}
