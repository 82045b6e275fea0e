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
import { type NewNames, renameInScript, renameInText } from "./renameInScript";

const MAX_SCRIPT = 1024 * 1024;
/** Scripts that name other fields work out a total, or hide their own field while others are empty. */
export const SCRIPT_TRIGGERS = ["C", "V"] as const;

/** What a button does to other fields, and where it names them. */
const NAMING_ACTIONS: ReadonlyMap<string | null, string> = new Map([
  ["ResetForm", "Fields"],
  ["SubmitForm", "Fields"],
  ["Hide", "T"],
]);

/**
 * Totals go on adding up the fields of their own form, and appear with them, buttons go on clearing these, and signatures
 * locking them, when they get new names. Gives the actions and locks that changed.
 */
export function renameInActions(fields: readonly PDFDict[], newNames: NewNames): ReadonlySet<PDFDict> {
  const changed = new Set<PDFDict>();
  if ([...newNames].every(([name, newName]) => name === newName)) return changed;
  const scripted = new Set<PDFDict | null>(); // fields can share theirs
  /** What names other fields in a list, and where it does. */
  const naming = new Map<PDFDict, string>();
  for (const field of withFieldsBelow(fields)) {
    const triggers = dictEntry(field, "AA");
    for (const trigger of SCRIPT_TRIGGERS) scripted.add(triggers && dictEntry(triggers, trigger));
    const press = dictEntry(field, "A");
    const key = press && NAMING_ACTIONS.get(nameEntry(press, "S"));
    if (key) naming.set(press, key);
    const lock = dictEntry(field, "Lock");
    if (lock) naming.set(lock, "Fields");
  }
  for (const action of scripted) {
    const script = action && scriptOf(action);
    const renamed = script && renameInScript(script, newNames);
    if (!renamed || renamed === script) continue;
    action.set(PDFName.of("JS"), textString(renamed));
    changed.add(action);
  }
  for (const [holder, key] of naming) {
    const named = entryOf(holder, key);
    const renamed = named && inNamed(named, newNames);
    if (!renamed || renamed === named) continue;
    holder.set(PDFName.of(key), renamed);
    changed.add(holder);
  }
  return changed;
}

function scriptOf(action: PDFDict): string | null {
  const script = entryOf(action, "JS");
  if (!(script instanceof PDFStream)) return textEntry(action, "JS");
  const bytes = decodedStreamBytes(script, MAX_SCRIPT);
  return bytes && decodeTextString(bytes);
}

/** One name or a list of them; fields that are referred to stay as they are. */
function inNamed(value: PDFObject, newNames: NewNames): PDFObject {
  if (value instanceof PDFArray) {
    const entries = value.asArray().map((entry) => inNamed(entry, newNames));
    if (entries.every((entry, index) => entry === value.get(index))) return value;
    const list = value.clone();
    for (const [index, entry] of entries.entries()) list.set(index, entry);
    return list;
  }
  const text = stringText(value);
  const renamed = text && renameInText(text, newNames);
  return !renamed || renamed === text ? value : textString(renamed);
}
