/** The layers of pages that are copied object by object. */

import { type PageCopySource, resolveValue } from "@quorvel/pdf/files/page-copy/pageCopySource";
import { isName } from "@quorvel/pdf/files/page-copy/textStrings";
import {
  dictValue,
  isDictValue as isDict,
  isRefValue as isRef,
  nameValue,
  type PdfDict,
  type PdfRef,
  type PdfValue,
  refValue,
} from "@quorvel/pdf/objects/syntax/pdfValue";

/**
 * `copyOf` follows references without remembering where it has been. A dictionary that leads back
 * to itself therefore ends in the error below and not in endless recursion.
 */
const MAX_DEPTH = 64;
const MAX_VALUES = 1_000_000;

/** What a file says of its layers, about those alone that were copied. `numbers` has their new numbers by the old ones. */
export async function copiedLayers(
  source: PageCopySource,
  catalog: PdfDict,
  numbers: ReadonlyMap<number, number>,
): Promise<PdfDict | null> {
  const properties = await resolveValue(source, catalog.entries.get("OCProperties"));
  const listed = isDict(properties) ? await resolveValue(source, properties.entries.get("OCGs")) : null;
  const groups = new Set(Array.isArray(listed) ? listed.filter(isRef).map(({ num }) => num) : []);
  // Without a copied group there is nothing to say. Past this line `properties` is surely a
  // dictionary, since `groups` would be empty otherwise.
  if (![...groups].some((num) => numbers.has(num))) return null;

  let values = 0;
  const copyOf = async (value: PdfValue, depth: number): Promise<PdfValue | undefined> => {
    if (++values > MAX_VALUES || depth > MAX_DEPTH) throw new Error("the layers of the file are too many");
    // Has to come before the reference is resolved: a layer is known by its object number, and its
    // dictionary written in place would no longer be that layer. With `numbers` 5 → 40, the list
    // [5 0 R, 6 0 R] becomes [40 0 R] if both are groups. Other references are replaced by what
    // they lead to.
    if (isRef(value) && groups.has(value.num)) {
      const num = numbers.get(value.num);
      return num === undefined ? undefined : refValue(num);
    }
    const found = isRef(value) ? await resolveValue(source, value) : value;
    if (Array.isArray(found)) {
      const copies: PdfValue[] = [];
      for (const element of found) {
        const copy = await copyOf(element, depth + 1);
        if (copy !== undefined) copies.push(copy);
      }
      return copies;
    }
    if (!isDict(found)) return found;
    const entries = new Map<string, PdfValue>();
    for (const [key, entry] of found.entries) {
      const copy = await copyOf(entry, depth + 1);
      if (copy !== undefined) entries.set(key, copy);
    }
    return dictValue(entries);
  };
  return (await copyOf(properties!, 0)) as PdfDict;
}

/** Hides these copied layers and shows the others. `hidden` has their ids in the file that they are from. */
export function withHiddenLayers(
  layers: PdfDict,
  hidden: ReadonlySet<string>,
  numbers: ReadonlyMap<number, number>,
): PdfDict {
  // `parseInt` takes the leading digits, so the id "12R" gives 12. An id that wasn't copied gives
  // undefined, which equals no group's number.
  const hiddenNumbers = new Set([...hidden].map((id) => numbers.get(Number.parseInt(id, 10))));
  const isHidden = (group: PdfValue) => hiddenNumbers.has((group as PdfRef).num);
  const groups = listIn(layers, "OCGs");
  const stored = layers.entries.get("D");
  // The stored defaults are copied, so `layers` stays as it was. Entries such as Order are kept;
  // the three that decide what is seen are replaced.
  const defaults = new Map<string, PdfValue>(isDict(stored) ? stored.entries : [])
    .set("BaseState", nameValue("ON"))
    .set(
      "ON",
      groups.filter((group) => !isHidden(group)),
    )
    .set("OFF", groups.filter(isHidden));
  return dictValue(new Map(layers.entries).set("D", dictValue(defaults)));
}

/**
 * Puts copied layers beside those of a drawing, below the title if there is one, shown or hidden as they were. Gives what the
 * drawing says of its layers then.
 */
export function joinedLayers(
  own: PdfDict | null,
  ownDefaults: PdfDict | null,
  copied: PdfDict,
  title: PdfValue | null,
): PdfDict {
  const brought = copied.entries.get("D");
  const theirs = isDict(brought) ? brought : dictValue(new Map());
  const groups = listIn(copied, "OCGs");
  const shown = shownGroups(theirs, groups);
  const defaults = new Map(ownDefaults?.entries);
  // The drawing's own BaseState stays, so brought layers are listed just where they differ from
  // it. If 41 of 40 and 41 is hidden, OFF gets 41; in a drawing that starts with OFF, ON gets 40
  // instead.
  const isOffAtFirst = isName(defaults.get("BaseState"), "OFF");
  const append = (key: string, added: readonly PdfValue[]) => {
    const before = defaults.get(key);
    if (added.length > 0) defaults.set(key, [...(Array.isArray(before) ? before : []), ...added]);
  };
  append("ON", isOffAtFirst ? shown : []);
  // `includes` compares by identity, which works because `shownGroups` filters this same array.
  append("OFF", isOffAtFirst ? [] : groups.filter((group) => !shown.includes(group)));
  const order = listIn(theirs, "Order");
  const listed = order.length > 0 ? order : groups;
  // An array within Order that begins with a text is shown as a labelled branch.
  append("Order", title === null ? listed : [[title, ...listed]]);
  for (const key of ["Locked", "RBGroups", "AS"]) append(key, listIn(theirs, key));
  const entries = new Map<string, PdfValue>(own?.entries);
  const before = own ? listIn(own, "OCGs") : [];
  return dictValue(entries.set("OCGs", [...before, ...groups]).set("D", dictValue(defaults)));
}

function shownGroups(defaults: PdfDict, groups: readonly PdfValue[]): readonly PdfValue[] {
  const numbersOf = (key: string) => new Set(listIn(defaults, key).map((group) => (group as PdfRef).num));
  const isOffAtFirst = isName(defaults.entries.get("BaseState"), "OFF");
  const [on, off] = [numbersOf("ON"), numbersOf("OFF")];
  return groups.filter((group) => {
    const { num } = group as PdfRef;
    // The list that agrees with the base state is ignored, so a layer named in both follows the
    // other one.
    return isOffAtFirst ? on.has(num) : !off.has(num);
  });
}

/**
 * References aren't followed here: a list that is an object of its own counts as empty. Callers
 * have to put such lists in place first.
 */
function listIn({ entries }: PdfDict, key: string): readonly PdfValue[] {
  const list = entries.get(key);
  return Array.isArray(list) ? list : [];
}
