import {
  isDictValue,
  isNameValue,
  isRefValue,
  isStringValue,
  type PdfDict,
  type PdfValue,
} from "../../objects/syntax/pdfValue";
import { latin1Text } from "../../objects/syntax/text";
import { type PageCopySource, resolveValue } from "./pageCopySource";
import { isName } from "./textStrings";

const MAX_NAMES = 50_000;
const MAX_TREE_DEPTH = 8;
const MAX_TREE_NODES = 10_000;
/** A name leads to a dictionary, and that to the list with the page. */
const MAX_STEPS = 2;

export type NamedDestinations = ReadonlyMap<string, PdfValue>;

/** The object number of the page that a destination leads to, or null. */
export function destinationPageNum(destination: PdfValue | undefined, named: NamedDestinations | null): number | null {
  const page = destinationPage(destination, named);
  return isRefValue(page) ? page.num : null;
}

/** The page as the destination gives it: some programs write its number instead of the page itself. */
export function destinationPage(
  destination: PdfValue | undefined,
  named: NamedDestinations | null,
): PdfValue | undefined {
  return explicitDestination(destination, named)?.[0];
}

/** The list that a destination stands for: its page, and how that is shown. Null when it leads nowhere. */
export function explicitDestination(
  destination: PdfValue | undefined,
  named: NamedDestinations | null,
): PdfValue[] | null {
  let target = destination;
  for (let step = 0; step < MAX_STEPS && !Array.isArray(target); step++) {
    const name = nameText(target);
    if (isDictValue(target)) target = target.entries.get("D");
    else target = name === null ? undefined : named?.get(name);
  }
  return Array.isArray(target) ? target : null;
}

/** The destination of an outline item or an annotation: its own, or that of its GoTo action. */
export async function itemDestination(source: PageCopySource, { entries }: PdfDict): Promise<PdfValue | undefined> {
  const destination = (await resolveValue(source, entries.get("Dest"))) ?? null;
  if (destination !== null) return destination;
  const action = await resolveValue(source, entries.get("A"));
  if (!isDictValue(action) || !isName(await resolveValue(source, action.entries.get("S")), "GoTo")) return undefined;
  return resolveValue(source, action.entries.get("D"));
}

export async function itemDestinationPage(
  source: PageCopySource,
  item: PdfDict,
  named: NamedDestinations | null,
): Promise<number | null> {
  return destinationPageNum(await itemDestination(source, item), named);
}

export async function pointsIntoPages(
  source: PageCopySource,
  item: PdfDict,
  named: NamedDestinations | null,
  pages: ReadonlySet<number>,
): Promise<boolean> {
  const page = await itemDestinationPage(source, item, named);
  return page !== null && pages.has(page);
}

/** The named destinations of a catalogue, both the old dictionary's and the name tree's; null when there are none. */
export async function readNamedDests(
  source: PageCopySource,
  catalog: PdfDict,
  max = MAX_NAMES,
): Promise<Map<string, PdfValue> | null> {
  const named = new Map<string, PdfValue>();
  const add = async (name: string | null, stored: PdfValue) => {
    const destination = name === null || named.size >= max ? undefined : await resolveValue(source, stored);
    if (name !== null && destination !== undefined) named.set(name, destination);
  };
  const old = await resolveValue(source, catalog.entries.get("Dests"));
  if (isDictValue(old)) for (const [name, destination] of old.entries) await add(name, destination);

  let nodes = 0;
  const visit = async (value: PdfValue | undefined, depth: number): Promise<void> => {
    nodes += 1;
    if (depth > MAX_TREE_DEPTH || nodes > MAX_TREE_NODES || named.size >= max) return;
    const node = await resolveValue(source, value);
    if (!isDictValue(node)) return;
    const pairs = await resolveValue(source, node.entries.get("Names"));
    for (let i = 0; Array.isArray(pairs) && i + 1 < pairs.length; i += 2) await add(nameText(pairs[i]), pairs[i + 1]);
    const kids = await resolveValue(source, node.entries.get("Kids"));
    if (Array.isArray(kids)) for (const kid of kids) await visit(kid, depth + 1);
  };
  const names = await resolveValue(source, catalog.entries.get("Names"));
  if (isDictValue(names)) await visit(names.entries.get("Dests"), 0);
  return named.size > 0 ? named : null;
}

function nameText(value: PdfValue | undefined): string | null {
  if (isNameValue(value)) return value.name;
  return isStringValue(value) ? latin1Text(value.bytes) : null;
}
