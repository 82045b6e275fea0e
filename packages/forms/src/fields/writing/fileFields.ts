/*
 * Finds the form fields of a PDF file and groups them by full name, together with the widgets that
 * show them. The tree that the form lists is walked first, then widgets found only on pages are
 * added by climbing from them to their field. Both passes fill one map keyed by the field's
 * dictionary, and a shared set of visited dictionaries keeps the second from repeating the first.
 * The small readers at the end turn entries of the wrong type into null or leave them out, so
 * damaged files don't stop the search.
 */
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFRef,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";

/** A dictionary in a file, and the numbered object that it stands in. */
export interface FileDict {
  /**
   * A dictionary written directly inside another object has no number of its own, so the owner is
   * then the nearest numbered object around it.
   */
  readonly dict: PDFDict;
  readonly owner: PDFRef;
}

export interface FileWidget extends FileDict {
  /** Null where no page lists it. */
  readonly page: number | null;
}

/** A form field as a file stores it. Damaged files have several of one name. */
export interface FileField extends FileDict {
  readonly name: string;
  readonly widgets: readonly FileWidget[];
}

/**
 * Limits the climbs through Parent, which would never end in a file whose groups point at each
 * other.
 */
const MAX_DEPTH = 30;

/** The fields of a file by their full names: those that the form lists, and those that only pages show. */
export function fileFields(document: PDFDocument): ReadonlyMap<string, readonly FileField[]> {
  const { context, catalog } = document;
  const pages = pageAnnotations(document);
  // Keyed by dictionary and not by name, so two fields with the same name stay apart until the
  // end.
  const fields = new Map<PDFDict, { name: string; owner: PDFRef; widgets: FileWidget[] }>();
  const seen = new Set<PDFDict>();
  // For an annotation that several pages list, the last page wins.
  const pageOf = new Map(pages.map(({ dict, page }) => [dict, page]));

  const addWidget = (field: FileDict & { readonly name: string }, widget: FileDict) => {
    const known = fields.get(field.dict) ?? { name: field.name, owner: field.owner, widgets: [] };
    known.widgets.push({ ...widget, page: pageOf.get(widget.dict) ?? null });
    fields.set(field.dict, known);
  };
  const walk = (
    entry: PDFObject,
    owner: PDFRef,
    parent: (FileDict & { readonly name: string }) | null,
    depth: number,
  ) => {
    const dict = context.lookup(entry);
    // A dictionary reached a second time is skipped, which ends loops in Kids and keeps a widget
    // from being counted twice.
    if (!(dict instanceof PDFDict) || seen.has(dict) || depth > MAX_DEPTH) return;
    seen.add(dict);
    const node = { dict, owner: entry instanceof PDFRef ? entry : owner };
    const own = fieldTextEntry(dict, "T");
    // A kid without a name of its own is a widget of its parent's field. One with a name starts a
    // field: "Area" below "site" becomes "site.Area".
    const field = own === null && parent ? parent : { ...node, name: joined(parent?.name, own) };
    const kids = dict.lookup(PDFName.of("Kids"));
    // Only the ends of the tree count as widgets, so a field whose Kids are empty doesn't appear
    // in the result.
    if (kids instanceof PDFArray) for (const kid of kids.asArray()) walk(kid, node.owner, field, depth + 1);
    else addWidget(field, node);
  };
  const form = catalog.lookup(PDFName.of("AcroForm"));
  const root = context.trailerInfo.Root;
  // The root must have a number, because it is the owner of last resort for a form written
  // directly into the catalog.
  if (form instanceof PDFDict && root instanceof PDFRef) {
    const reference = catalog.get(PDFName.of("AcroForm"));
    const listed = form.lookup(PDFName.of("Fields"));
    const owner = reference instanceof PDFRef ? reference : root;
    if (listed instanceof PDFArray) for (const field of listed.asArray()) walk(field, owner, null, 0);
  }
  for (const widget of pages) {
    // This has to run after the walk, when the set holds all that the form reaches. The names are
    // compared by identity.
    if (seen.has(widget.dict) || widget.dict.lookup(PDFName.of("Subtype")) !== PDFName.of("Widget")) continue;
    const field = fieldAbove(widget);
    if (field) addWidget(field, widget);
  }

  const byName = new Map<string, FileField[]>();
  // Insertion order is kept, so among fields of one name those that the form lists come before
  // those found on pages.
  for (const [dict, field] of fields) byName.set(field.name, [...(byName.get(field.name) ?? []), { dict, ...field }]);
  return byName;
}

/** The annotations of all pages that are dictionaries. */
function pageAnnotations(document: PDFDocument): FileWidget[] {
  return document.getPages().flatMap(({ ref, node }, page) => {
    const annotations = node.lookup(PDFName.of("Annots"));
    if (!(annotations instanceof PDFArray)) return [];
    const list = node.get(PDFName.of("Annots"));
    // The list of annotations may be an object of its own, which then owns the ones written
    // directly in it, and otherwise the page does.
    const owner = list instanceof PDFRef ? list : ref;
    return annotations.asArray().flatMap((entry): FileWidget[] => {
      const dict = document.context.lookup(entry);
      return dict instanceof PDFDict ? [{ dict, owner: entry instanceof PDFRef ? entry : owner, page }] : [];
    });
  });
}

/** The field of a widget that the form doesn't list: the first with a name of its own, from the widget upwards. */
function fieldAbove(widget: FileDict): (FileDict & { readonly name: string }) | null {
  let field: FileDict | null = null;
  let name = "";
  let node: FileDict | null = widget;
  for (let depth = 0; node && depth <= MAX_DEPTH; depth++) {
    const own = fieldTextEntry(node.dict, "T");
    if (own !== null) {
      // The lowest named node is the field, and names further up are only put in front. A nameless
      // widget below "Area" below "site" yields the node of "Area" and the name "site.Area".
      field ??= node;
      name = joined(own, name || null);
    }
    const parent: PDFObject | undefined = node.dict.get(PDFName.of("Parent"));
    const above: PDFObject | undefined = node.dict.lookup(PDFName.of("Parent"));
    // The climb ends at a parent that isn't given by reference, as its owner would be unknown.
    node = above instanceof PDFDict && parent instanceof PDFRef ? { dict: above, owner: parent } : null;
  }
  // Null where no node has a name, and the widget is then left out.
  return field && { ...field, name };
}

function joined(first: string | null | undefined, second: string | null): string {
  // Missing and empty parts are dropped, so no name gets a stray dot at either end.
  return [first, second].filter(Boolean).join(".");
}

/** An entry that a field may have from the groups that it is in. */
export function inherited(document: PDFDocument, { dict }: FileDict, key: string): PDFObject | undefined {
  let node: PDFObject | undefined = dict;
  for (let depth = 0; node instanceof PDFDict && depth <= MAX_DEPTH; depth++) {
    const value = node.lookup(PDFName.of(key));
    // The nearest value wins, so a widget can differ from its group.
    if (value) return value;
    node = node.lookup(PDFName.of("Parent"));
  }
  const form = document.catalog.lookup(PDFName.of("AcroForm"));
  // The form itself is asked for these two keys alone, and other entries end with the topmost
  // group.
  return form instanceof PDFDict && (key === "DA" || key === "Q") ? form.lookup(PDFName.of(key)) : undefined;
}

export function fieldTextEntry(dict: PDFDict, key: string): string | null {
  return decodedText(dict.lookup(PDFName.of(key)));
}

export function decodedText(value: PDFObject | undefined): string | null {
  // A name object such as /Yes gives null, so button states have to be read another way.
  return value instanceof PDFString || value instanceof PDFHexString ? value.decodeText() : null;
}

export function numberIn(value: PDFObject | undefined): number | null {
  return value instanceof PDFNumber ? value.asNumber() : null;
}

export function arrayNumbers(value: PDFObject | undefined): number[] {
  if (!(value instanceof PDFArray)) return [];
  // Entries that aren't numbers are dropped and later ones move up, so a position in the result
  // may differ from that in the file.
  return value.asArray().flatMap((_, index) => numberIn(value.lookup(index)) ?? []);
}
