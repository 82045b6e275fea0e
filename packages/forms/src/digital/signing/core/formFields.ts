import { isString, stringText } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, PDFDict, PDFName, type PDFObject, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import type { DictionaryPlace } from "./documentChanges";

/** A field of the document's form. */
export interface StoredField extends DictionaryPlace {
  /** With the names of its parents. */
  readonly name: string;
  /** Its own type or that of a parent. */
  readonly type: PDFObject | undefined;
}

const MAX_DEPTH = 30;
const nameOf = (key: string) => PDFName.of(key);

/** Every field under a list of fields, parents before their kids. */
export function* formFields(list: PDFObject | undefined): Generator<StoredField> {
  yield* fieldsUnder(list, { name: "", type: undefined }, new Set());
}

function* fieldsUnder(
  list: PDFObject | undefined,
  parent: Pick<StoredField, "name" | "type">,
  seen: Set<PDFDict>,
  depth = 0,
): Generator<StoredField> {
  if (!(list instanceof PDFArray) || depth > MAX_DEPTH) return;
  for (const [index, object] of list.asArray().entries()) {
    const dict = list.lookup(index);
    if (!(object instanceof PDFRef) || !(dict instanceof PDFDict) || seen.has(dict)) continue;
    seen.add(dict);
    const own = dict.lookup(nameOf("T"));
    // Without a name of its own it is a widget of its parent.
    if (depth > 0 && !isString(own)) continue;
    const name = [parent.name, stringText(own)].filter(Boolean).join(".");
    const field = { dict, object, name, type: dict.lookup(nameOf("FT")) ?? parent.type };
    yield field;
    yield* fieldsUnder(dict.lookup(nameOf("Kids")), field, seen, depth + 1);
  }
}

export function findSignatureField(list: PDFObject | undefined, name: string): StoredField | null {
  for (const field of formFields(list)) if (field.name === name && field.type === nameOf("Sig")) return field;
  return null;
}

/** The widgets of a field; the field itself when it has none apart. */
export function widgetsOf(field: StoredField): DictionaryPlace[] {
  const kids = field.dict.lookup(nameOf("Kids"));
  const widgets = kids instanceof PDFArray ? kids.asArray() : [];
  const places = widgets.flatMap((object, index) => {
    const dict = (kids as PDFArray).lookup(index);
    return dict instanceof PDFDict ? [{ dict, object: object instanceof PDFRef ? object : field.object }] : [];
  });
  return places.length > 0 ? places : [field];
}
