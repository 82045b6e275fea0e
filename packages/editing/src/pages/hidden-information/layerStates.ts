/*
 * Decides which layers are hidden and whether content marked with a given value shows. The
 * constructor settles the hidden set once, from given ids or from the document's default
 * configuration, and the later questions rest on it. For isHidden the instance hands itself to
 * optionalContentVisible as the source of nodes and group states; hiddenIn walks the same nodes on
 * its own to collect layers. A layer is known by its reference, and one written out as a
 * dictionary is traced back to its reference by comparing texts.
 */
import { automaticLayers, wishOf } from "@quorvel/annotations/pdf/optional-content/automaticStates";
import { type ContentNode, optionalContentVisible } from "@quorvel/annotations/pdf/optional-content/contentVisibility";
import { layerIdOf } from "@quorvel/annotations/pdf/optional-content/readMembership";
import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry } from "../frame/dictionaryEntries";

/**
 * Memberships and arrays can contain themselves, so both walks are bounded in depth and in the
 * number of values. A search that hits its limit returns what it has found so far; a comparison
 * gives up with null.
 */
const MAX_SEARCH = { depth: 20, values: 2000 };
const MAX_COPY = { depth: 8, values: 200 };

/** Which layers of a document are hidden, and what that hides. */
export class LayerStates {
  readonly #context: PDFContext;
  /**
   * Membership is tested by identity, so equal references must be the same object.
   */
  readonly #groups: ReadonlySet<PDFObject>;
  readonly hidden: ReadonlySet<PDFRef>;
  /** The group that a copy is one of, by how it is written; null where several are written alike. */
  #copies: Map<string, PDFRef | null> | null = null;

  /** `hidden` are the ids of layers; without it, those are hidden that are when the document opens. */
  constructor({ catalog, context }: PDFDocument, hidden?: ReadonlySet<string>) {
    this.#context = context;
    const properties = dictEntry(catalog, "OCProperties");
    const groups = refsIn(properties && arrayEntry(properties, "OCGs"));
    this.#groups = new Set(groups);
    this.hidden = hidden
      ? new Set(groups.filter((group) => hidden.has(layerIdOf(group))))
      : hiddenGroups(groups, properties && dictEntry(properties, "D"));
  }

  /** Whether content that is marked with this value isn't shown. */
  isHidden(value: PDFObject | undefined): boolean {
    // Content without a mark is not hidden.
    return value !== undefined && !optionalContentVisible<PDFObject, PDFRef>(this, value).visible;
  }

  groupVisible(group: PDFRef): boolean | null {
    // Null says that the document doesn't list this group, which is different from a listed group
    // that is hidden.
    return this.#groups.has(group) ? !this.hidden.has(group) : null;
  }

  read(value: PDFObject): ContentNode<PDFObject, PDFRef> {
    // This has to come before the lookup, which yields the dictionary and loses the reference that
    // identifies the layer.
    if (value instanceof PDFRef && this.#groups.has(value)) return { kind: "group", id: value };
    const object = this.#context.lookup(value);
    if (object instanceof PDFName) return { kind: "name", name: object.decodeText() };
    if (object instanceof PDFArray) return { kind: "array", items: object.asArray() };
    if (!(object instanceof PDFDict)) return { kind: "other" };
    if (nameEntry(object, "Type") === "OCMD") {
      const expression = object.get(PDFName.of("VE"));
      return { kind: "membership", groups: membersOf(object), policy: nameEntry(object, "P"), expression };
    }
    const original = nameEntry(object, "Type") === "OCG" ? this.#originalOf(object) : null;
    return original ? { kind: "group", id: original } : { kind: "other" };
  }

  /** The hidden layers that a value names, alone or with others. */
  hiddenIn(value: PDFObject | undefined): PDFRef[] {
    const found = new Set<PDFRef>();
    let left = MAX_SEARCH.values;
    const search = (entry: PDFObject | undefined, depth: number): void => {
      if (!entry || depth > MAX_SEARCH.depth || left-- <= 0) return;
      const node = this.read(entry);
      if (node.kind === "group" && this.hidden.has(node.id)) found.add(node.id);
      if (node.kind === "array") for (const item of node.items) search(item, depth + 1);
      if (node.kind !== "membership") return;
      for (const group of node.groups ?? []) search(group, depth + 1);
      // An expression is searched for the layers it names, not evaluated: [/Not 21 0 R] yields 21
      // if that layer is hidden, even though the expression itself then shows its content.
      search(node.expression ?? undefined, depth + 1);
    };
    search(value, 0);
    return [...found];
  }

  #originalOf(copy: PDFDict): PDFRef | null {
    this.#copies ??= this.#writtenGroups();
    const text = canonicalText(this.#context, copy);
    // Null covers three cases: the copy is too large to compare, no group is written like it, or
    // several are.
    return (text !== null && this.#copies.get(text)) || null;
  }

  #writtenGroups(): Map<string, PDFRef | null> {
    const copies = new Map<string, PDFRef | null>();
    for (const group of this.#groups) {
      const text = canonicalText(this.#context, this.#context.lookup(group));
      // Two groups both written << /Type /OCG /Name (A) >> can't be told apart, so their text maps
      // to null. The key stays in the map, so a third one can't claim it either.
      if (text !== null) copies.set(text, copies.has(text) ? null : (group as PDFRef));
    }
    return copies;
  }
}

/** The groups of a membership: one, or a list of them. */
function membersOf(membership: PDFDict): PDFObject[] {
  const stored = membership.get(PDFName.of("OCGs"));
  const groups = membership.context.lookup(stored);
  if (groups instanceof PDFArray) return groups.asArray();
  // For a single group the stored value is returned, not what it leads to, so that `read` can
  // still recognise the reference.
  return stored && groups ? [stored] : [];
}

function refsIn(list: PDFArray | null): PDFRef[] {
  return (list?.asArray() ?? []).filter((entry) => entry instanceof PDFRef);
}

function hiddenGroups(groups: readonly PDFRef[], defaults: PDFDict | null): Set<PDFRef> {
  const off = new Set(refsIn(defaults && arrayEntry(defaults, "OFF")));
  const on = new Set(refsIn(defaults && arrayEntry(defaults, "ON")));
  const isOffAtFirst = defaults !== null && nameEntry(defaults, "BaseState") === "OFF";
  // With groups 20 and 21, /BaseState /OFF and /ON [20 0 R], only 21 is hidden. A group in both
  // lists is hidden, as /OFF is asked first.
  const hidden = new Set(groups.filter((group) => off.has(group) || (isOffAtFirst && !on.has(group))));
  const automatic = defaults ? automaticLayers(defaults, "View") : new Set();
  for (const group of groups) {
    // The wish of a layer that is switched automatically overrides the lists in both directions;
    // null leaves their result as it is.
    const wish = automatic.has(group) ? wishOf(defaults!.context.lookup(group), "View") : null;
    if (wish === false) hidden.add(group);
    else if (wish) hidden.delete(group);
  }
  return hidden;
}

/** The same text for values that are written alike but for the order of their entries; null for large ones. */
function canonicalText(context: PDFContext, value: PDFObject | undefined): string | null {
  // The budget is shared by the whole value, not given to each branch. References are written as
  // they stand and not followed, so two groups that refer to different objects differ even if
  // those objects are alike.
  let left = MAX_COPY.values;
  const write = (entry: PDFObject | undefined, depth: number): string => {
    // Throwing leaves all levels of the recursion at once, and the catch below turns it into null.
    // A shortened text could match a group that differs further on.
    if (depth > MAX_COPY.depth || left-- <= 0) throw new RangeError("too large to be compared");
    if (entry instanceof PDFArray) return `[${entry.asArray().map((item) => write(item, depth + 1))}]`;
    if (entry instanceof PDFStream) return "stream";
    if (!(entry instanceof PDFDict)) return String(entry);
    return `<<${entry
      .entries()
      .map(([key, item]) => `${key} ${write(item, depth + 1)}`)
      .sort()}>>`;
  };
  try {
    return write(context.lookup(value), 0);
  } catch {
    return null;
  }
}
