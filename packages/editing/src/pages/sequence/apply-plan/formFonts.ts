/** The fonts of a form, which its fields use by their names. */
import { isString } from "@quorvel/annotations/pdf/page-measures/entries";
import { PDFArray, PDFDict, PDFName, type PDFObject, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax";
import { bytesString, dictEntry, dictsEntry, entryOf } from "../../frame";

type NewNames = ReadonlyMap<PDFName, PDFName>;

const MAX_COMPARED = 20_000;

/** Adds the fonts of another form to these resources. Gives new names to those whose names stand for other fonts here. */
export function joinFonts(resources: PDFDict, added: PDFDict | null): NewNames {
  const newNames = new Map<PDFName, PDFName>();
  const fonts = (dictEntry(resources, "Font") ?? resources.context.obj({})).clone();
  for (const [name, font] of (added && dictEntry(added, "Font"))?.entries() ?? []) {
    const isFree = (other: PDFName) => !fonts.has(other) || isSame(fonts.lookup(other), fonts.context.lookup(font));
    let newName = name;
    for (let number = 2; !isFree(newName); number++) newName = PDFName.of(`${String(name).slice(1)}_${number}`);
    if (!fonts.has(newName)) fonts.set(newName, font);
    if (newName !== name) newNames.set(name, newName);
  }
  resources.set(PDFName.of("Font"), fonts);
  return newNames;
}

/** Whether two objects say the same, with all that they refer to. */
function isSame(one: PDFObject | undefined, other: PDFObject | undefined): boolean {
  const pairs: [PDFObject | undefined, PDFObject | undefined][] = [[one, other]];
  for (let count = 0; count < MAX_COMPARED; count++) {
    const pair = pairs.pop();
    if (!pair) return true;
    const [a, b] = pair;
    if (a === b) continue;
    if (a instanceof PDFStream && b instanceof PDFStream) {
      const [bytes, others] = [a.getContents(), b.getContents()];
      if (bytes.length !== others.length || bytes.some((byte, index) => byte !== others[index])) return false;
      pairs.push([a.dict, b.dict]);
    } else if (a instanceof PDFDict && b instanceof PDFDict) {
      if (a.keys().length !== b.keys().length) return false;
      for (const key of a.keys()) pairs.push([a.lookup(key), b.lookup(key)]);
    } else if (a instanceof PDFArray && b instanceof PDFArray) {
      if (a.size() !== b.size()) return false;
      for (let index = 0; index < a.size(); index++) pairs.push([a.lookup(index), b.lookup(index)]);
    } else if (String(a) !== String(b)) {
      return false;
    }
  }
  return false;
}

/** Lets fields and all below them name their fonts by the new names. */
export function renameFonts(fields: readonly PDFDict[], newNames: NewNames): void {
  if (newNames.size === 0) return;
  const seen = new Set(fields);
  for (const field of seen) {
    // What is added to a set while it is gone through gets its turn as well.
    for (const kid of dictsEntry(field, "Kids")) seen.add(kid);
    const appearance = entryOf(field, "DA");
    if (!isString(appearance)) continue;
    const text = latin1Text(appearance.asBytes());
    const named = text.replace(/\/[^\s()<>[\]{}/%]+/g, (name) =>
      String(newNames.get(PDFName.of(name.slice(1))) ?? name),
    );
    if (named !== text)
      field.set(PDFName.of("DA"), bytesString(Uint8Array.from(named, (letter) => letter.charCodeAt(0))));
  }
}
