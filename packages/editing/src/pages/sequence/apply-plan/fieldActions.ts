import { dictEntry, entryOf, nameEntry, stringText } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  type PDFDict,
  PDFName,
  type PDFObject,
  PDFStream,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { decodeTextString } from "@quorvel/pdf/objects/syntax/text";
import { decodedStreamBytes } from "../../content/streams/storedStreams";
import { textEntry } from "../../frame/dictionaryEntries";
import { withFieldsBelow } from "./copiedFields";

type NewNames = ReadonlyMap<string, string>;

const MAX_SCRIPT = 1024 * 1024;

/** What a button does to other fields, and where it names them. */
const NAMING_ACTIONS: ReadonlyMap<string | null, string> = new Map([
  ["ResetForm", "Fields"],
  ["SubmitForm", "Fields"],
  ["Hide", "T"],
]);

/** A quoted text of a script, and the call whose first text says how it calculates. */
const QUOTED = /(AFSimple_Calculate\s*\(\s*)?(["'])((?:\\.|(?!\2)[^\\])*)\2/gs;
/** Of "order.price, tax" these are "order" and "tax": only topmost fields get new names. */
const TOP_NAMES = /(^|,\s*)([^.,]+)/g;

/**
 * Totals go on adding up the fields of their own form, and buttons go on clearing these, when they get new names. Gives the
 * actions that changed.
 */
export function renameInActions(fields: readonly PDFDict[], newNames: NewNames): ReadonlySet<PDFDict> {
  const changed = new Set<PDFDict>();
  if ([...newNames].every(([name, newName]) => name === newName)) return changed;
  const calculations = new Set<PDFDict | null>(); // fields can share theirs
  const presses = new Set<PDFDict | null>();
  for (const field of withFieldsBelow(fields)) {
    const triggers = dictEntry(field, "AA");
    calculations.add(triggers && dictEntry(triggers, "C"));
    presses.add(dictEntry(field, "A"));
  }
  for (const action of calculations) {
    const script = action && scriptOf(action);
    const renamed = script && inScript(script, newNames);
    if (!renamed || renamed === script) continue;
    action.set(PDFName.of("JS"), textString(renamed));
    changed.add(action);
  }
  for (const action of presses) {
    const key = action && NAMING_ACTIONS.get(nameEntry(action, "S"));
    const named = key && entryOf(action, key);
    if (!named) continue;
    action.set(PDFName.of(key), inNamed(named, newNames));
    changed.add(action);
  }
  return changed;
}

function scriptOf(action: PDFDict): string | null {
  const script = entryOf(action, "JS");
  if (!(script instanceof PDFStream)) return textEntry(action, "JS");
  const bytes = decodedStreamBytes(script, MAX_SCRIPT);
  return bytes && decodeTextString(bytes);
}

function inScript(script: string, newNames: NewNames): string {
  return script.replace(QUOTED, (all, call: string | undefined, quote: string, text: string) =>
    call ? all : quote + inText(text, newNames) + quote,
  );
}

function inText(text: string, newNames: NewNames): string {
  const renamed = (_: string, before: string, name: string) => before + (newNames.get(name) ?? name);
  return newNames.get(text) ?? text.replace(TOP_NAMES, renamed);
}

/** One name or a list of them; fields that are referred to stay as they are. */
function inNamed(value: PDFObject, newNames: NewNames): PDFObject {
  if (value instanceof PDFArray) {
    const list = value.clone();
    for (const [index, entry] of value.asArray().entries()) list.set(index, inNamed(entry, newNames));
    return list;
  }
  const text = stringText(value);
  return text === null ? value : textString(inText(text, newNames));
}
