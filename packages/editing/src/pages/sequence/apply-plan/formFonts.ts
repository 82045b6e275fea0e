/** The fonts of a form, which its fields use by their names. */
import { dictEntry, entryOf, isString } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { ContentComparison } from "@quorvel/annotations/pdf/writing/objectGraph";
import { type PDFDict, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { latin1Bytes, latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { bytesString } from "../../frame/dictionaryEntries";
import { withFieldsBelow } from "./copiedFields";

type NewNames = ReadonlyMap<PDFName, PDFName>;

/** Adds the fonts of another form to these resources. Gives new names to those whose names stand for other fonts here. */
export function joinFonts(resources: PDFDict, added: PDFDict | null): NewNames {
  const newNames = new Map<PDFName, PDFName>();
  const comparison = new ContentComparison(resources.context);
  const fonts = (dictEntry(resources, "Font") ?? resources.context.obj({})).clone();
  for (const [name, font] of (added && dictEntry(added, "Font"))?.entries() ?? []) {
    const isFree = (other: PDFName) => !fonts.has(other) || comparison.same(fonts.get(other), font);
    let newName = name;
    for (let number = 2; !isFree(newName); number++) newName = PDFName.of(`${String(name).slice(1)}_${number}`);
    if (!fonts.has(newName)) fonts.set(newName, font);
    if (newName !== name) newNames.set(name, newName);
  }
  resources.set(PDFName.of("Font"), fonts);
  return newNames;
}

/** Gives those fonts of a form other names whose names are taken elsewhere. */
export function freeFontNames(form: PDFDict, taken: ReadonlySet<string>): NewNames {
  const resources = dictEntry(form, "DR");
  const fonts = resources && dictEntry(resources, "Font");
  const newNames = new Map<PDFName, PDFName>();
  for (const [name, font] of fonts?.entries() ?? []) {
    const former = name.decodeText();
    if (!taken.has(former)) continue;
    let newName = name;
    for (let number = 2; fonts?.has(newName) || taken.has(newName.decodeText()); number++) {
      newName = PDFName.of(`${former}_${number}`);
    }
    newNames.set(name, newName);
    fonts?.set(newName, font);
    fonts?.delete(name);
  }
  return newNames;
}

/** Lets fields and all below them name their fonts by the new names. */
export function renameFonts(fields: readonly PDFDict[], newNames: NewNames): void {
  if (newNames.size === 0) return;
  for (const field of withFieldsBelow(fields)) {
    const appearance = entryOf(field, "DA");
    if (!isString(appearance)) continue;
    const text = latin1Text(appearance.asBytes());
    const named = text.replace(/\/[^\s()<>[\]{}/%]+/g, (name) =>
      String(newNames.get(PDFName.of(name.slice(1))) ?? name),
    );
    if (named !== text) field.set(PDFName.of("DA"), bytesString(latin1Bytes(named)));
  }
}
